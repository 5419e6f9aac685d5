"""Trains a part network and writes it to data/networks when told so. Fifteen minutes on one thread.

usage: parts_train.py DATA.npz[,DATA.npz] eye|mouth|nose|brow STEM [MINUTES [START]]
DATA from parts_data.py, the first one also to test on; STEM: where to write, without ending; START: a written network to go on from

The crops lie where the main network's points would put them, as in the tracker: shifted, turned and scaled as those err.
The right side's lids and brows come mirrored. Points are held against the truth in hundredths of the eye distance, with
the main network's own beside them: a network that does not win there does not ship.
"""
import sys
import time

import numpy as np
import torch
import torch.nn as nn
import torch.nn.functional as F

import library
import parts_data
import ravel
import skin_train

LOST, UNIT = 4, 8.0       # the network learns points in eighths of a crop of 64
KINDS = ("mixed", "repainted", "drawn", "held out", "main network lost")


def complex_of(p):
    return p[..., 0] + 1j * p[..., 1]


def around(z, size, line, middle, side):
    """The map of a crop: one pixel's step, and where pixel 0 lies, as complex numbers."""
    step = line / np.abs(line) * size / side
    return step, z - step * middle * (1 + 1j)


def place_eye(z):
    size = 1.3 * np.maximum(np.abs(z[:, 12] - z[:, 0]), np.abs(z[:, 18] - z[:, 6]))
    return around(z.mean(1), size, z[:, 12] - z[:, 0], 31.5, 64)


def place_mouth(z):
    size = 1.3 * np.maximum(np.abs(z[:, 12] - z[:, 0]), np.abs(z[:, 18] - z[:, 6]))
    centre = (z[:, 0] + z[:, 12]).real / 2 + 1j * z[:, [0, 6, 12, 18]].imag.mean(1)
    return around(centre, size, z[:, 12] - z[:, 0], 64, 128)


def place_nose(z):
    x, y = z[:, :23].real, z[:, :23].imag
    centre = (x.max(1) + x.min(1)) / 2 + 1j * (y.max(1) + y.min(1)) / 2
    return around(centre, 1.4 * np.maximum(np.ptp(x, 1), np.ptp(y, 1)), z[:, 20] - z[:, 2] + z[:, 19] - z[:, 3], 31.5, 64)


def place_brow(z, first=12):
    """first: where the outer end lies in the crop; mirrored, the template's ends lie one pixel farther left."""
    step = (z[:, 10] - z[:, 0]) / 40
    return step, z[:, 0] - step * (first + 34j)


class Part:
    """One part as the library sees it. order: its points in a mirror image; right: the other side's points, if it has one."""

    def __init__(self, output, side, points, place, order, right=None):
        self.output, self.side, self.points, self.place, self.order, self.right = output, side, points, place, order, right


def turned(*runs):
    """Runs of points that change their direction in a mirror image."""
    return [k for first, last in runs for k in range(last - 1, first - 1, -1)]


PARTS = dict(
    eye=Part("fc48", 64, [*range(77, 101)], place_eye, turned((0, 13), (13, 24)), [*range(101, 125)]),
    mouth=Part("fc80", 128, [*range(148, 188)], place_mouth, turned((0, 13), (13, 24), (24, 33), (33, 40))),
    nose=Part("fc54", 64, [*range(125, 148), *range(190, 194)], place_nose, turned((0, 23), (23, 24), (24, 25), (25, 26), (26, 27))),
    brow=Part("fc40", 64, [*range(37, 57)], place_brow, turned((0, 11), (11, 20)), [*range(57, 77)]))


def main_points(random, grey, p):
    """What the main network says, from a crop placed as well as the initial network places it."""
    eyes, mouth = p[77:125].mean(0), p[148:172].mean(0)
    way = mouth - eyes
    size, angle = 3.4 * np.linalg.norm(way) * np.exp(random.normal(0, 0.04)), np.arctan2(way[1], way[0]) - np.pi / 2
    corner = eyes + 0.4 * way + random.normal(0, 0.02, 2) * size - size / 2
    return library.regress(grey, int(corner[0]), int(corner[1]), int(size), angle + random.normal(0, 0.05), ())[0]


