"""Teaches the main network finer points, better eyes for poor pictures, and what a covered face is. Half an hour on two
threads; the verdict alone takes a few minutes.

usage: main_train.py all|verdict FACES.npz SCENES OUTLINES PHOTOS STEM [MINUTES [START]]
FACES from parts_data.py, SCENES photos without faces, OUTLINES skin_outlines.txt, PHOTOS the folder it speaks of, STEM:
where to write, without ending; START: the network to go on from, by default the shipped one. "verdict" only changes the
answer whether there is a face: every point stays as it is, to the bit.

The faces stand in pictures of many sizes and turns, taken by many cameras, a third of them with something before them; the
crops lie where the initial network puts them. Scenes and faces half beside the crop are held to what START says of them,
and what the detector takes for faces in scenes must be refused. Now and then it prints how far the points lie from the
truth, in hundredths of the eye distance, and how many covered faces and mistaken scenes pass. Run hidden_train.py
after "all".
"""
import os
import shutil
import sys
import time
from itertools import islice
from pathlib import Path

import cv2
import numpy as np
import torch
import torch.nn.functional as F

import covers
import library
import parts_data
import people
import ravel
from skin_labels import PEOPLE_NOT_OUTLINED, WITH_FACE

PROCESSES, BATCH, DOUBTFUL = 2, 32, 16  # of every third batch, so many crops show no face, or half of one
REFUSED = 8         # so many more show what the detector takes for a face in scenes
SURE = 3.0          # what the network must at least say of a face, and at most, below 0, of what is none
LOOSE = 0.2         # so many crops lie as those of heads bent far down: less exactly, and larger
COVERED = 1 / 3     # so many faces have something before them
MISTAKEN = 400      # boxes of the detector on scenes, for each process: a minute
RATE = 2e-3         # of a layer's usual weight, a step
FROM = 15           # layers before this one stay: they see edges as well as they ever will, and cost most
PARTS = dict(contour=slice(0, 37), brows=slice(37, 77), lids=slice(77, 125), nose=slice(125, 148), lips=slice(148, 188),
             irises=[188, 189, *range(194, 226)])
MEAN = 2 * library.SHAPES["main"]


def picture(random, grey, points):
    """The face as a camera saw it: small or large, leaning."""
    apart = np.exp(random.uniform(np.log(16), np.log(90)))
    eyes = points[77:101].mean(0), points[101:125].mean(0)
    scale, side = apart / np.linalg.norm(eyes[1] - eyes[0]), int(4.8 * apart)
    turn = library.rotation(random.uniform(-0.8, 0.8), 0)[:, :2] * scale @ (np.eye(2) + random.normal(0, 0.03, (2, 2)))
    middle = (side - 1) / 2 + random.uniform(-0.5, 0.5, 2) - turn @ points[125:148].mean(0)
    m = np.column_stack([turn, middle])
    if scale < 0.9:
        grey = cv2.GaussianBlur(grey, (0, 0), random.uniform(0.3, 0.5) / scale)
    seen = cv2.warpAffine(grey, m, (side, side), flags=cv2.INTER_LINEAR, borderMode=cv2.BORDER_REPLICATE)
    return people.snapshot(random, seen), library.apply(m, points)


def crop(random, seen, points, beside=0.0):
    """A crop as the initial network places it, or as the points of a video's last picture do; and the points in it."""
    eyes, mouth = points[77:125].mean(0), points[148:188].mean(0)
    way, jitter = mouth - eyes, lambda spread: random.standard_t(5) * spread
    angle = np.arctan2(way[1], way[0]) - np.pi / 2
    if random.random() < 0.25:
        low, high = points.min(0), points.max(0)
        side, middle = int(1.5 * max(high - low) * np.exp(jitter(0.01))), (low + high) / 2
        middle, angle = middle + side * np.array([jitter(0.01), jitter(0.01)]), angle + random.uniform(-0.09, 0.09)
    else:       # measured on faces in scenes
        loose = 1 + 2 * (random.random() < LOOSE)
        side = int(3.23 * np.linalg.norm(way) * np.exp(0.04 * (loose - 1) + jitter(0.045 * loose)))
        middle = eyes + way * (0.457 + jitter(0.028 * loose)) + np.array([-way[1], way[0]]) * jitter(0.026)
        angle += jitter(0.037)
    middle = middle + beside * side * np.array([np.cos(a := random.uniform(0, 2 * np.pi)), np.sin(a)])
    left, top = (middle - side / 2).astype(int)
    m = library.compose(np.array([[side / 256, 0, left], [0, side / 256, top]]), library.rotation(angle, 256))
    border = cv2.BORDER_CONSTANT if random.random() < 0.3 else cv2.BORDER_REPLICATE      # the picture ends, or goes on somehow
    out = cv2.warpAffine(seen, m, (256, 256), flags=cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP, borderMode=border)
    return library.brighten(out), library.apply(people.invert(m), points)


