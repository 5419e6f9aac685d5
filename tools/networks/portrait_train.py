"""Trains the network of the whole-portrait retouch and writes its weights and both descriptions.

usage: portrait_train.py FOLDER [MINUTES [SEED]]     FOLDER: files of `gallery teach`, one photo a stem

The network sees the picture and the label map and answers with a change at half the size, which a gate keeps on bare skin:
it can't flatten pores, and everything else comes out as it went in. It goes on from the shipped weights, on two threads and
two more that make pictures, and writes what it has every few minutes. Give each run a SEED of its own.
"""
import shutil
import sys
import tempfile
import time
from pathlib import Path

import cv2
import numpy as np
import torch
import torch.multiprocessing as processes
import torch.nn as nn
import torch.nn.functional as F

import points
import portrait_data
import ravel
from skin_train import go_on, hold_memory, numbers, put_into

DATA = points.HERE / "../../data"
STEM = str(DATA / "model/portrait")
HELD = ("015f", "031m", "071m")     # people for measuring alone
SIDE, BATCH, RATE, THREADS = 208, 8, 2e-3, 2
BINOMIAL = (torch.tensor([[1.0], [2], [1]]) @ torch.tensor([[1.0, 2, 1]]) / 16)[None, None]


def halve(x):
    """Sample i stays on place 2i, where the engine's resize expects it."""
    return F.conv2d(F.pad(x, (1, 0, 1, 0)), BINOMIAL.repeat(x.shape[1], 1, 1, 1), None, 2, 0, 1, x.shape[1])


def double(x):
    for axis in (2, 3):
        ends = x.narrow(axis, x.shape[axis] - 1, 1)
        x = torch.stack([x, (x + torch.cat([x.narrow(axis, 1, x.shape[axis] - 1), ends], axis)) / 2], axis + 1).flatten(axis, axis + 1)
    return x


class Conv(nn.Sequential):
    def __init__(self, wide, out, stride=1):
        pad = nn.ZeroPad2d((1, 0, 1, 0) if stride == 2 else 1)
        super().__init__(pad, nn.Conv2d(wide, out, 3, stride, bias=False), nn.BatchNorm2d(out, momentum=0.05), nn.ReLU())

    def folded(self):
        conv, norm = self[1], self[2]
        gain = norm.weight / (norm.running_var + norm.eps).sqrt()
        return (conv.weight * gain[:, None, None, None]).detach().numpy(), (norm.bias - norm.running_mean * gain).detach().numpy()


class Net(nn.Module):
    def __init__(self, a=16, b=32, c=48):
        super().__init__()
        self.first, self.second, self.second_b, self.third = Conv(7, a), Conv(a, b, 2), Conv(b, b), Conv(b, c, 2)
        self.deep = nn.Sequential(*[Conv(c, c) for _ in range(3)])
        self.up2, self.join2, self.up1, self.join1 = nn.Conv2d(c, b, 1), Conv(b, b), nn.Conv2d(b, a, 1), Conv(a, a)
        self.change = nn.Conv2d(a, 3, 3, 1, 1)
        nn.init.normal_(self.change.weight, 0, 0.01)
        nn.init.zeros_(self.change.bias)

    def forward(self, x, gate):
        half, share = halve(x), halve(gate)
        mean = double(double(double(halve(halve(halve(half))))))[..., :half.shape[2], :half.shape[3]]
        one = self.first(torch.cat([half, share, 4 * (half - mean) * share], 1))    # the last is what makes it learn
        two = self.second_b(self.second(one))
        two = self.join2(two + double(self.up2(self.deep(self.third(two)))))
        return x + gate * double(self.change(self.join1(one + double(self.up1(two)))))