class Bend:
    """A face like none of the known ones: stretched, sheared and softly bent. Crops' pixels as complex numbers."""

    def __init__(self, random, count, side):
        normal = lambda spread, n: (random.normal(0, spread, (count, n, 1)) + 1j * random.normal(0, spread, (count, n, 1)))
        self.middle, self.stretch, self.size = side / 2 * (1 + 1j), normal(0.05, 1)[:, 0], normal(0.012 * side, 3)
        self.wave = 2 * np.pi / side * random.uniform(0.4, 1.2, (count, 3, 1)) * np.exp(2j * np.pi * random.random((count, 3, 1)))
        self.phase = random.uniform(0, 2 * np.pi, (count, 3, 1))

    def move(self, z):
        c = (z - self.middle)[:, None]
        return self.stretch * c[:, 0].conj() + (self.size * np.sin((c * self.wave.conj()).real + self.phase)).sum(1)

    def back(self, z):
        """Where the crop shows what would lie at z."""
        found = z
        for _ in range(5):
            found = z - self.move(found)
        return found


class Faces:
    """Windows round a part, both sides as left ones, with points in the window's pixels."""

    def __init__(self, part, grey, points, guess=None):
        self.part, side = part, grey.shape[2]
        eyes = np.linalg.norm(points[:, 77:101].mean(1) - points[:, 101:125].mean(1), axis=1)
        wide = int(side * {"fc48": 0.26, "fc80": 0.5, "fc54": 0.4, "fc40": 0.36}[part.output])
        self.windows, self.true, self.guess = [], [], []
        for mirrored in (False, True):
            rows = part.right if mirrored and part.right else part.points
            for k, p in enumerate(points):
                near = np.clip(np.round(p[rows].mean(0) - wide / 2), 0, side - wide).astype(int)
                window = grey[k, near[1]:near[1] + wide, near[0]:near[0] + wide]
                own = [q[rows] - near for q in ((p,) if guess is None else (p, guess[k]))]
                if mirrored:
                    window, own = window[:, ::-1], [q[part.order] * [-1, 1] + [wide - 1, 0] for q in own]
                self.windows.append(window)
                self.true.append(complex_of(own[0]))
                self.guess.append(complex_of(own[-1]))
        self.windows, self.true, self.guess = np.stack(self.windows), np.stack(self.true), np.stack(self.guess)
        self.eyes, self.number = np.tile(eyes, 2), np.tile(np.arange(len(points)), 2)

    def crops(self, chosen, step, start, levels=None, bend=None):
        """N x 1 x side x side, in bytes' range. levels: for each crop what the 256 values become."""
        windows = self.windows[chosen]
        windows = np.float32(windows) if levels is None else np.stack([t[w] for t, w in zip(levels, windows)])
        side, nodes = self.part.side, np.linspace(0, self.part.side - 1, 17)
        z = np.tile((nodes + 1j * nodes[:, None]).ravel(), (len(step), 1))
        z = start[:, None] + step[:, None] * (z if bend is None else z + bend.move(z))
        at = torch.from_numpy(np.float32(np.stack([z.real, z.imag], 1)).reshape(-1, 2, 17, 17))
        at = F.interpolate(at, (side, side), mode="bilinear", align_corners=True).permute(0, 2, 3, 1)
        return F.grid_sample(torch.from_numpy(windows)[:, None], at * 2 / (windows.shape[2] - 1) - 1, align_corners=True)


