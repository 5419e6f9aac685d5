"""Teaches the main network where the points of bent heads lie, and leaves everything else as it is: a small head adds its
correction to the points. Five minutes on three busy cores.

usage: bend_train.py MAPS STEM [MINUTES]        MAPS: the folder that main_maps.py wrote; STEM: where to write, without ending
"""
import sys
import time

import torch
import torch.nn as nn

import main_maps
import library
import main_train
import ravel

MAP, POINTS = 49, 72                # tensors: the one that it reads, 128 x 6 x 6; the points that it corrects
WIDTH, HIDDEN = 32, 96
WELL, KEEP, CALM = 4.0, 4.0, 0.3    # faces known well weigh more, and their corrections cost


class Head(nn.Module):
    def __init__(self):
        super().__init__()
        self.look, self.join, self.points = nn.Conv2d(128, WIDTH, 1), nn.Linear(36 * WIDTH, HIDDEN), nn.Linear(HIDDEN, 452)
        nn.init.zeros_(self.points.weight)
        nn.init.zeros_(self.points.bias)

    def forward(self, x):       # the correction, in the crop's pixels
        return self.points(self.join(self.look(x).relu().flatten(1)).relu())


def seen(model, weights, part):
    whole, found = part[4] == main_maps.FACE, []
    with torch.no_grad():
        for maps in part[0][whole].split(128):
            out = ravel.forward(model, weights, (main_maps.FROM, {main_maps.BETWEEN: maps.float()}))
            found.append((out["map"].half(), out["fc452"]))
    return [*(torch.cat(m) for m in zip(*found)), part[2][whole], part[5][whole]]


def check(head, size, test):
    with torch.no_grad():
        rows = []
        for more in (0, head(test[0].float() / size)):
            off = main_maps.distances({"fc452": test[1] + more}, test[2])
            rows.append(" ".join(f"{name} {off[:, at].median():.2f}" for name, at in main_train.PARTS.items()))
    return " -> ".join(rows)


def write(head, size, stem, network):
    """The network with the head behind its own points, in place of an earlier one."""
    old, new = ravel.read(network), ravel.Writer()
    own = 1 + next(i for i, layer in enumerate(old.layers) if layer.outputs[0].id == POINTS)
    others = main_train.leading_to(old, [name for name in old.names_out if name != "fc452"])
    rest = [layer for i, layer in enumerate(old.layers) if i >= own and i in others]
    tensors = {t.id: t for layer in old.layers for t in layer.outputs}
    new.layers, new.next_id = old.layers[:own], max(tensors)
    new.names_in = [(name, tensors[i]) for name, i in old.names_in.items()]
    new.names_out = [(name, tensors[i]) for name, i in old.names_out.items() if name != "fc452"]
    w = {name: value.detach().numpy() for name, value in head.named_parameters()}
    x = new.relu(new.conv(tensors[MAP], w["look.weight"] / size, w["look.bias"]))
    x = new.relu(new.fc(x, w["join.weight"], w["join.bias"]))
    new.output(new.eltwise([new.fc(x, w["points.weight"], w["points.bias"]), tensors[POINTS]]), "fc452")
    new.layers += rest
    new.save(stem)


def main(folder, stem, minutes=3.0):
    torch.manual_seed(1)
    torch.set_num_threads(3)
    network = str(library.NETS / "lt_main")
    model = main_maps.until_verdict(ravel.read(network))
    model.names_out = dict(map=MAP, fc452=POINTS)
    weights = [[torch.from_numpy(a) for a in layer.weights] for layer in model.layers]
    test = seen(model, weights, main_maps.load(folder, "test"))
    stored = [torch.cat(m) for m in zip(*(seen(model, weights, main_maps.load(folder, k)) for k in main_maps.parts(folder)))]
    size, head = float(stored[0][:2000].float().std()), Head()
    best, start, step = torch.optim.AdamW(head.parameters(), 2e-3, weight_decay=0.01), time.time(), 0
    print(len(stored[0]), "crops", flush=True)
    while (done := (time.time() - start) / 60 / float(minutes)) < 1:
        best.param_groups[0]["lr"] = 2e-3 * (1 - done) * min(1, done * 20 + 0.05)
        maps, points, true, counts = (a[i] for i in [torch.randint(len(stored[0]), (256,))] for a in stored)
        more = head(maps.float() / size)
        off = main_maps.distances({"fc452": points + more}, true) * counts
        well = main_maps.distances({"fc452": points}, true).median(1)[0] < WELL
        moved = more.view(-1, 226, 2).abs().sum(2) / main_train.eye_distance(true)[:, None] * 100
        loss = (off * (1 + KEEP * well[:, None])).mean() + CALM * (moved * well[:, None]).mean()
        best.zero_grad()
        loss.backward()
        best.step()
        step += 1
        if step % 400 == 0:
            print(f"{step} steps, {done:.0%}, loss {float(loss.detach()):.2f}; held out {check(head, size, test)}", flush=True)
    write(head, size, stem, network)


if __name__ == "__main__":
    main(*sys.argv[1:])