def write(net, stem, width, height):
    """The network as the engine reads it; gate and last layer are computed here."""
    net.eval()
    out = ravel.Writer(ravel.GPU)
    plain = lambda x, layer: out.conv(x, *(t.detach().numpy() for t in (layer.weight, layer.bias)))
    conv = lambda x, layer, stride=1: out.relu(out.conv(x, *layer.folded(), stride, (1, 0, 1, 0) if stride == 2 else (1,) * 4))
    half_of = lambda x: out.conv(x, np.tile(BINOMIAL.numpy(), (3, 1, 1, 1)), np.zeros(3), 2, (1, 0, 1, 0), 3)
    x, labels = out.input("data1", 3, height, width), out.input("data2", 1, height, width)
    steps = np.array([(127.5 * a, (127.5 - b) * a) for a, b in ((0.6, 30), (0.5, 48), (0.5, 195))])
    gate = out.relu6(out.conv(labels, steps[:, 0].reshape(3, 1, 1, 1), steps[:, 1]))
    gate = out.conv(gate, np.tile(np.array([1, -1, 1]) / 6, (3, 1)).reshape(3, 3, 1, 1), np.zeros(3))
    half, share = half_of(x), half_of(gate)
    mean = out.resize(half_of(half_of(half_of(half))), height // 2, width // 2)
    detail = out.eltwise([out.eltwise([half, mean], factors=[4, -4]), share], "prod")
    weights, bias = net.first.folded()      # the gate has three equal channels here
    weights = np.concatenate([weights[:, :3], np.repeat(weights[:, 3:4], 3, 1) / 3, weights[:, 4:]], 1)
    one = out.relu(out.conv(out.concat([half, share, detail]), weights, bias, 1, (1,) * 4))
    two = conv(conv(one, net.second, 2), net.second_b)
    three = conv(two, net.third, 2)
    for layer in net.deep:
        three = conv(three, layer)
    two = conv(out.eltwise([two, out.resize(plain(three, net.up2), height // 4, width // 4)]), net.join2)
    one = conv(out.eltwise([one, out.resize(plain(two, net.up1), height // 2, width // 2)]), net.join1)
    change = out.conv(one, *(t.detach().numpy() for t in (net.change.weight, net.change.bias)), 1, (1,) * 4)
    retouched = out.eltwise([x, out.eltwise([out.resize(change, height, width), gate], "prod")])
    last = np.concatenate([np.eye(3), np.zeros((1, 3))]).reshape(4, 3, 1, 1)
    out.output(out.conv(retouched, last, np.array([0.5 / 127.5] * 3 + [1])), "out")     # the bias makes up for a truncation
    out.save(stem)


def load(folder):
    known = []
    for path in sorted(Path(folder).glob("*-points.txt")):
        stem = str(path)[:-len("-points.txt")]
        if Path(stem).name in HELD:
            continue
        photo, taught, mask, faces = portrait_data.read(stem)
        size = photo.shape[1::-1]
        gate = portrait_data.gate(portrait_data.label_map(mask, faces, size, size)).astype(np.float32)
        if (gate > 0.9).sum() > 2000:
            known.append((photo, taught, gate, [p for _, p in faces]))
    return known


def sample(random, known):
    """(picture, what should come out, gate): a crop round a face, its skin spoilt, in any light."""
    photo, taught, gate, faces = known[random.integers(len(known))]
    p = faces[random.integers(len(faces))]
    face = np.ptp(p[:, 0])
    zoom = np.clip(np.exp(random.uniform(*np.log([130, 560]))) / face, 0.5, 2.2)
    squeeze, middle = np.exp(random.uniform(-0.15, 0.15)), p[random.integers(len(p))] + random.normal(0, 0.12 * face, 2)
    scale = zoom * np.array([squeeze, 1 / squeeze])
    m = np.column_stack([np.diag(scale), SIDE / 2 - scale * middle])
    cut = lambda x, way: cv2.warpAffine(cv2.GaussianBlur(x, (0, 0), 0.35 / zoom) if zoom < 0.8 else x, m, (SIDE, SIDE), flags=way,
                                        borderMode=cv2.BORDER_REFLECT_101).astype(np.float32)
    photo, taught, gate = cut(photo, cv2.INTER_CUBIC), cut(taught, cv2.INTER_CUBIC), np.clip(cut(gate, cv2.INTER_LINEAR), 0, 1)
    x, kind = (taught if random.random() < 0.5 else photo), random.random()
    count = 0 if kind < 0.1 else random.integers(2, 14) if kind < 0.7 else random.integers(30, 160)
    x = portrait_data.add_blotches(random, x, gate)
    x = portrait_data.add_spots(random, x, gate, count, (1.2, (7 if count < 20 else 3) * max(1, zoom * face / 300)))
    if random.random() < 0.3:
        x, taught = portrait_data.add_ornaments(random, (x, taught), gate)
    grain = (portrait_data.pores(random, gate.shape, random.uniform(0, 5)) * gate)[..., None] * taught.mean(2, keepdims=True) / 150
    light = portrait_data.tint(random, gate) * np.exp(random.normal(0, 0.06, 3)) * np.exp(random.uniform(*np.log([0.28, 1.05])))
    curve = np.exp(random.normal(0, 0.22))
    both = [255 * np.clip((v + grain) * light / 255, 0, 1) ** curve for v in (x, taught)]
    return np.concatenate(both, 2).astype(np.float32), gate


def draw(queue, seed, known):
    cv2.setNumThreads(1)
    random = np.random.default_rng(seed)
    while True:
        pictures, gates = zip(*[sample(random, known) for _ in range(BATCH)])
        queue.put((np.stack(pictures), np.stack(gates)))


def loss_of(out, x, true, gate):
    """By the skin's brightness, and heavier where something is to go."""
    bright = ((true + 1) * gate).sum((1, 2, 3), keepdim=True) / (3 * gate.sum((1, 2, 3), keepdim=True) + 1) + 0.15
    off = (out - true) * gate / bright
    heavy = 1 + 15 * (x - true).abs().mean(1, keepdim=True) / bright
    smooth = lambda v: F.smooth_l1_loss(v, torch.zeros_like(v), beta=0.02, reduction="none")
    return 10 * (smooth(off) * heavy).mean() + 20 * smooth(F.avg_pool2d(off, 5, 1, 2)).mean() + 20 * smooth(F.avg_pool2d(off, 13, 4)).mean()


def shipped():
    """Kernels and biases of the trained layers, as the engine has them."""
    with tempfile.TemporaryDirectory() as folder:
        shutil.copy(DATA / "networks/portrait_wide.proto", f"{folder}/net.proto")
        shutil.copy(f"{STEM}.param", f"{folder}/net.param")
        layers = [layer.weights for layer in ravel.read(f"{folder}/net", ravel.GPU).layers if layer.kind == "Conv"]
    layers = layers[7:-1]       # before them the gate and the halves, which are computed, and behind them the last
    kernel = layers[0][0].reshape(-1, 9, 3, 3)
    layers[0][0] = np.concatenate([kernel[:, :3], kernel[:, 3:6].sum(1, keepdims=True), kernel[:, 6:]], 1)
    return layers


def save(net):
    """One file of weights, two descriptions."""
    for name, width, height in (("wide", 1472, 1120), ("tall", 1120, 1472)):
        write(net, STEM, width, height)
        Path(f"{STEM}.proto").rename(DATA / f"networks/portrait_{name}.proto")


def planes(pictures, gate):
    """Input, what should come out, and gate, as tensors."""
    both = torch.from_numpy(pictures.copy()).permute(0, 3, 1, 2) / 127.5 - 1
    return both[:, [2, 1, 0]], both[:, [5, 4, 3]], torch.from_numpy(gate.copy())[:, None]


def learn(me, seed, net, queue, shared, clock, together, minutes):
    """One of several processes that share their weights' mean after every eighth step."""
    hold_memory()
    torch.set_num_threads(1)
    random, pool, best = np.random.default_rng(seed + me), [], None
    steps = torch.optim.AdamW(net.parameters(), RATE, weight_decay=1e-3)
    start, step, done, total = time.time(), 0, 0.0, 0.0
    while done < 1:
        steps.param_groups[0]["lr"] = RATE * min(1, (step + 1) / 60) * 0.5 * (1 + np.cos(np.pi * done)) + 2e-5
        if step % 3 == 0:       # pictures are dear: each serves about three times, mirrored or not
            pool = pool[-30:] + [queue.get()]
        pictures, gate = pool[random.integers(len(pool))]
        way = random.choice([-1, 1])
        x, true, share = planes(pictures[:, :, ::way], gate[:, :, ::way])
        loss = loss_of(net(x, share), x, true, share)
        steps.zero_grad()
        loss.backward()
        steps.step()
        step, total = step + 1, total + float(loss.detach())
        if step % 8:
            continue
        shared[me] = torch.cat([t.detach().reshape(-1) for t in numbers(net)])
        if me == 0:
            clock[0] = (time.time() - start) / 60 / minutes
        together.wait()
        done, mean = float(clock[0]), shared.mean(0)        # read between two barriers: all leave at the same step
        with torch.no_grad():
            put_into(net, mean)
        together.wait()
        best = mean if best is None else best + 0.06 * (mean - best)
        if me == 0 and (step % 320 == 0 or done >= 1):
            keep = Net()
            with torch.no_grad():
                put_into(keep, best)
            save(keep)
            print(f"{step} steps, {done:.0%}, loss {total / (step % 320 or 320):.3f}", flush=True)
            total = 0.0


def main(folder, minutes=20.0, seed=0):
    seed, known = 100 * int(seed), load(folder)
    print(len(known), "photos", flush=True)
    torch.set_num_threads(1)
    queue, together = processes.Queue(12), processes.Barrier(THREADS)
    drawing = [processes.Process(target=draw, args=(queue, seed + 50 + i, known), daemon=True) for i in range(2)]
    for process in drawing:
        process.start()
    x, _, share = planes(*queue.get())
    net = go_on(Net(), shipped(), x, share)
    shared = torch.zeros(THREADS, sum(t.numel() for t in numbers(net))).share_memory_()
    clock = torch.zeros(1).share_memory_()
    learning = [processes.Process(target=learn, args=(i, seed, net, queue, shared, clock, together, float(minutes)))
                for i in range(THREADS)]
    for process in learning:
        process.start()
    for process in learning:
        process.join()
    for process in drawing:
        process.terminate()


if __name__ == "__main__":
    main(*sys.argv[1:])
