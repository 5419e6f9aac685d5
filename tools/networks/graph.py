"""Reads the openly licensed teacher networks and writes them, whole or in parts, into our format.

A teacher is NAME.json (a graph) and NAME.bin (its weights). Nodes are numbered in file order,
constants left out; print them with `python3 graph.py NAME`.
"""
import base64
import json
import os
import sys
from pathlib import Path

import numpy as np

import ravel

TEACHERS = Path(os.environ.get("TEACHERS", "/tmp/teachers"))  # see README.md: how to get them


def same_pads(size, window, stride):
    total = max((-(-size // stride) - 1) * stride + window - size, 0)
    return total // 2, total - total // 2


def turn_pads(pads, quarter_turns):
    for _ in range(quarter_turns):
        t, b, l, r = pads
        pads = (r, l, t, b)
    return pads


class Graph:
    def __init__(self, name):
        stem = next(TEACHERS.glob(f"**/models/{name}.json"))
        description = json.loads(stem.read_text())
        blob, at, consts = stem.with_suffix(".bin").read_bytes(), 0, {}
        for group in description["weightsManifest"]:
            for w in group["weights"]:
                stored = w.get("quantization", {}).get("dtype", w["dtype"])
                n = int(np.prod(w["shape"]))
                values = np.frombuffer(blob, stored, n, at)
                at += values.nbytes
                consts[w["name"]] = values.astype(w["dtype"]).reshape(w["shape"])
        self.nodes, ids = [], {}
        for node in description["modelTopology"]["node"]:
            if node["op"] == "Const":
                continue
            attr = node.get("attr", {})
            inputs = [i.split(":")[0] for i in node.get("input", [])]
            ids[node["name"]] = len(self.nodes)
            fused = attr.get("fused_ops", {}).get("list", {}).get("s", [])
            self.nodes.append(dict(
                op=node["op"], name=node["name"],
                inputs=[ids[i] for i in inputs if i in ids], consts=[consts[i] for i in inputs if i in consts],
                args=[ids.get(i, consts.get(i)) for i in inputs], attr=attr,
                stride=int(attr["strides"]["list"]["i"][1]) if "strides" in attr else 1,
                window=int(attr["ksize"]["list"]["i"][1]) if "ksize" in attr else 0,
                align=attr.get("align_corners", {}).get("b", False),
                same=base64.b64decode(attr["padding"]["s"]) == b"SAME" if "padding" in attr else False,
                fused=[base64.b64decode(f).decode() for f in fused]))

    def kernel(self, i, turn=0):
        """Output, input, row, column; turned counter-clockwise."""
        return np.rot90(self.nodes[i]["consts"][0].transpose(3, 2, 0, 1), turn, (2, 3))

    def write(self, net, x, wanted, turn=0, first_kernel=None, canvas=(0, 0, 0, 0), first_bias=None):
        """Writes what the wanted nodes need; x is the picture, in the teacher's range.

        turn: quarter turns, counter-clockwise; the result is that of the upright network on a
        turned-back picture, turned again. first_kernel changes the first convolution's kernel;
        canvas is a border of zeros round x, as (top, bottom, left, right).
        """
        done = {}

        def conv(i, source, depthwise=False):
            node, t = self.nodes[i], emit(source)
            first = self.nodes[source]["op"] == "Placeholder"
            kernel = self.kernel(i, turn)
            if depthwise:
                kernel = kernel.transpose(1, 0, 2, 3)
            bias = node["consts"][1] if len(node["consts"]) > 1 else None
            border = canvas if first else (0, 0, 0, 0)
            if first and first_kernel:
                kernel = first_kernel(kernel)
            if first and first_bias:
                bias = first_bias(kernel, bias)
            pads = (0, 0, 0, 0)
            if node["same"]:
                # The pads of the upright network: a turn by one or three quarters swaps its sides.
                h, w = t.h + border[0] + border[1], t.w + border[2] + border[3]
                if turn % 2:
                    h, w = w, h
                size = kernel.shape[2]
                pads = turn_pads(same_pads(h, size, node["stride"]) + same_pads(w, size, node["stride"]), turn)
            pads = tuple(a + b for a, b in zip(pads, border))
            return net.conv(t, kernel, bias, node["stride"], pads, t.c if depthwise else 1)

        def activate(node, y):
            if "Relu" in node["fused"]:
                return net.relu(y)
            return net.relu(y, node["consts"][2]) if "Prelu" in node["fused"] else y

        def widened_sum(i, pad):
            """pad(a) + conv1x1(b) in one convolution over both."""
            other = next(j for j in self.nodes[i]["inputs"] if j != pad)
            a, b = emit(self.nodes[pad]["inputs"][0]), emit(self.nodes[other]["inputs"][0])
            kernel = self.kernel(other)
            keep = np.eye(kernel.shape[0], a.c, dtype=np.float32)[:, :, None, None]
            return net.conv(net.concat([a, b]), np.concatenate([keep, kernel], 1), self.nodes[other]["consts"][1])

        def emit(i):
            if i in done:
                return done[i]
            node, op = self.nodes[i], self.nodes[i]["op"]
            if op == "Placeholder":
                y = x
            elif op == "_FusedConv2D":
                y = activate(node, conv(i, node["inputs"][0]))
            elif op == "DepthwiseConv2dNative":
                y = conv(i, node["inputs"][0], depthwise=True)
            elif op == "AddV2":
                pad = [j for j in node["inputs"] if self.nodes[j]["op"] == "Pad"]
                y = widened_sum(i, pad[0]) if pad else net.eltwise([emit(j) for j in node["inputs"]])
            elif op == "Relu":
                y = net.relu(emit(node["inputs"][0]))
            elif op == "Prelu":
                y = net.relu(emit(node["inputs"][0]), node["consts"][0])
            elif op == "MaxPool":
                y = net.pool(emit(node["inputs"][0]), node["window"], node["stride"])
            else:
                raise ValueError(f"{op} is not translated")
            done[i] = y
            return y

        return [emit(i) for i in wanted]


def evaluate(graph, x, wanted):
    """Runs a teacher straight from its graph: for those that are never converted. x: N x 3 x H x W."""
    import torch
    import torch.nn.functional as F
    planes, rows = (0, 3, 1, 2), (0, 2, 3, 1)       # maps are N x H x W x C here, as in the graph
    last = {j: i for i, n in enumerate(graph.nodes) for j in n["inputs"]}
    y = {}

    def const(c):
        c = torch.from_numpy(np.array(c))
        return c if c.is_floating_point() else c.long()

    def conv(n, a, k, bias=None, slope=None, depthwise=False):
        k, a = k.permute((2, 3, 0, 1) if depthwise else (3, 2, 0, 1)), a.permute(planes)
        if n["same"]:
            t, b, l, r = same_pads(a.shape[2], k.shape[2], n["stride"]) + same_pads(a.shape[3], k.shape[3], n["stride"])
            a = F.pad(a, (l, r, t, b))
        a = F.conv2d(a, k, bias, n["stride"], groups=a.shape[1] if depthwise else 1).permute(rows)
        return a if slope is None else prelu(a, slope)

    def prelu(a, slope):
        return a.clamp(min=0) + slope * a.clamp(max=0)

    def dense(n, a, b, *bias):
        return sum(bias, a @ b).clamp(min=0 if "Relu" in n["fused"] else -np.inf)

    def part(n, a, begin, end, step):
        flag = lambda name, i: int(n["attr"][name + "_mask"].get("i", 0)) >> i & 1
        at = [int(b) if flag("shrink_axis", i) else
              slice(None if flag("begin", i) else int(b), None if flag("end", i) else int(e), int(s))
              for i, (b, e, s) in enumerate(zip(begin, end, step))]
        if flag("ellipsis", 0):
            at[0] = ...
        return a[tuple(at)]

    def join(n, *a):
        return torch.cat(a[:-1], int(a[-1]))

    def resized(n, a, size):
        return F.interpolate(a.permute(planes), tuple(size.tolist()), mode="bilinear", align_corners=n["align"]).permute(rows)

    whole = lambda v: tuple(int(k) for k in v.reshape(-1))
    kinds = {
        "Conv2D": conv, "_FusedConv2D": conv, "DepthwiseConv2dNative": lambda n, a, k: conv(n, a, k, depthwise=True),
        "Conv2DBackpropInput": lambda n, size, k, a: F.conv_transpose2d(
            a.permute(planes), k.permute(3, 2, 0, 1), stride=n["stride"]).permute(rows),
        "_FusedMatMul": dense, "MatMul": dense,
        "BatchMatMulV2": lambda n, a, b: a @ (b.transpose(-1, -2) if n["attr"]["adj_y"]["b"] else b),
        "Mul": lambda n, a, b: a * b, "Sub": lambda n, a, b: a - b, "Neg": lambda n, a: -a,
        "Minimum": lambda n, a, b: torch.minimum(a, b), "Maximum": lambda n, a, b: torch.maximum(a, b),
        "LessEqual": lambda n, a, b: a <= b, "GreaterEqual": lambda n, a, b: a >= b, "LogicalAnd": lambda n, a, b: a & b,
        "Relu": lambda n, a: a.relu(), "Relu6": lambda n, a: a.clamp(0, 6), "Prelu": lambda n, a, s: prelu(a, s),
        "Sigmoid": lambda n, a: a.sigmoid(), "Softmax": lambda n, a: a.softmax(-1),
        "Sin": lambda n, a: a.sin(), "Cos": lambda n, a: a.cos(), "Atan2": lambda n, a, b: torch.atan2(a, b),
        "Floor": lambda n, a: a.floor(), "ZerosLike": lambda n, a: a * 0, "Identity": lambda n, a: a,
        "AvgPool": lambda n, a: F.avg_pool2d(a.permute(planes), n["window"], n["stride"]).permute(rows),
        "MaxPool": lambda n, a: F.max_pool2d(a.permute(planes), n["window"], n["stride"]).permute(rows),
        "Mean": lambda n, a, axes: a.mean(whole(axes)), "ResizeBilinear": resized,
        "Min": lambda n, a, axes: a.amin(whole(axes)), "Max": lambda n, a, axes: a.amax(whole(axes)),
        "Pad": lambda n, a, pads: F.pad(a, whole(pads.flip(0))), "Shape": lambda n, a: torch.tensor(a.shape),
        "Reshape": lambda n, a, size: a.reshape(whole(size)), "ExpandDims": lambda n, a, axis: a.unsqueeze(int(axis)),
        "Transpose": lambda n, a, order: a.permute(whole(order)), "Tile": lambda n, a, times: a.repeat(whole(times)),
        "Fill": lambda n, size, a: a.expand(whole(size)), "Range": lambda n, a, b, step: torch.arange(int(a), int(b), int(step)),
        "Pack": lambda n, *a: torch.stack(a, int(n["attr"]["axis"].get("i", 0))), "ConcatV2": join, "StridedSlice": part,
        "GatherV2": lambda n, a, at, axis: a.index_select(int(axis), at.reshape(-1).long()).reshape(
            a.shape[:int(axis)] + at.shape + a.shape[int(axis) + 1:]),
        "Cast": lambda n, a: a.float() if n["attr"]["DstT"]["type"] == "DT_FLOAT" else a.long(),
    }
    with torch.no_grad():
        for i, n in enumerate(graph.nodes):
            args = [y[a] if isinstance(a, int) else const(a) for a in n["args"]]
            if n["op"] == "Placeholder":
                y[i] = torch.as_tensor(x).permute(rows)
            else:
                y[i] = kinds[n["op"]](n, *args) if n["op"] in kinds else sum(args[1:], args[0])      # Add, AddV2, AddN
            for j in n["inputs"]:
                if last[j] == i and j not in wanted:
                    y.pop(j, None)
    return [(y[i].permute(planes) if y[i].dim() == 4 else y[i]).numpy() for i in wanted]


def teacher(name, size, wanted):
    """The teacher as it is, on RGB planes in its own range: outputs 'n0', 'n1' ..."""
    graph, net = Graph(name), ravel.Writer()
    x = net.input("data", 3, size, size)
    for i, t in enumerate(graph.write(net, x, wanted)):
        net.output(t, f"n{i}")
    return net.model()


if __name__ == "__main__":
    for i, node in enumerate(Graph(sys.argv[1]).nodes):
        shapes = [c.shape for c in node["consts"]]
        print(f"#{i} {node['op']} {node['inputs']} {shapes} stride {node['stride']} same {node['same']} {node['fused']}")
