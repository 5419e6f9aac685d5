"""Teaches the deeper half of the main network, and then its head for hidden points, on stored maps: many times the
faces that main_train.py sees in the same time. What the first half sees of a crop stays as it is.

usage: deep_train.py look FACES.npz SCENES OUTLINES PHOTOS MAPS [CROPS]      writes maps, or more of them; 4 minutes on three busy cores
       deep_train.py learn MAPS STEM [MINUTES [START]]
       deep_train.py hidden MAPS STEM [MINUTES]              then, on the network that "learn" wrote
The first five as in main_train.py; MAPS: a folder with room for 40 KB a crop; STEM: where to write, without ending;
START: the network to go on from, by default the shipped one. It must have the first half that looked.

Every crop keeps what the network said of it: face or not. The lesson holds it to that, but for faces it missed and what
the detector mistook for some.
"""
import shutil
import sys
import time
from pathlib import Path

import cv2
import numpy as np
import torch
import torch.nn.functional as F

import covers
import hidden_train
import library
import main_train
import parts_data
import ravel
from skin_labels import PEOPLE_NOT_OUTLINED, WITH_FACE

PROCESSES, BATCH = 3, 64
FROM, BETWEEN = 42, 32              # the first layer that learns; the tensor it reads
FACE, DOUBT, WRONG = range(3)       # a whole face; none, or half of one; what the detector mistook for one
MISTAKEN, TESTS = 150, 1024
RATE = 2e-3                         # of a layer's usual weight, a step; a third of it when going on from such a run
WELL = 4.0                          # hundredths of the eye distance


def choose(random, data):
    """A row to draw: three in ten are drawn heads."""
    kind = data["kind"]
    drawn = random.random() < 0.3
    while (kind[i := random.integers(len(kind))] == parts_data.DRAWN) != drawn or kind[i] == parts_data.HELD:
        pass
    return i


def crops(random, data, photos, limbs, doubts, count, held=None):
    """As the network takes them, with points, hidden points, what each shows, and which points count."""
    rows = []
    for k in range(count):
        i = choose(random, data) if held is None else random.choice(held)
        grey, p = data["grey"][i].copy(), data["points"][i].astype(float)
        shows = FACE if held is not None else random.choice(3, p=(0.8, 0.12, 0.08))
        counts, hidden = np.ones(226, bool), np.zeros(226, np.int8)
        counts[37:77] = data["brows"][i]
        if data["kind"][i] == parts_data.DRAWN:
            counts[main_train.far_side(p)] = False
        if shows == FACE and (held is not None or random.random() < 0.6):
            hidden = covers.labels(covers.cover(random, grey, p, photos, limbs), p)
        if shows == WRONG:
            x, q = main_train.refused(random, *doubts, 1)[0, 0].numpy(), p
        elif shows == DOUBT and random.random() < 0.5:
            x, q = main_train.as_input([main_train.scene(random, photos)])[0, 0].numpy(), p
        else:
            seen, q = main_train.picture(random, grey, p)
            crop, q = main_train.crop(random, seen, q, random.uniform(0.25, 0.9) if shows == DOUBT else 0)
            x = main_train.as_input([crop])[0, 0].numpy()
        rows.append((x, np.float32(q), hidden, shows, counts))
    return [np.stack(part) for part in zip(*rows)]


