"""Trains a part network and writes it to data/networks when told so. Ten minutes on one thread.

usage: parts_train.py DATA.npz brow|eye STEM [MINUTES [START]]
DATA from parts_data.py; STEM: where to write, without ending; START: a written network to go on from

The crops lie where the main network's points put them, as in the tracker, and a little beside. The right side's come
mirrored. Points are held against the truth in hundredths of the eye distance, with the main network's own beside them:
a network that does not win there, and on the portrait (tools/faces --truth), does not ship.
"""
import sys
import time

import numpy as np
import torch
import torch.nn as nn
import torch.nn.functional as F

import library
import parts_data
import people
import ravel
import skin_train
from brow_labels import mirror

SIDE, UNIT = 64, 8.0        # the crop; the network learns points in eighths of it
KINDS = ("mixed", "repainted", "drawn", "held out")


def mirror_lids(p, side):
    turned = p[..., [*range(12, -1, -1), *range(23, 12, -1)], :].copy()
    turned[..., 0] = side - 1 - turned[..., 0]
    return turned


def crop_maps(p, part, right):
    """a, b, x, y of the maps from crop to picture, u + iv -> (a + ib)(u + iv) + x + iy, from points as the left side's are."""
    z = p[..., 0] + 1j * p[..., 1]
    if part == "brow":
        ends = (11, 51) if right else (12, 52)      # mirrored, the template's ends lie one pixel farther left
        turn = (z[:, 10] - z[:, 0]) / (ends[1] - ends[0])
        return turn, z[:, 0] - turn * (ends[0] + 34j)
    across, down = z[:, 12] - z[:, 0], z[:, 18] - z[:, 6]
    turn = across / np.abs(across) * 1.3 * np.maximum(np.abs(across), np.abs(down)) / SIDE
    return turn, z.mean(1) - turn * (31.5 + 31.5j)


def sides(data, part):
    """Both sides as left ones: pictures, true points, crop maps and the main network's points."""
    start, count = (0, 20) if part == "brow" else (40, 24)
    turn_round = mirror if part == "brow" else mirror_lids
    grey, label, main = data["grey"], data["label"], data["main"][:, parts_data.LABELLED]
    out = []
    for right in (0, 1):
        at = slice(start + right * count, start + (right + 1) * count)
        true, placed = label[:, at], main[:, at]
        if right:
            true, placed = turn_round(true, people.SIDE), turn_round(placed, people.SIDE)
        out.append((grey[:, :, ::-1] if right else grey, true, *crop_maps(placed, part, right), placed))
    eyes = np.linalg.norm(label[:, 40:64].mean(1) - label[:, 64:].mean(1), axis=1)
    return [np.concatenate(pair) for pair in zip(*out)] + [np.tile(eyes, 2), np.tile(data["kind"], 2)]


class Net(nn.Module):
    """Convolutions down to a map of 4 x 4, and few numbers between that and the points: a shape has no more."""

    def __init__(self, outputs, channels=(16, 24, 32, 48, 48, 64)):
        super().__init__()
        layers, before = [], 1
        for count, stride in zip(channels, (2, 2, 1, 2, 1, 2)):
            window = (3, 1) if layers else (6, 2)
            layers += [nn.Conv2d(before, count, window[0], stride, window[1], bias=False), nn.BatchNorm2d(count), nn.ReLU()]
            before = count
        self.body = nn.Sequential(*layers)
        self.ends = nn.Sequential(nn.Linear(16 * before, 12), nn.Linear(12, outputs))

    def forward(self, x):
        return self.ends(self.body(x).flatten(1))


def go_on(net, stem):
    """Takes the weights of a written network. Its norms are folded into the kernels: they stay as they are from here on."""
    stored = [layer.weights for layer in ravel.read(stem).layers if layer.kind in ("Conv", "FC")]
    with torch.no_grad():
        for k, (kernel, bias) in enumerate(stored[:-2]):
            net.body[3 * k].weight.copy_(torch.from_numpy(kernel).view_as(net.body[3 * k].weight))
            net.body[3 * k + 1].bias.copy_(torch.from_numpy(bias))
        for layer, unit, (kernel, bias) in zip(net.ends, (1, UNIT), stored[-2:]):
            layer.weight.copy_(torch.from_numpy(kernel / unit).view_as(layer.weight))
            layer.bias.copy_(torch.from_numpy(bias / unit))


def export(model, part, stem):
    net = ravel.Writer()
    x = skin_train.write_chain(net, net.input("data", 1, SIDE, SIDE), model.body)
    shape, last = [(layer.weight.detach().double().numpy(), layer.bias.detach().double().numpy()) for layer in model.ends]
    x = net.fc(x, *shape)
    net.output(net.fc(x, last[0] * UNIT, last[1] * UNIT), {"brow": "fc40", "eye": "fc48"}[part])
    return net.save(stem)