class Net(nn.Module):
    """Convolutions down to a map of 4 x 4, and few numbers between that and the points: a shape has no more."""

    def __init__(self, side, outputs, shapes=14, layers=((16, 2), (32, 2), (32, 1), (32, 1), (48, 2), (48, 1), (48, 2))):
        super().__init__()
        chain, before = [], 1
        for count, stride in layers:
            window, stride, pad = (3, stride, 1) if chain else (6, 2, 2) if side == 64 else (8, 4, 2)
            chain += [nn.Conv2d(before, count, window, stride, pad, bias=False), nn.BatchNorm2d(count), nn.ReLU()]
            before = count
        self.body = nn.Sequential(*chain)
        self.ends = nn.Sequential(nn.Linear(16 * before, shapes), nn.Linear(shapes, outputs))

    def forward(self, x):
        return self.ends(self.body(x).flatten(1))


def go_on(net, stem, x):
    """Takes the weights of a written network."""
    written = ravel.read(stem)
    skin_train.go_on(net.body, written, x)
    with torch.no_grad():
        for layer, (kernel, bias) in zip(net.ends, [layer.weights for layer in written.layers if layer.kind == "FC"]):
            layer.weight.copy_(torch.from_numpy(kernel).view_as(layer.weight))
            layer.bias.copy_(torch.from_numpy(bias))


def export(model, part, unit, stem):
    net = ravel.Writer()
    x = skin_train.write_chain(net, net.input("data", 1, part.side, part.side), model.body)
    shape, last = [(layer.weight.detach().double().numpy(), layer.bias.detach().double().numpy()) for layer in model.ends]
    x = net.fc(x, *shape)
    net.output(net.fc(x, last[0] * unit, last[1] * unit), part.output)
    return net.save(stem)


def keep_to(net, shapes, count):
    """Lets the last layer write only what faces show: sums of the shapes' main variations. Else an outline may have kinks."""
    mean = shapes.mean(0)
    main = np.linalg.svd(shapes - mean, full_matrices=False)[2][:count]
    keep, mean = (torch.from_numpy(np.float32(v)) for v in (main.T @ main, mean))
    with torch.no_grad():
        net.ends[1].weight.copy_(keep @ net.ends[1].weight)
        net.ends[1].bias.copy_(mean + keep @ (net.ends[1].bias - mean))


def check(model, faces, kind, mean):
    """Median, and the median of every face's worst point: the main network's own, then the model's."""
    part = faces.part
    step, start = part.place(faces.guess)
    x = (faces.crops(slice(None), step, start).floor() - 128) / 256
    out = ravel.run(model, data=x.numpy())[part.output].reshape(*faces.true.shape, 2) + mean
    found, lines = complex_of(out) * step[:, None] + start[:, None], []
    off = [np.abs(z - faces.true) / faces.eyes[:, None] * 100 for z in (faces.guess, found)]
    for k in np.unique(kind):
        lines.append(f"{KINDS[k]} " + " -> ".join(f"{np.median(o[kind == k]):.2f} ({np.median(o[kind == k].max(1)):.2f})" for o in off))
    return "; ".join(lines)


