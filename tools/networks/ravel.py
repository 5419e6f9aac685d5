"""The model format both network engines read: writer, reader, printer and runner.

A model is NAME.proto (float words: header, layers, name table) and NAME.param (the weight
blocks in layer order). Build one with Writer, load one with read(), run what was loaded with
run(): so what is measured is what ships.

    net = Writer()
    x = net.input("data", 1, 64, 64)
    x = net.relu(net.conv(x, weights, bias, stride=2, pads=(0, 1, 0, 1)))
    net.output(net.fc(x, matrix, bias), "fc58")
    net.save("data/networks/lt_initial")
"""
import math
import re
import struct
import sys
from dataclasses import dataclass, field
from pathlib import Path

import numpy as np

TOKEN, MARKER = 0x5500, 0xAAAA
ROWS = Path(__file__).resolve().parents[2] / "src/nn/model/kinds.inc"  # the engines' own table


@dataclass(frozen=True)
class Dialect:
    """What differs between the two engines' readings of one format."""
    name_words: int
    name_length: int
    pool_order: tuple  # positions of stride W, stride H, window W, window H among words 0 to 3
    eltwise: dict
    eltwise_always_counts: bool
    bn_shift_first: bool
    detection_order: tuple  # classes, background, overlap, top, keep, confidence


CPU = Dialect(10, 19, (0, 1, 2, 3), dict(prod=0, sum=1, max=2), False, False, (0, 1, 2, 3, 4, 5))
GPU = Dialect(16, 31, (1, 0, 3, 2), dict(sum=0, sub=1, prod=2, max=4), True, True, (0, 5, 1, 2, 3, 4))


@dataclass(frozen=True)
class Kind:
    number: int
    lead: int            # parameter words before the tensors
    inputs: int          # -1: a count word, then that many
    outputs: int         # -1: a count word, then that many
    trail: int           # parameter words after the tensors
    in_place: bool


IN_PLACE = {"BN", "DropOut", "Lrn", "Relu", "Softmax", "Scale", "Sigmoid"}
KINDS = {name: Kind(*map(int, numbers.split(",")), name in IN_PLACE)  # of the CPU engine
         for name, numbers in re.findall(r"^(?:CPU_)?LAYER\((\w+), (.+)\)", ROWS.read_text(), re.M)}
BY_NUMBER = {k.number: name for name, k in KINDS.items()}


@dataclass(frozen=True)
class Tensor:
    id: int
    dims: int
    c: int
    h: int
    w: int

    @property
    def shape(self):
        return {1: (self.w,), 2: (self.h, self.w), 3: (self.c, self.h, self.w)}[self.dims]


@dataclass
class Layer:
    kind: str
    words: list
    inputs: list
    outputs: list
    weights: list = field(default_factory=list)  # float arrays, in block order


class RuleError(ValueError):
    """A network that one of the engines would refuse, with the reason."""


def block_counts(layer, dialect):
    """How the layer's weight block is laid out: 'flag', 'count' and 'raw', one entry an array."""
    kind, words = layer.kind, layer.words
    if kind in ("Conv", "FC", "Deconv"):
        bias = words[0] if kind == "FC" else words[6]
        return ["flag"] + ["count"] * (2 if bias == 1 else 1)
    if kind == "BN":
        return ["count", "count"]
    if kind == "Scale":
        return ["count"] * (2 if words[0] == 1 else 1)
    if kind == "Relu":
        return [int(words[1])]
    if kind == "Eltwise":
        counted = dialect.eltwise_always_counts or words[0] in (1, 3, 4)
        return ["count"] if counted else []
    if kind == "UpSample":
        return ["count"]
    if kind == "PriorBox":
        return ["count"] * 3
    return []


