"""Faces for the part networks: where brows and lids truly lie, and where the main network puts every point.

usage: parts_data.py FACES OUT.npz [MIXED [DRAWN]]     FACES comes from gather.py
Five minutes on three cores. Give it OMP_NUM_THREADS=1: it works with three processes. HEAD_MODEL as in head.py.
"""
import sys
from multiprocessing import Pool
from pathlib import Path

import cv2
import numpy as np
from scipy.sparse import coo_matrix
from scipy.sparse.csgraph import dijkstra

import brow_labels
import head
import library
import people
import points

BROWS, LIDS = slice(37, 77), slice(77, 125)
LABELLED = slice(37, 125)
KINDS = MIXED, REPAINTED, DRAWN, HELD = range(4)
# Photos whose brows are covered by hair or glasses.
COVERED = {*(f"female/{k}" for k in (16, 17, 18, 20, 21, 22, 24, 26)), "male/14", "male/39"}
KEPT = sorted({*range(468)} - {i for rows in points.BROWS for row in rows for i in row})


def labels(rgb, mesh):
    p = points.from_mesh(mesh)
    p[BROWS] = brow_labels.both(rgb, mesh)
    return p[LABELLED]


def main_points(random, grey, eyes, mouth):
    """What the main network says, from a crop placed as well as the initial network places it."""
    way = mouth - eyes
    size, angle = 3.4 * np.linalg.norm(way) * np.exp(random.normal(0, 0.04)), np.arctan2(way[1], way[0]) - np.pi / 2
    corner = eyes + 0.4 * way + random.normal(0, 0.02, 2) * size - size / 2
    return library.regress(grey, int(corner[0]), int(corner[1]), int(size), angle + random.normal(0, 0.05), ())[0]


def hairs(random, rgb, outlines, skin, scale):
    """Paints brows with the given outlines, their inner ends fading now and then."""
    side, fine = rgb.shape[0], 4
    dark = np.asarray(skin, np.float32) * random.uniform(0.15, 0.8) * np.exp(random.normal(0, 0.05, 3))
    strength, fade = random.uniform(0.5, 1), random.uniform(0, 0.4) if random.random() < 0.5 else 0
    out = rgb.astype(np.float32)
    for outline, inner in zip(outlines, (10, 0)):
        mask = np.zeros((side * fine, side * fine), np.uint8)
        cv2.fillPoly(mask, [np.round((outline + 0.5) * fine - 0.5).astype(np.int32)], 255)
        mask = cv2.resize(mask, (side, side), interpolation=cv2.INTER_AREA).astype(np.float32) / 255
        mask = cv2.GaussianBlur(mask, (0, 0), random.uniform(0.3, 0.8) * scale)
        if fade:
            line = outline[10 - inner] - outline[inner]
            v, u = np.mgrid[0:side, 0:side]
            mask *= np.clip(((u - outline[inner, 0]) * line[0] + (v - outline[inner, 1]) * line[1]) / (line @ line) / fade, 0, 1)
        mask = np.clip(mask * strength * (1 + 0.2 * random.normal(0, 1, mask.shape)), 0, 1)[..., None]
        out = out * (1 - mask) + dark * mask
    return np.clip(out, 0, 255).astype(np.uint8)


def moved(random, outline, unit):
    """A brow of the same face that lies, leans and ends a little elsewhere, and is thicker or thinner."""
    middle, a = outline.mean(0), random.normal(0, 0.06)
    upper, lower = outline[:11], outline[[0, *range(19, 10, -1), 10]]
    centre, half = (upper + lower) / 2, (upper - lower) / 2 * np.exp(random.normal(-0.2, 0.45))
    centre = middle + (centre - middle) @ np.array([[np.cos(a), np.sin(a)], [-np.sin(a), np.cos(a)]]) * random.normal(1.03, 0.12)
    centre = centre + random.normal(0, [0.035, 0.045]) * unit
    return np.concatenate([centre + half, (centre - half)[9:0:-1]])


_known = []


def mixed(seed):
    """Between two people; every second one with brows painted anew, so that their place is known to the pixel."""
    random = np.random.default_rng(seed)
    a, b = (_known[i] for i in random.choice(len(_known), 2, replace=False))
    corners = [np.concatenate([p[1][KEPT], p[4]]) for p in (a, b)]
    s, t = random.beta(0.8, 0.8), random.beta(0.8, 0.8)
    goal = (1 - s) * corners[0] + s * corners[1]
    looks = [people.reshape(p[0], c, goal).astype(np.float32) for p, c in zip((a, b), corners)]
    rgb, label, kind = np.clip((1 - t) * looks[0] + t * looks[1], 0, 255).astype(np.uint8), goal[len(KEPT):], MIXED
    if seed % 2 == 0:
        old = [label[:20], label[20:40]]
        cover = np.zeros(rgb.shape[:2], np.uint8)
        for outline in old:
            cv2.fillPoly(cover, [np.round(outline).astype(np.int32)], 255)
        cover = cv2.dilate(cover, np.ones((5, 5), np.uint8))
        skin = np.median(rgb[cv2.dilate(cover, np.ones((9, 9), np.uint8)) > cover], 0)
        new = [moved(random, o, people.EYES) for o in old]
        rgb = hairs(random, cv2.inpaint(rgb, cover, 3, cv2.INPAINT_TELEA), new, skin, 1)
        label, kind = np.concatenate([*new, label[40:]]), REPAINTED
    mesh = np.zeros((468, 2))
    mesh[KEPT] = goal[:len(KEPT)]
    return finish(random, people.camera(random, rgb), label, mesh[[0, 17]].mean(0), kind)