def crops(grey, turn, move):
    """N x 1 x 64 x 64, bytes' range; turn and move: the crop maps as complex numbers."""
    u = torch.arange(SIDE, dtype=torch.float32)
    a, b = (torch.from_numpy(np.float32(v))[:, None, None] for v in (turn.real, turn.imag))
    x, y = (torch.from_numpy(np.float32(v))[:, None, None] for v in (move.real, move.imag))
    at = torch.stack([a * u - b * u[:, None] + x, b * u + a * u[:, None] + y], -1)
    return F.grid_sample(grey[:, None].float(), at * 2 / (people.SIDE - 1) - 1, align_corners=True)


def in_crop(points, turn, move):
    z = (points[..., 0] + 1j * points[..., 1] - move[:, None]) / turn[:, None]
    return np.stack([z.real, z.imag], -1)


def check(model, name, data, mean):
    """Median and the mean of every face's worst point: the main network's own, then the model's."""
    grey, true, turn, move, placed, eyes, kind = data
    out, lines = ravel.run(model, data=((crops(torch.from_numpy(grey), turn, move) - 128) / 256).numpy())[name], []
    p = out.reshape(true.shape) + mean
    z = (p[..., 0] + 1j * p[..., 1]) * turn[:, None] + move[:, None]
    off = [np.linalg.norm(q - true, axis=2) / eyes[:, None] * 100 for q in (placed, np.stack([z.real, z.imag], -1))]
    for k in np.unique(kind):
        numbers = [f"{np.median(o[kind == k]):.2f} ({np.median(o[kind == k].max(1)):.2f})" for o in off]
        lines.append(f"{KINDS[k]} {numbers[0]} -> {numbers[1]}")
    return "; ".join(lines)


def main(path, part, stem, minutes=10.0, start_from=None):
    torch.manual_seed(1)
    torch.set_num_threads(1)
    random, minutes = np.random.default_rng(2), float(minutes)
    data = sides(dict(np.load(path)), part)
    kind, wild = data[-1], np.linalg.norm(data[4] - data[1], axis=2).mean(1) > 0.2 * data[5]    # the main network is lost
    number = np.arange(len(kind)) % (len(kind) // 2)
    testing = (kind == parts_data.HELD) | ((kind == parts_data.DRAWN) & (number >= number[kind == parts_data.DRAWN].max() - 59))
    train, test = ([d[chosen & ~wild] for d in data] for chosen in (~testing, testing))
    mean, name = library.SHAPES[part][:train[1].shape[1]], {"brow": "fc40", "eye": "fc48"}[part]
    grey, weight = torch.from_numpy(np.ascontiguousarray(train[0])), np.where(train[-1] == parts_data.DRAWN, 4.0, 1.0)
    weight /= weight.sum()
    net, size, rate = Net(2 * len(mean)), 96, 1e-3 if start_from else 3e-3
    if start_from:
        go_on(net, start_from)
        net.eval()
    best = torch.optim.AdamW(net.parameters(), rate, weight_decay=0.02)
    start, step, total, last = time.time(), 0, 0.0, time.time()
    while (done := (time.time() - start) / 60 / minutes) < 1:
        for group in best.param_groups:
            group["lr"] = rate * min(1, (step + 1) / 100) * 0.5 * (1 + np.cos(np.pi * done)) + 1e-5
        i = random.choice(len(weight), size, p=weight)
        _, true, turn, move, *_ = (d[i] for d in train[:4])
        # A crop beside the right place: shifted, turned and scaled round its middle.
        middle = turn * (31.5 + 31.5j) + move
        middle = middle + turn * (random.normal(0, 1.5, size) + 1j * random.normal(0, 1.5, size))
        turn = turn * np.exp(random.normal(0, 0.04, size) + 1j * random.normal(0, 0.04, size))
        move = middle - turn * (31.5 + 31.5j)
        x = crops(grey[i], turn, move) / 255
        light = torch.from_numpy(np.float32(np.exp(random.normal(0, [[0.25], [0.25]], (2, size)))))[..., None, None, None]
        x = (x.clamp(min=1e-3) ** light[0] * light[1]).clamp(0, 1)
        x = x + torch.randn_like(x) * torch.rand(size, 1, 1, 1) * 0.04
        goal = torch.from_numpy(np.float32((in_crop(true, turn, move) - mean) / UNIT)).flatten(1)
        loss = F.smooth_l1_loss(net((x * 255 - 128) / 256), goal, beta=0.1)
        best.zero_grad()
        loss.backward()
        best.step()
        step, total = step + 1, total + float(loss)
        if time.time() - last > 45:
            net.eval()
            print(f"{step} steps, {done:.0%}: {check(export(net, part, stem), name, test, mean)}", flush=True)
            net.train(not start_from)
            last = time.time()
    net.eval()
    model = export(net, part, stem)
    print(f"{step} steps, {ravel.cost(model) / 1e6:.1f} million multiply-adds: {check(model, name, test, mean)}")


if __name__ == "__main__":
    main(*sys.argv[1:])