def look(rank, path, scenes, outlines, photos, out, count, start_from, first):
    torch.set_num_threads(1)
    cv2.setNumThreads(1)
    cv2.setRNGSeed(first + rank)
    random, stored = np.random.default_rng(100 + first + rank), np.load(path)
    data = {name: stored[name] for name in ("grey", "points", "kind", "brows")}
    limbs = covers.limbs(outlines, photos, WITH_FACE)
    colour = [np.ascontiguousarray(cv2.imread(str(p))[..., ::-1]) for p in sorted(Path(scenes).glob("*-500.jpg"))
              if p.stem not in PEOPLE_NOT_OUTLINED]
    photos = [library.to_grey(p) for p in colour]
    model = ravel.read(start_from)
    weights = [[torch.from_numpy(a) for a in layer.weights] for layer in model.layers]
    model.names_out = dict(maps=BETWEEN, verdict=model.names_out["ip2_cls_2"])

    def write(name, total, photos, limbs, held=None):
        doubts = None if held is not None else main_train.mistaken(random, colour, MISTAKEN)
        found = []
        for _ in range(total // 32):
            x, *known = crops(random, data, photos, limbs, doubts, 32, held)
            with torch.no_grad():
                seen = ravel.forward(model, weights, data=torch.from_numpy(x)[:, None])
            found.append((seen["maps"].half().numpy(), seen["verdict"].numpy(), *known))
        names = "maps", "said", "points", "hidden", "shows", "counts"
        for key, part in zip(names, zip(*found)):
            np.save(f"{out}/{name}-{key}.npy", np.concatenate(part))

    if first + rank == 0:
        write("test", TESTS, photos[3::4], limbs[3::4], np.flatnonzero(data["kind"] == parts_data.HELD))
    for some in (photos, limbs, colour):
        del some[3::4]
    write(str(first + rank), count // PROCESSES, photos, limbs)


def parts(folder):
    return sorted(path.name.split("-")[0] for path in Path(folder).glob("[0-9]*-counts.npy"))


def load(folder, name):
    return [torch.from_numpy(np.load(f"{folder}/{name}-{key}.npy", mmap_mode="c"))
            for key in ("maps", "said", "points", "hidden", "shows", "counts")]


def distances(out, true):
    off = out["fc452"].view(-1, 226, 2) + torch.from_numpy(main_train.MEAN) - true
    return (off.square().sum(2) + 0.05).sqrt() / main_train.eye_distance(true)[:, None] * 100


def check(model, weights, test):
    maps, _, true, hidden, _, _ = test
    with torch.no_grad():
        seen = [ravel.forward(model, weights, (FROM, {BETWEEN: m.float()})) for m in maps.split(64)]
    off = distances({"fc452": torch.cat([o["fc452"] for o in seen])}, true)
    off[hidden != 0] = np.nan
    said = torch.cat([o["ip2_cls_2"] for o in seen])
    return f"{off.nanmedian():.2f} ({' '.join(f'{name} {off[:, at].nanmedian():.2f}' for name, at in main_train.PARTS.items())}); " \
           f"seen: {(said[:, 1] > said[:, 0]).float().mean():.1%}"


def learn(rank, folder, stem, minutes, start_from, shared, rate):
    """One of several processes that move the same weights, without waiting for each other."""
    torch.manual_seed(rank)
    torch.set_num_threads(1)
    model = until_verdict(ravel.read(start_from))
    before = until_verdict(ravel.read(str(library.NETS / "lt_main")))
    old, groups = [[torch.from_numpy(a) for a in layer.weights] for layer in before.layers], []
    for i in sorted(main_train.learning(model, "all")):
        for w in shared[i] if i >= FROM else []:
            if w.numel():
                groups.append(dict(params=[w.requires_grad_()], size=float(w.detach().square().mean().sqrt()) + 1e-3))
    best = torch.optim.Adam(groups, betas=(0.9, 0.99))
    stored, test = [load(folder, k) for k in parts(folder)], load(folder, "test")
    start, step, total, last = time.time(), 0, 0.0, 0.0
    while (done := (time.time() - start) / 60 / minutes) < 1:
        if rank == 0 and time.time() - last > 60:
            print(f"{step} steps, {done:.0%}, loss {total / max(step, 1):.2f}; held out: {check(model, shared, test)}", flush=True)
            last = time.time()
        for group in best.param_groups:
            group["lr"] = group["size"] * rate * (min(1, (step + 1) / 100) * 0.5 * (1 + np.cos(np.pi * done)) + 0.01)
        part = stored[(step + rank) % len(stored)]
        i = torch.randint(len(part[0]), (BATCH,))
        maps, said, true, _, shows, counts = (a[i] for a in part)
        out = ravel.forward(model, shared, (FROM, {BETWEEN: maps.float()}))
        verdict, whole = out["ip2_cls_2"][:, 1] - out["ip2_cls_2"][:, 0], shows == FACE
        said = said[:, 1] - said[:, 0]
        wanted = torch.where(whole, said.clamp(2 * main_train.SURE), torch.where(shows == WRONG, said.clamp(max=-2 * main_train.SURE), said))
        with torch.no_grad():       # what the shipped network does well must stay so
            well = distances(ravel.forward(before, old, (FROM, {BETWEEN: maps.float()})), true).median(1)[0] < WELL
        loss = (distances(out, true) * counts * (1 + 2 * well[:, None]))[whole].mean() + 0.5 * F.smooth_l1_loss(verdict.clamp(-12, 12), wanted.clamp(-12, 12))
        best.zero_grad()
        loss.backward()
        best.step()
        step, total = step + 1, total + float(loss.detach())


def until_verdict(model):
    """Without the head for hidden points, which learns afterwards."""
    last = max(i for i, layer in enumerate(model.layers) if layer.outputs[0].id == model.names_out["ip2_cls_2"])
    model.layers = model.layers[:last + 1]
    model.names_out = {name: i for name, i in model.names_out.items() if name != "fc226"}
    return model


def learn_hidden(folder, stem, minutes):
    torch.manual_seed(1)
    model = ravel.read(stem)
    weights = [[torch.from_numpy(a) for a in layer.weights] for layer in model.layers]
    model.names_out = dict(fine=hidden_train.FINE, coarse=hidden_train.COARSE)

    def seen(part):
        whole, found = part[4] == FACE, []
        for maps in part[0][whole].split(64):
            with torch.no_grad():
                out = ravel.forward(model, weights, (FROM, {BETWEEN: maps.float()}))
            found.append((out["fine"].half(), out["coarse"].half()))
        return [*(torch.cat(m) for m in zip(*found)), part[3][whole]]

    maps = [torch.cat(m) for m in zip(*(seen(load(folder, k)) for k in parts(folder)))]
    hidden_train.teach(maps, seen(load(folder, "test")), stem, minutes, stem)


def main(what, *args):
    if what == "look":
        path, scenes, outlines, photos, out, count = *args[:5], int(args[5]) if len(args) > 5 else 24000
        Path(out).mkdir(exist_ok=True)
        torch.multiprocessing.spawn(look, (path, scenes, outlines, photos, out, count, str(library.NETS / "lt_main"), len(parts(out))), PROCESSES)
        return
    if what == "hidden":
        learn_hidden(args[0], args[1], float(args[2]) if len(args) > 2 else 4.0)
        return
    folder, stem, minutes = args[0], args[1], float(args[2]) if len(args) > 2 else 10.0
    start_from = args[3] if len(args) > 3 else str(library.NETS / "lt_main")
    model = ravel.read(start_from)
    shared = [[torch.from_numpy(a).share_memory_() for a in layer.weights] for layer in model.layers]
    torch.multiprocessing.spawn(learn, (folder, stem, minutes, start_from, shared, RATE / (1 if len(args) < 4 else 3)), PROCESSES)
    for layer, ws in zip(model.layers, shared):
        layer.weights = [w.detach().numpy() for w in ws]
    shutil.copy(start_from + ".proto", stem + ".proto")
    ravel.save_weights(model.layers, stem)


if __name__ == "__main__":
    main(*sys.argv[1:])