def finish(random, rgb, label, mouth, kind):
    grey = library.to_grey(rgb)
    return grey, label, main_points(random, grey, label[40:].mean(0), mouth), kind


def edge_paths(model):
    """The lids' edges as rows of vertices: the shortest way along the mesh from one landmark to the next.

    An edge between two faces is summed up twice, one on the rim of an eye's hole once: the way keeps to the rim.
    """
    v, f = model.neutral, model.faces[(model.faces < 9409).all(1)]
    a, b = np.concatenate([f, np.roll(f, 1, 1)]).reshape(-1), np.concatenate([np.roll(f, 1, 1), f]).reshape(-1)
    graph = coo_matrix((np.linalg.norm(v[a] - v[b], axis=1) + 1e-6, (a, b)), (9409, 9409)).tocsr()
    ways = []
    for corners in ([36, 37, 38, 39], [39, 40, 41, 36], [42, 43, 44, 45], [45, 46, 47, 42]):
        way = []
        for k, l in zip(corners, corners[1:]):
            start, end = model.landmarks[k], model.landmarks[l]
            before, piece = dijkstra(graph, indices=start, return_predecessors=True)[1], [end]
            while piece[-1] != start:
                piece.append(before[piece[-1]])
            way += piece[:0:-1]
        ways.append(way + [model.landmarks[corners[-1]]])
    return ways


_head = []


def drawn(seed):
    if not _head:
        model = head.Head()
        model.brows[:] = False          # painted here, to the pixel
        _head.extend([model, edge_paths(model)])
    model, ways = _head
    random = np.random.default_rng(seed)
    v, scale = model.shape(random), random.uniform(6.5, 8.5)
    turned = head.turn(random.normal(0, 14), random.normal(0, 8), random.normal(0, 4))
    skin = np.array([215, 165, 135]) * random.uniform(0.35, 1.1)
    eyes = head.project(v[model.landmarks[36:48]], turned)[0].mean(0)
    corner = -eyes * scale + random.normal(0, 3, 2)
    rgb, shown = head.draw(model, v, model.colours(random, skin), turned, people.SIDE, scale, corner,
                           (random.uniform(-0.6, 0.6), 0.5, 1))
    rgb[shown < 0] = random.uniform(30, 220)
    flat = head.project(v, turned)[0] * scale + corner + people.SIDE / 2 - 0.5
    lids = np.concatenate([brow_labels.along(flat[w], np.linspace(0, 1, 13))[:12] for w in ways])
    unit, outlines = np.linalg.norm(lids[:24].mean(0) - lids[24:].mean(0)), []
    for row, on_left in ((range(17, 22), True), (range(22, 27), False)):
        line = flat[[model.landmarks[k] for k in row]]
        centre = brow_labels.along(line, brow_labels.SHARES if on_left else 1 - brow_labels.SHARES[::-1])
        half = np.linspace(0.018, 0.03, 11)[:: 1 if on_left else -1] * unit
        outlines.append(moved(random, brow_labels.outline(centre, half, -1 if on_left else 1), unit))
    rgb = hairs(random, rgb, outlines, skin, scale / 7)
    mouth = flat[[model.landmarks[k] for k in range(48, 60)]].mean(0)
    return finish(random, people.camera(random, rgb, 0.7), np.concatenate([*outlines, lids]), mouth, DRAWN)


def main(folder, out, count=5000, heads=150):
    teach = lambda found: [(*p, labels(p[0], p[1])) for p in found]
    _known.extend(p for p in teach(people.load(folder)) if "/".join(Path(p[3]).with_suffix("").parts[-2:]) not in COVERED)
    held = teach(people.load(folder, held_out=True))
    print(len(_known), "people,", len(held), "held out", flush=True)
    random = np.random.default_rng(5)
    rows = [finish(random, people.camera(random, p[0], 0.7) if k else p[0], p[4], p[1][[0, 17]].mean(0), HELD)
            for p in held for k in range(6)]
    with Pool(3) as pool:
        rows += pool.map(mixed, range(int(count)), 50)
        rows += pool.map(drawn, range(10_000, 10_000 + int(heads)), 4)
    grey, label, main_net, kind = zip(*rows)
    np.savez(out, grey=np.stack(grey), label=np.float32(label), main=np.float32(main_net), kind=np.array(kind))


if __name__ == "__main__":
    main(*sys.argv[1:])