def main(paths, name, stem, minutes=15.0, start_from=None):
    torch.manual_seed(1)
    torch.set_num_threads(1)
    random, minutes, part = np.random.default_rng(2), float(minutes), PARTS[name]
    test, test_kind, sets = None, None, []
    for path in paths.split(","):
        data = np.load(path)
        grey, points, kind, known = (data[k] for k in ("grey", "points", "kind", "brows"))
        use = known if name == "brow" else np.ones(len(kind), bool)
        testing = kind == parts_data.HELD
        testing[np.flatnonzero(kind == parts_data.DRAWN)[-60:]] = True
        if test is None:
            guess = np.array([main_points(random, g, p) for g, p in zip(grey[testing & use], points[testing & use])])
            test, test_kind = Faces(part, grey[testing & use], points[testing & use], guess), np.tile(kind[testing & use], 2)
        sets.append(Faces(part, grey[~testing & use], points[~testing & use]))
        sets[-1].photographed = np.tile(kind[~testing & use] != parts_data.DRAWN, 2)
        del grey, data
    lost = np.abs(test.guess - test.true).mean(1) > 0.2 * test.eyes
    test_kind[lost] = LOST

    # How far the main network's crops lie beside the right ones: in crops, in turns and in logarithms of size.
    (step, start), (right, begin) = part.place(test.guess), part.place(test.true)
    middle = part.side / 2 * (1 + 1j)
    beside = ((start + step * middle) - (begin + right * middle)) / right / part.side
    spread = [0.6 * np.diff(np.percentile(v, (16, 84)))[0] for v in (beside.real, beside.imag, np.log(np.abs(step / right)), np.angle(step / right))]
    print([len(s.true) for s in sets], "crops; main network's spread:", np.round(spread, 3), flush=True)

    mean, unit = library.SHAPES[name][:len(part.points)], UNIT * part.side / 64
    places = [part.place(s.true) for s in sets]
    net, size, rate = Net(part.side, 2 * len(mean)), 64, 3e-3
    noise = torch.randn(2 * size * part.side ** 2)
    if start_from:
        go_on(net, start_from, (sets[0].crops(slice(0, 600), *(v[:600] for v in places[0])) - 128) / 256)
        rate /= 2
        with torch.no_grad():
            net.ends[1].weight /= unit
            net.ends[1].bias /= unit
    best = torch.optim.AdamW(net.parameters(), rate, weight_decay=0.02)
    begun, steps, last = time.time(), 0, time.time()
    while (done := (time.time() - begun) / 60 / minutes) < 1:
        for group in best.param_groups:
            group["lr"] = rate * min(1, (steps + 1) / 100) * 0.5 * (1 + np.cos(np.pi * done)) + 1e-5
        k = random.integers(len(sets))
        train, (step, start) = sets[k], places[k]
        i = random.integers(0, len(step), size)
        dx, dy, bigger, turn = random.standard_t(4, (4, size)) * np.reshape(spread, (4, 1))
        moved = step[i] * np.exp(bigger + 1j * turn)
        begin = start[i] + step[i] * (middle + part.side * (dx + 1j * dy)) - moved * middle
        gamma, gain = np.exp(random.normal(0, 0.25, (2, size, 1)))
        bend = Bend(random, size, part.side)
        x = train.crops(i, moved, begin, np.float32(np.minimum(np.linspace(0, 1, 256) ** gamma * gain, 1) * 255), bend)
        x += noise[(at := random.integers(x.numel())):at + x.numel()].view_as(x) * (torch.rand(size, 1, 1, 1) ** 2 * 12)
        z = bend.back((train.true[i] - begin[:, None]) / moved[:, None])
        goal = torch.from_numpy(np.float32((np.stack([z.real, z.imag], -1) - mean) / unit)).flatten(1)
        loss = F.smooth_l1_loss(net((x - 128) / 256), goal, beta=0.05)
        best.zero_grad()
        loss.backward()
        best.step()
        steps += 1
        if time.time() - last > 90:
            net.eval()
            print(f"{steps} steps, {done:.0%}: {check(export(net, part, unit, stem), test, test_kind, mean)}", flush=True)
            net.train()
            last = time.time()
    net.eval()
    z = (sets[0].true - places[0][1][:, None]) / places[0][0][:, None]
    dx, dy, bigger, turn = random.normal(0, 1, (4, len(z), 1)) * np.reshape(spread, (4, 1, 1)) * 1.5
    z = middle + (z - middle) * np.exp(bigger + 1j * turn) + part.side * (dx + 1j * dy)
    shapes = (np.stack([z.real, z.imag], -1)[sets[0].photographed] - mean) / unit
    keep_to(net, shapes.reshape(len(shapes), -1)[::3], 8 if name == "eye" else 12)
    model = export(net, part, unit, stem)
    print(f"{steps} steps, {ravel.cost(model) / 1e6:.1f} million multiply-adds: {check(model, test, test_kind, mean)}")


if __name__ == "__main__":
    main(*sys.argv[1:])