def scene(random, photos):
    photo = photos[random.integers(len(photos))]
    side = int(np.exp(random.uniform(np.log(40), np.log(min(photo.shape)))))
    y, x = (random.integers(0, n - side + 1) for n in photo.shape)
    part = np.rot90(photo[y:y + side, x:x + side], random.integers(4))
    return library.brighten(cv2.resize(people.snapshot(random, np.ascontiguousarray(part)), (256, 256)))


def mistaken(random, colour, count):
    """Crops of what the detector takes for faces in photos without any, however unsure; and whether its second look agrees."""
    crops, sure = [], []
    for part, found in islice(library.mistaken(random, colour), count):
        grey = library.to_grey(part)
        crops.append(library.seen(grey, *library.placed(grey, found))[0])
        sure.append(library.is_face(part, found))
    return np.stack(crops), np.array(sure)


def refused(random, crops, sure, count):
    """Some of them, every second one such as both looks take for a face, changed as cameras do."""
    agreed = random.choice(np.flatnonzero(sure) if sure.any() else len(crops), count)
    rows = np.where(random.random(count) < 0.5, agreed, random.integers(0, len(crops), count))
    some = [people.snapshot(random, np.ascontiguousarray(crops[i][:, ::random.choice([-1, 1])])) for i in rows]
    return as_input(some)


def as_input(crops):
    return torch.from_numpy((np.stack(crops)[:, None].astype(np.float32) - 128) / 256)


def batch(random, data, photos, limbs, rows, doubtful=0, covered=COVERED):
    """Crops as the network takes them, and their points. Of the first, so many show no face, or half of one."""
    crops, points = [], []
    for k, i in enumerate(rows):
        if k < doubtful // 2:
            crops.append(scene(random, photos))
            points.append(data["points"][i])
            continue
        grey = data["grey"][i]
        if k >= doubtful and random.random() < covered:
            covers.cover(random, grey := grey.copy(), data["points"][i].astype(float), photos, limbs)
        seen, p = picture(random, grey, data["points"][i])
        beside = random.uniform(0.25, 0.9) if k < doubtful else 0
        c, p = crop(random, seen, p, beside)
        crops.append(c)
        points.append(p)
    return as_input(crops), torch.from_numpy(np.float32(points))


def eye_distance(p):
    return (p[:, 77:101].mean(1) - p[:, 101:125].mean(1)).norm(dim=1)


def far_side(p):
    """The half of a drawn head's contour that its cheek hides: the head tells where the jaw runs, not where the face ends."""
    nose, across = p[125:148].mean(0), p[101:125].mean(0) - p[77:101].mean(0)
    left, right = np.abs((p[[0, 36]] - nose) @ across)
    return slice(0, 18) if left < 0.5 * right else slice(19, 37) if right < 0.5 * left else slice(0)


def leading_to(model, names):
    """Numbers of the layers whose work ends in one of these outputs."""
    wanted, found = {model.names_out[name] for name in names}, set()
    for i, layer in reversed(list(enumerate(model.layers))):
        if layer.outputs[0].id in wanted:
            found.add(i)
            wanted |= {t.id for t in layer.inputs}
    return found


def learning(model, what):
    verdict, points = leading_to(model, ["ip2_cls_2"]), leading_to(model, ["fc452"])
    return verdict - points if what == "verdict" else {i for i in verdict | points if i >= FROM}


def faces_seen(model, x):
    """The share of crops that the network takes for a face."""
    said = np.concatenate([ravel.run(model, data=part.numpy())["ip2_cls_2"] for part in x.split(32)])
    return f"{np.mean(said[:, 1] > said[:, 0]):.1%}"


def check(model, data, photos, limbs, rows):
    """Medians: of all points, of every face's worst one, and by part; and how many are faces behind covers, too."""
    cv2.setRNGSeed(9)           # the cameras' noise
    x, true = batch(np.random.default_rng(9), data, photos, limbs, rows, covered=0)
    out = torch.from_numpy(np.concatenate([ravel.run(model, data=part.numpy())["fc452"] for part in x.split(32)]))
    off = (out.view(-1, 226, 2) + torch.from_numpy(MEAN) - true).norm(dim=2) / eye_distance(true)[:, None] * 100
    parts = " ".join(f"{name} {off[:, at].median():.2f}" for name, at in PARTS.items())
    hidden = batch(np.random.default_rng(9), data, photos, limbs, np.repeat(rows, 4), covered=1)[0]
    return f"{off.median():.2f} ({off.max(1)[0].median():.1f}; {parts}); covered ones seen: {faces_seen(model, hidden)}"