def pack_block(layer, dialect):
    out, arrays = b"", list(layer.weights)
    for part in block_counts(layer, dialect):
        if part == "flag":
            out += struct.pack("<i", 0)
            continue
        values = np.ascontiguousarray(arrays.pop(0), "<f4").reshape(-1)
        if part == "count":
            out += struct.pack("<i", values.size)
        elif part != values.size:
            raise RuleError(f"{layer.kind}: {values.size} values where the words say {part}")
        out += values.tobytes()
    if arrays:
        raise RuleError(f"{layer.kind}: weights its block has no place for")
    return out


def unpack_block(layer, blob, at, dialect):
    arrays = []
    for part in block_counts(layer, dialect):
        if part in ("flag", "count"):
            (n,) = struct.unpack_from("<i", blob, at)
            at += 4
            if part == "flag":
                if n:
                    raise RuleError(f"{layer.kind}: not float weights")
                continue
        else:
            n = part
        arrays.append(np.frombuffer(blob, "<f4", n, at).copy())
        at += 4 * n
    layer.weights = arrays
    return at


class Writer:
    """Builds a network layer by layer, works out shapes by the engine's rules, refuses bad ones."""

    def __init__(self, dialect=CPU):
        self.dialect, self.layers, self.names_in, self.names_out, self.next_id = dialect, [], [], [], 0

    def _new(self, *shape):
        shape = [int(v) for v in shape]
        dims = len(shape)
        self.next_id += 1
        if self.next_id > 4095:
            raise RuleError("more than 4095 tensors")
        return Tensor(self.next_id, dims, *([1] * (3 - dims) + shape))

    def _add(self, kind, words, inputs, output, weights=()):
        outputs = output if isinstance(output, list) else [output]
        self.layers.append(Layer(kind, list(words), inputs, outputs, [np.ascontiguousarray(w, np.float32) for w in weights]))
        return output

    # Sources and ends
    def input(self, name, c, h, w):
        x = self._add("InpImg", [], [], self._new(c, h, w))
        self.names_in.append((name, x))
        return x

    def output(self, x, name):
        self.names_out.append((name, x))
        return x

    # In place: the tensor given is the tensor returned
    def relu(self, x, slopes=None):
        if slopes is None:
            return self._add("Relu", [0, 1], [x], x, [[0]])
        slopes = np.asarray(slopes, np.float32).reshape(-1)
        return self._add("Relu", [1 if slopes.size == 1 else 2, slopes.size], [x], x, [slopes])

    def relu6(self, x):
        return self._add("Relu", [3, 1], [x], x, [[0]])

    def scale(self, x, factors, biases):
        n = x.w if x.dims == 1 else x.c
        return self._add("Scale", [1], [x], x, [np.broadcast_to(factors, n), np.broadcast_to(biases, n)])

    def softmax(self, x, axis=None):
        default = {1: 256, 2: 513, 3: 768}[x.dims]
        return self._add("Softmax", [axis or default], [x], x)

    # Out of place
    def copy(self, x):
        """For a tensor that is needed both before and after an in-place layer."""
        return self.concat([x])

    def conv(self, x, weights, bias=None, stride=1, pads=(0, 0, 0, 0), group=1, dilation=1):
        """weights: output, input of the group, row, column. pads: top, bottom, left, right."""
        weights = np.asarray(weights, np.float32)
        out, per_group, kh, kw = weights.shape
        if per_group * group != x.c or out % group:
            raise RuleError(f"Conv: {weights.shape} weights in {group} groups on {x.c} channels")
        if dilation > 1 and (kh % 2 == 0 or kw % 2 == 0):
            raise RuleError("Conv: an even kernel cannot be dilated")
        t, b, l, r = pads
        h = (x.h + t + b - dilation * (kh - 1) - 1) // stride + 1
        w = (x.w + l + r - dilation * (kw - 1) - 1) // stride + 1
        if h < 1 or w < 1:
            raise RuleError("Conv: the kernel is larger than its input")
        words = [kh, kw, stride, stride, dilation, dilation, int(bias is not None), group,
                 t, b, l, r, 0, int(any(pads)), 0, 0]
        return self._add("Conv", words, [x], self._new(out, h, w), [weights] + ([] if bias is None else [bias]))

    def deconv(self, x, weights, bias=None, stride=1, group=1):
        """weights: input, output of the group, row, column."""
        weights = np.asarray(weights, np.float32)
        _, per_group, kh, kw = weights.shape
        words = [kh, kw, stride, stride, 1, 1, int(bias is not None), group, 0, 0, 0, 0, 0]
        out = self._new(per_group * group, (x.h - 1) * stride + kh, (x.w - 1) * stride + kw)
        return self._add("Deconv", words, [x], out, [weights] + ([] if bias is None else [bias]))

    def fc(self, x, weights, bias):
        weights = np.asarray(weights, np.float32)
        if weights.shape[1] != x.c * x.h * x.w:
            raise RuleError(f"FC: {weights.shape} weights on {x.shape}")
        return self._add("FC", [1], [x], self._new(weights.shape[0]), [weights, bias])

    def pool(self, x, window, stride, method="max", pads=(0, 0, 0, 0)):
        if window < stride:
            raise RuleError("Pooling: the window is smaller than its stride")
        t, b, l, r = pads
        h = math.ceil((x.h + t + b - window) / stride) + 1
        w = math.ceil((x.w + l + r - window) / stride) + 1
        words = [stride, stride, window, window, 0, t, b, l, r, 0, int(any(pads)), ("max", "average").index(method)]
        return self._add("Pooling", words, [x], self._new(x.c, h, w))

    def eltwise(self, inputs, operation="sum", factors=()):
        if len({t.shape for t in inputs}) != 1:
            raise RuleError(f"Eltwise: {[t.shape for t in inputs]}")
        code = self.dialect.eltwise[operation]
        counted = self.dialect.eltwise_always_counts or operation == "sum"
        return self._add("Eltwise", [code], inputs, self._new(*inputs[0].shape), [factors] if counted else [])

    def concat(self, inputs, axis=None):
        """axis: counted from the first dimension; channels, or a table's columns, by default."""
        dims = inputs[0].dims
        axis = {1: 0, 2: 1, 3: 0}[dims] if axis is None else axis
        shape = list(inputs[0].shape)
        for t in inputs[1:]:
            if t.dims != dims or any(a != b for i, (a, b) in enumerate(zip(t.shape, shape)) if i != axis):
                raise RuleError(f"Concat: {[t.shape for t in inputs]} along {axis}")
            shape[axis] += t.shape[axis]
        return self._add("Concat", [256 * dims + axis], inputs, self._new(*shape))

    def resize(self, x, h, w, align=False):
        return self._add("ResizeBilinear", [int(align)], [x], self._new(x.c, h, w))

    def upsample(self, x, weights):
        weights = np.asarray(weights, np.float32).reshape(-1)
        return self._add("UpSample", [2, weights.size], [x], self._new(x.c, 2 * x.h, 2 * x.w), [weights])

    def channels_last(self, x):
        return self._add("Permute", [3], [x], self._new(x.h, x.w, x.c))

    def flatten(self, x):
        return self._add("Flatten", [0, 2] if x.dims == 3 else [0, 1], [x], self._new(x.c * x.h * x.w))

    def table(self, x, columns):
        return self._add("Reshape", [], [x], self._new(x.w // columns, columns))

    def priors(self, x, image, sizes, variances=(0.1, 0.1, 0.2, 0.2)):
        words = [len(sizes), 0, 0, 0, 0, *variances, -123, -123, -123, -123, 0.5]
        return self._add("PriorBox", words, [x, image], self._new(2, x.h * x.w * len(sizes) * 4), [sizes, [], []])

    def detections(self, offsets, scores, priors, classes, overlap=0.45, top=400, keep=200, confidence=0.3):
        values = (classes, 0, overlap, top, keep, confidence)
        words = [values[self.dialect.detection_order.index(i)] for i in range(6)]
        return self._add("DetectionOutput", words, [offsets, scores, priors], self._new(keep, 6))

    # Files
    def words(self):
        last_writer = {t.id: i for i, layer in enumerate(self.layers) for t in layer.outputs}
        named = {t.id for _, t in self.names_out}

        def group(t, side, role):
            return [role << 20 | side << 12 | t.id, t.dims, t.c, t.h, t.w]

        words = [170, 1, 5, 108, 0, 3, len(self.layers)]
        for i, layer in enumerate(self.layers):
            kind = KINDS[layer.kind]
            words += [TOKEN + kind.number] + layer.words[:kind.lead]
            if kind.inputs < 0:
                words.append(len(layer.inputs))
            for t in layer.inputs:
                words += group(t, 0x88, 0)
            if kind.outputs < 0:
                words.append(len(layer.outputs))
            for t in layer.outputs:
                role = 8 if layer.kind == "InpImg" else 7 if t.id in named and last_writer[t.id] == i else 0
                words += group(t, 0x77, role)
            words += layer.words[kind.lead:]
        words.append(MARKER)
        for names, role in ((self.names_in, 8), (self.names_out, 7)):
            if not 1 <= len(names) <= 6:
                raise RuleError("a network has one to six inputs and outputs")
            words.append(len(names))
            for name, t in names:
                if len(name) > self.dialect.name_length or " " in name:
                    raise RuleError(f"name '{name}'")
                chars = name.encode("ascii").ljust(2 * self.dialect.name_words, b"\0")
                words.append(role << 20 | 0x77 << 12 | t.id)
                words += [a + 256 * b for a, b in zip(chars[::2], chars[1::2])]
        return words

    def check(self, words):
        """The rules that a reader scanning for tokens and a buffer planner both rest on."""
        parsed = parse_words(np.asarray(words, "<f4"), self.dialect)[0]
        if len(parsed) != len(self.layers):
            raise RuleError("layers lost in writing")
        tokens = sum(1 for v in words[7:] if (int(v) >> 8) & 0xFF == 0x55)
        markers = sum(1 for v in words[7:] if int(v) == MARKER)
        if tokens != len(self.layers) or markers != 1:
            raise RuleError("a word reads as a layer token or as the marker")
        written = {}
        for layer in self.layers:
            for t in layer.inputs:
                if written.get(t.id) != t:
                    raise RuleError(f"{layer.kind} reads tensor {t.id} before it is written")
            for t in layer.outputs:
                if not KINDS[layer.kind].in_place and t.id in written:
                    raise RuleError(f"{layer.kind} writes tensor {t.id} again")
                written[t.id] = t

    def model(self):
        """The network as it stands, to run without writing it."""
        names = [{name: t.id for name, t in side} for side in (self.names_in, self.names_out)]
        return Model(self.layers, *names, self.dialect)

    def save(self, stem):
        words = self.words()
        self.check(words)
        np.asarray(words, "<f4").tofile(stem + ".proto")
        save_weights(self.layers, stem, self.dialect)
        return read(stem, self.dialect)


def save_weights(layers, stem, dialect=CPU):
    with open(stem + ".param", "wb") as out:
        for layer in layers:
            out.write(pack_block(layer, dialect))


@dataclass
class Model:
    layers: list
    names_in: dict
    names_out: dict
    dialect: Dialect


def parse_words(proto, dialect):
    v = proto.tolist()
    if v[0] not in (170, 1) or v[5] != 3:
        raise RuleError("not a model description")
    at, layers, names = 7, [], []

    def groups(n):
        nonlocal at
        found = []
        for _ in range(n):
            ref, dims, c, h, w = (int(a) for a in v[at:at + 5])
            found.append(Tensor(ref & 0xFFF, dims, c, h, w))
            at += 5
        return found

    def count(n):
        nonlocal at
        if n >= 0:
            return n
        at += 1
        return int(v[at - 1])

    for _ in range(int(v[6])):
        name = BY_NUMBER[int(v[at]) - TOKEN]
        kind, at = KINDS[name], at + 1
        words, at = v[at:at + kind.lead], at + kind.lead
        inputs = groups(count(kind.inputs))
        outputs = groups(count(kind.outputs))
        words, at = words + v[at:at + kind.trail], at + kind.trail
        layers.append(Layer(name, words, inputs, outputs))
    if v[at] != MARKER:
        raise RuleError("no name table after the last layer")
    at += 1
    for _ in range(2):
        table, n, at = {}, int(v[at]), at + 1
        for _ in range(n):
            chars = b"".join(struct.pack("<H", int(a)) for a in v[at + 1:at + 1 + dialect.name_words])
            table[chars.rstrip(b"\0").decode()] = int(v[at]) & 0xFFF
            at += 1 + dialect.name_words
        names.append(table)
    return layers, names


def read(stem, dialect=CPU):
    layers, names = parse_words(np.fromfile(stem + ".proto", "<f4"), dialect)
    with open(stem + ".param", "rb") as file:
        blob = file.read()
    at = 0
    for layer in layers:
        at = unpack_block(layer, blob, at, dialect)
    if at != len(blob):
        raise RuleError(f"{len(blob) - at} bytes of weights left over")
    return Model(layers, names[0], names[1], dialect)


def forward(model, weights, halfway=(0, {}), **inputs):
    """Tensors in, tensors out. weights: those of each layer, as tensors; a trainer's own may stand there.
    halfway: the layer to begin with, and the tensors that it and later ones read."""
    import torch
    import torch.nn.functional as F
    start, tensors = halfway[0], dict(halfway[1])
    for layer, w in zip(model.layers[start:], weights[start:]):
        x = [tensors[t.id] for t in layer.inputs]
        if layer.kind == "InpImg":
            name = next(n for n, i in model.names_in.items() if i == layer.outputs[0].id)
            y = inputs[name]
            assert y.shape[1:] == layer.outputs[0].shape, (name, y.shape, layer.outputs[0].shape)
        else:
            y = RUN[layer.kind](F, torch, layer, x, w, model.dialect)
        for t, value in zip(layer.outputs, y if isinstance(y, list) else [y]):
            assert value.shape[1:] == t.shape, (layer.kind, value.shape, t.shape)
            tensors[t.id] = value
    return {name: tensors[i] for name, i in model.names_out.items()}


def run(model, **inputs):
    """Feeds arrays of N x C x H x W, as they leave mean and norm; returns the outputs by name."""
    import torch
    with torch.no_grad():
        weights = [[torch.from_numpy(a) for a in layer.weights] for layer in model.layers]
        out = forward(model, weights, **{n: torch.as_tensor(np.ascontiguousarray(x, np.float32)) for n, x in inputs.items()})
    return {name: y.numpy() for name, y in out.items()}


def _conv(F, torch, layer, x, w, _):
    p = [int(a) for a in layer.words]
    x = F.pad(x[0], (p[10], p[11], p[8], p[9])) if p[13] == 1 else x[0]
    kernel = w[0].reshape(layer.outputs[0].c, -1, p[0], p[1])
    return F.conv2d(x, kernel, w[1] if p[6] else None, (p[2], p[3]), 0, (p[4], p[5]), p[7])


def _deconv(F, torch, layer, x, w, _):
    p = [int(a) for a in layer.words]
    kernel = w[0].reshape(x[0].shape[1], -1, p[0], p[1])
    return F.conv_transpose2d(x[0], kernel, w[1] if p[6] else None, (p[2], p[3]), groups=p[7])


def _pool(F, torch, layer, x, w, dialect):
    p = [int(a) for a in layer.words]
    sw, sh, kw, kh = (p[i] for i in dialect.pool_order)
    out = layer.outputs[0]
    if p[4]:
        y = x[0].amax((2, 3)) if p[11] == 0 else x[0].mean((2, 3))
        return y.reshape((y.shape[0],) + out.shape)
    y = F.pad(x[0], (p[7], p[8], p[5], p[6])) if p[10] else x[0]
    right, bottom = kw + (out.w - 1) * sw - y.shape[3], kh + (out.h - 1) * sh - y.shape[2]
    if max(right, bottom) > 0:
        y = F.pad(y, (0, max(right, 0), 0, max(bottom, 0)), mode="replicate")
    return (F.avg_pool2d if p[11] else F.max_pool2d)(y, (kh, kw), (sh, sw))[:, :, :out.h, :out.w]


def _relu(F, torch, layer, x, w, _):
    mode = int(layer.words[0])
    if mode == 0:
        return x[0].clamp(min=0)
    if mode > 2:
        return x[0].clamp(0, 6)
    return F.prelu(x[0], w[0])


def _per_channel(x, v):
    return v.reshape((1, -1) + (1,) * (x.dim() - 2))


def _scale(F, torch, layer, x, w, _):
    y = x[0] * _per_channel(x[0], w[0])
    return y + _per_channel(x[0], w[1]) if len(w) > 1 else y


def _bn(F, torch, layer, x, w, dialect):
    shift, factor = w if dialect.bn_shift_first else w[::-1]
    return x[0] * _per_channel(x[0], factor) + _per_channel(x[0], shift)


def _eltwise(F, torch, layer, x, w, dialect):
    name = {code: n for n, code in dialect.eltwise.items()}[int(layer.words[0])]
    factors = w[0].tolist() if w and w[0].numel() else [1.0] * len(x)
    y = x[0] * factors[0] if name == "sum" and factors[0] != 1 else x[0]
    for other, f in zip(x[1:], factors[1:]):
        y = {"sum": lambda: torch.add(y, other, alpha=f), "sub": lambda: y - other, "prod": lambda: y * other,
             "max": lambda: torch.maximum(y, other)}[name]()
    return y


def _resize(F, torch, layer, x, w, _):
    x, out, a = x[0], layer.outputs[0], int(layer.words[0]) == 1

    def axis(n, m):
        f = torch.arange(m, dtype=torch.float32) * torch.tensor((n - a) / (m - a), dtype=torch.float32)
        lo = f.long().clamp(max=n - 1)
        return lo, (lo + 1).clamp(max=n - 1), f - lo

    y0, y1, dy = axis(x.shape[2], out.h)
    x0, x1, dx = axis(x.shape[3], out.w)
    dy = dy[:, None]
    return ((1 - dy) * (1 - dx) * x[:, :, y0][..., x0] + (1 - dy) * dx * x[:, :, y0][..., x1]
            + dy * (1 - dx) * x[:, :, y1][..., x0] + dy * dx * x[:, :, y1][..., x1])


def _softmax(F, torch, layer, x, w, dialect):
    axis = int(layer.words[0])
    if dialect is CPU:
        axis = {769: 770, 770: 769}.get(axis, axis)  # 769 runs along a row here, unlike in Concat
    return F.softmax(x[0], 1 + axis % 256)


def _priors(F, torch, layer, x, w, _):
    (fh, fw), (ih, iw) = x[0].shape[2:], x[1].shape[2:]
    step_y, step_x, sizes = ih / fh, iw / fw, w[0].numpy()
    cy, cx, s = np.meshgrid((np.arange(fh) + 0.5) * step_y, (np.arange(fw) + 0.5) * step_x, sizes, indexing="ij")
    boxes = np.stack([(cx - s / 2) / iw, (cy - s / 2) / ih, (cx + s / 2) / iw, (cy + s / 2) / ih], -1).reshape(-1)
    rows = np.stack([boxes, np.tile(layer.words[5:9], boxes.size // 4)])
    return torch.from_numpy(np.repeat(rows[None].astype(np.float32), x[0].shape[0], 0))


def overlap(a, b):
    w = np.minimum(a[2], b[..., 2]) - np.maximum(a[0], b[..., 0])
    h = np.minimum(a[3], b[..., 3]) - np.maximum(a[1], b[..., 1])
    inter = np.clip(w, 0, None) * np.clip(h, 0, None)
    area = lambda q: (q[..., 2] - q[..., 0]) * (q[..., 3] - q[..., 1])
    return inter / (area(a) + area(b) - inter)


def _detections(F, torch, layer, x, w, dialect):
    classes, background, limit, top, keep, confidence = (layer.words[i] for i in dialect.detection_order)
    out = np.zeros((x[0].shape[0], int(keep), 6), np.float32)
    for n in range(x[0].shape[0]):
        offsets = x[0][n].numpy().reshape(-1, 4)
        scores = x[1][n].numpy().reshape(-1, int(classes))
        prior, variance = x[2][n].numpy().reshape(2, -1, 4)
        size = prior[:, 2:] - prior[:, :2]
        centre = (prior[:, 2:] + prior[:, :2]) / 2 + size * variance[:, :2] * offsets[:, :2]
        half = np.exp(variance[:, 2:] * offsets[:, 2:]) * size / 2
        boxes, found = np.concatenate([centre - half, centre + half], 1), []
        for c in range(int(classes)):
            if c == int(background):
                continue
            order = np.flatnonzero(scores[:, c] > confidence)
            order = order[np.argsort(-scores[order, c], kind="stable")][:int(top)]
            kept = []
            for i in order:
                if not kept or overlap(boxes[i], boxes[kept]).max() <= limit:
                    kept.append(i)
            found += [(c, scores[i, c], *boxes[i]) for i in kept]
        found.sort(key=lambda row: -row[1])
        if found:
            found = np.asarray(found[:int(keep)], np.float32)
            out[n, :len(found)] = found
    return torch.from_numpy(out)


PERMUTE = [(0, 1, 2), (0, 2, 1), (1, 0, 2), (1, 2, 0), (2, 0, 1), (2, 1, 0)]
RUN = {
    "Conv": _conv, "Deconv": _deconv, "Pooling": _pool, "Relu": _relu, "Scale": _scale, "BN": _bn, "Eltwise": _eltwise,
    "ResizeBilinear": _resize, "Softmax": _softmax, "PriorBox": _priors, "DetectionOutput": _detections,
    "FC": lambda F, torch, l, x, w, d: F.linear(x[0].flatten(1), w[0].reshape(l.outputs[0].w, -1), w[1]),
    "Concat": lambda F, torch, l, x, w, d: torch.cat(x, 1 + int(l.words[0]) % 256),
    "Sigmoid": lambda F, torch, l, x, w, d: torch.sigmoid(x[0]),
    "Permute": lambda F, torch, l, x, w, d: x[0].permute(0, *(1 + a for a in PERMUTE[int(l.words[0])])),
    "Flatten": lambda F, torch, l, x, w, d: x[0].flatten(1),
    "Reshape": lambda F, torch, l, x, w, d: x[0].reshape((x[0].shape[0],) + l.outputs[0].shape),
    "UpSample": lambda F, torch, l, x, w, d: F.interpolate(x[0], scale_factor=2) * _per_channel(x[0], w[0]),
}


def cost(model):
    """Multiply-adds of one forward pass."""
    total = 0
    for layer in model.layers:
        if layer.kind in ("Conv", "FC"):
            out = layer.outputs[0]
            total += layer.weights[0].size * (out.h * out.w if layer.kind == "Conv" else 1)
        elif layer.kind == "Deconv":
            total += layer.weights[0].size * layer.inputs[0].h * layer.inputs[0].w
    return total


def show(model):
    for i, layer in enumerate(model.layers):
        words = " ".join(f"{a:g}" for a in layer.words)
        ends = [" ".join(f"{t.id}:{'x'.join(map(str, t.shape))}" for t in side) for side in (layer.inputs, layer.outputs)]
        print(f"{i:4} {layer.kind:15} {ends[0]} -> {ends[1]}  [{words}]  {sum(a.size for a in layer.weights)}")
    print("inputs", model.names_in, "outputs", model.names_out, f"{cost(model) / 1e6:.1f} million multiply-adds")


if __name__ == "__main__":
    for path in sys.argv[1:]:
        show(read(path.removesuffix(".proto"), GPU if "skin" in path else CPU))