def train(rank, what, path, scenes, outlines, photos, stem, minutes, start_from, shared):
    """One of several processes that move the same weights, without waiting for each other."""
    torch.manual_seed(rank)
    torch.set_num_threads(1)
    cv2.setNumThreads(1)
    random, stored = np.random.default_rng(rank), np.load(path)
    data = {name: stored[name] for name in ("grey", "points", "kind", "brows")}
    limbs = covers.limbs(outlines, photos, WITH_FACE)
    colour = [np.ascontiguousarray(cv2.imread(str(p))[..., ::-1]) for p in sorted(Path(scenes).glob("*-500.jpg"))
              if p.stem not in PEOPLE_NOT_OUTLINED]
    photos = [library.to_grey(p) for p in colour]
    held = photos[3::4], limbs[3::4]
    doubts_held = mistaken(np.random.default_rng(8), colour[3::4], MISTAKEN // 4) if rank == 0 else None
    for some in (photos, limbs, colour):
        del some[3::4]
    doubts = mistaken(random, colour, MISTAKEN)
    kind, drawn = data["kind"], np.flatnonzero(data["kind"] == parts_data.DRAWN)
    tests = {"held out": np.flatnonzero(kind == parts_data.HELD), "drawn": drawn[-60:]}
    rows = np.setdiff1d(np.arange(len(kind)), np.concatenate(list(tests.values())))
    counts = torch.ones(len(kind), 226)
    counts[~torch.from_numpy(data["brows"]), PARTS["brows"]] = 0
    for i in drawn:
        counts[i, far_side(data["points"][i])] = 0

    model, before = ravel.read(start_from), ravel.read(start_from)
    old = [[torch.from_numpy(a) for a in layer.weights] for layer in before.layers]
    free = [w for i in sorted(learning(model, what)) for w in shared[i] if w.numel()]
    for layer, ws in zip(model.layers, shared):
        layer.weights = [w.numpy() for w in ws]
    for w in free:
        w.requires_grad_()
    # Weights differ in size from layer to layer; each moves by a share of its own.
    groups = [dict(params=[w], size=float(w.detach().square().mean().sqrt()) + 1e-3) for w in free]
    best = torch.optim.Adam(groups, betas=(0.9, 0.99))
    start, step, total, last = time.time(), 0, 0.0, 0.0
    while (done := (time.time() - start) / 60 / minutes) < 1:
        if rank == 0 and time.time() - last > 150:
            ravel.save_weights(model.layers, stem)
            print(f"{step} steps, {done:.0%}, loss {total / max(step, 1):.2f}", flush=True)
            for name, chosen in tests.items():
                print(f"   {name}: {check(model, data, *held, chosen)}", flush=True)
            print(f"   mistaken scenes taken for faces: {faces_seen(model, as_input(doubts_held[0]))}", flush=True)
            last = time.time()
        for group in best.param_groups:
            group["lr"] = group["size"] * RATE * (min(1, (step + 1) / 100) * 0.5 * (1 + np.cos(np.pi * done)) + 0.01)
        i, doubtful = random.choice(rows, BATCH), 0 if step % 3 else DOUBTFUL
        x, true = batch(random, data, photos, limbs, i, doubtful)
        out = ravel.forward(model, shared, data=torch.cat([x, refused(random, *doubts, REFUSED)]))
        off = out["fc452"][:BATCH].view(-1, 226, 2) + torch.from_numpy(MEAN) - true
        off = (off.square().sum(2) + 0.05).sqrt() / eye_distance(true)[:, None] * 100
        verdict, wrong = out["ip2_cls_2"][:, 1].split([BATCH, REFUSED])
        doubt = F.relu(SURE - verdict[doubtful:]).mean() + F.relu(wrong + SURE).mean()
        loss = (off * counts[i])[doubtful:].mean() + 0.3 * doubt
        if doubtful:
            with torch.no_grad():
                said = ravel.forward(before, old, data=x[:doubtful])["ip2_cls_2"][:, 1]
            loss = loss + F.smooth_l1_loss(verdict[:doubtful].clamp(-6), said.clamp(-6))
        best.zero_grad()
        loss.backward()
        best.step()
        step, total = step + 1, total + float(loss.detach())


def main(what, path, scenes, outlines, photos, stem, minutes=30.0, start_from=None):
    start_from = start_from or str(library.NETS / "lt_main")
    model = ravel.read(start_from)
    if os.path.abspath(start_from) != os.path.abspath(stem):
        shutil.copy(start_from + ".proto", stem + ".proto")
    # The processes take and free much memory all the time: it stays theirs.
    os.environ.update(OMP_NUM_THREADS="1", OPENBLAS_NUM_THREADS="1", MALLOC_MMAP_THRESHOLD_="1000000000",
                      MALLOC_TRIM_THRESHOLD_="10000000000", MALLOC_TOP_PAD_="100000000")
    shared = [[torch.from_numpy(a).share_memory_() for a in layer.weights] for layer in model.layers]
    torch.multiprocessing.spawn(train, (what, path, scenes, outlines, photos, stem, float(minutes), start_from, shared), PROCESSES)
    for layer, ws in zip(model.layers, shared):
        layer.weights = [w.numpy() for w in ws]
    ravel.save_weights(model.layers, stem)


if __name__ == "__main__":
    main(*sys.argv[1:])
