"""Faces whose 226 points are known: photographed people mixed pairwise, drawn heads, and people held out.

usage: parts_data.py FACES OUT.npz [SIDE [MIXED [DRAWN]]]     FACES comes from gather.py
Ten minutes on three cores. Give it OMP_NUM_THREADS=1: it works with three processes. HEAD_MODEL as in head.py.

OUT holds grey (N x SIDE x SIDE, the eyes SIDE / 5 apart), points (N x 226 x 2), kind (see KINDS) and brows:
whether the brows' points are to be trusted.
"""
import sys
from multiprocessing import Pool
from pathlib import Path

import cv2
import numpy as np
from scipy.sparse import coo_matrix
from scipy.sparse.csgraph import dijkstra
from scipy.spatial import Delaunay, cKDTree

import brow_labels
import covers
import faces
import head
import library
import people
import points
import truth

SIDE = 320
EYES = SIDE / 5
BROWS, LIDS, IRISES = slice(37, 77), slice(77, 125), [188, 189, *range(194, 226)]
UPPER = [246, 161, 160, 159, 158, 157, 173, 466, 388, 387, 386, 385, 384, 398]      # mesh points on the lids' edges
LOWER = [7, 163, 144, 145, 153, 154, 155, 249, 390, 373, 374, 380, 381, 382]
BENT = -45, 35      # degrees that a head bends: down, up
KINDS = MIXED, REPAINTED, DRAWN, HELD = range(4)
# Photos whose eyes are covered by hair or glasses, and such where only the brows are.
NO_EYES = {"female/18", "female/21", "female/24", "female/26", "male/39"}
NO_BROWS = {*(f"female/{k}" for k in ("007f", "041f", "042f", "065f", 8, 16, 17, 20, 22)),
            *(f"male/{k}" for k in ("015m", "016m", "044m", "046m", "050m", 14, 17))}
KEPT = sorted({*range(468)} - {i for rows in points.BROWS for row in rows for i in row})


def name(person):
    return "/".join(Path(person[3]).with_suffix("").parts[-2:])


def hairs(random, rgb, outlines, skin):
    """Paints brows with the given outlines, their inner ends fading now and then."""
    side, fine = rgb.shape[0], 4
    dark = np.asarray(skin, np.float32) * random.uniform(0.15, 0.8) * np.exp(random.normal(0, 0.05, 3))
    strength, fade = random.uniform(0.5, 1), random.uniform(0, 0.4) if random.random() < 0.5 else 0
    out = rgb.astype(np.float32)
    for outline, inner in zip(outlines, (10, 0)):
        mask = cv2.GaussianBlur(filled(outline, side, fine), (0, 0), random.uniform(0.5, 1.3))
        if fade:
            line = outline[10 - inner] - outline[inner]
            v, u = np.mgrid[0:side, 0:side]
            mask *= np.clip(((u - outline[inner, 0]) * line[0] + (v - outline[inner, 1]) * line[1]) / (line @ line) / fade, 0, 1)
        mask = np.clip(mask * strength * (1 + 0.3 * random.normal(0, 1, mask.shape)), 0, 1)[..., None]
        out = out * (1 - mask) + dark * mask
    return np.clip(out, 0, 255).astype(np.uint8)


def filled(outline, side, fine=4):
    """How much of each pixel lies inside."""
    mask = np.zeros((side * fine, side * fine), np.uint8)
    cv2.fillPoly(mask, [np.round((outline + 0.5) * fine - 0.5).astype(np.int32)], 255)
    return cv2.resize(mask, (side, side), interpolation=cv2.INTER_AREA).astype(np.float32) / 255


def moved(random, outline):
    """A brow of the same face that lies, leans and ends a little elsewhere, and is thicker or thinner."""
    middle, a = outline.mean(0), random.normal(0, 0.06)
    upper, lower = outline[:11], outline[[0, *range(19, 10, -1), 10]]
    centre, half = (upper + lower) / 2, (upper - lower) / 2 * np.exp(random.normal(-0.2, 0.45))
    centre = middle + (centre - middle) @ np.array([[np.cos(a), np.sin(a)], [-np.sin(a), np.cos(a)]]) * random.normal(1.03, 0.12)
    centre = centre + random.normal(0, [0.035, 0.045]) * EYES
    return np.concatenate([centre + half, (centre - half)[9:0:-1]])


def corners(mesh, brows, irises):
    """What a mixed face is warped by."""
    sides = [(x + k * radius, y) for x, y, radius in irises for k in (-1, 0, 1)]
    return np.concatenate([mesh[KEPT], brows, sides])


_known, _depth = [], np.zeros(468)


def bearing(person):
    """Where the nose points, and how open the eyes are: what two faces must have in common to be mixed."""
    mesh = person[4][0]
    open_eye = lambda up, down, a, b: np.linalg.norm(mesh[up] - mesh[down]) / np.linalg.norm(mesh[a] - mesh[b])
    return np.array([(mesh[1, 0] - SIDE / 2) / EYES, open_eye(159, 145, 33, 133), open_eye(386, 374, 263, 362)])


def learn_depth(known):
    _depth[:] = np.mean([faces.depth(p[0], p[1]) for p in known], 0) / EYES


def bent(rgb, mesh, p, yaw, pitch, shut=0.0):
    """A photographed head turned in space, its eyes closed by a share, and its points. Near triangles hide far ones; what
    surrounds the head gives way."""
    h, edge = (SIDE - 1) / 2, people.grid(SIDE, 4)[1]
    space = np.column_stack([(mesh - h) / EYES, _depth])
    turned = (space * [1, -1, -1]) @ head.turn(yaw, pitch, 0).T * [1, -1, 1]
    corners = np.concatenate([mesh, edge])
    goal = np.concatenate([turned[:, :2] * EYES + h, edge])
    near = np.concatenate([turned[:, 2], np.full(len(edge), -9)])
    net = Delaunay(corners)
    at = net.find_simplex(p)
    two = np.einsum("nij,nj->ni", net.transform[at, :2], p - net.transform[at, 2])
    shares = np.column_stack([two, 1 - two.sum(1)])
    place = lambda: np.einsum("nk,nkd->nd", shares, goal[net.simplices[at]])
    irises = place()[IRISES]            # they stay round behind the lids
    goal[UPPER] += shut * (goal[LOWER] - goal[UPPER])
    p = place()
    p[IRISES] = irises

    owner, outlines = np.zeros((SIDE, SIDE), np.int32), np.round(goal * 16).astype(np.int32)[net.simplices]
    for k in np.argsort(near[net.simplices].mean(1)):
        cv2.fillConvexPoly(owner, outlines[k], int(k), shift=4)
    flat = np.concatenate([goal[net.simplices], np.ones((len(outlines), 3, 1))], 2)
    thin = np.abs(np.linalg.det(flat)) < 0.5
    flat[thin] = np.eye(3)
    back = np.linalg.inv(flat) @ corners[net.simplices]
    back[thin] = 0
    back[thin, 2] = corners[net.simplices[thin]].mean(1)
    v, u = np.mgrid[0:SIDE, 0:SIDE].astype(np.float32)
    x, y = np.einsum("kvu,vukc->cvu", np.stack([u, v, np.ones_like(u)]), back.astype(np.float32)[owner])
    return cv2.remap(rgb, x, y, cv2.INTER_LINEAR, borderMode=cv2.BORDER_REPLICATE), p


def mixed(seed):
    """Between two people; every third one with brows painted anew, so that their place is known to the pixel, and every
    fourth one bent down or up, often with the lowered lids of people who read."""
    random = np.random.default_rng(seed)
    a = _known[random.integers(len(_known))]
    alike = [p for p in _known if np.abs(bearing(p) - bearing(a)).max() < 0.12]
    b = alike[random.integers(len(alike))]
    s, t = random.uniform(-0.1, 1.1), random.beta(0.5, 0.5)
    stretch = np.eye(2) + random.normal(0, 0.04, (2, 2)) * [[1, 1], [0, 1]]
    goal = lambda u, v: ((1 - s) * u + s * v - SIDE / 2) @ stretch + SIDE / 2
    mesh, brows = goal(a[4][0], b[4][0]), goal(a[4][1], b[4][1])
    irises = np.column_stack([goal(a[4][2][:, :2], b[4][2][:, :2]), ((1 - s) * a[4][2] + s * b[4][2])[:, 2] * stretch[0, 0]])
    looks = [people.reshape(p[0], corners(*p[4]), corners(mesh, brows, irises), 2).astype(np.float32) for p in (a, b)]
    rgb = np.clip((1 - t) * looks[0] + t * looks[1], 0, 255).astype(np.uint8)
    kind, sure = MIXED, not {name(a), name(b)} & NO_BROWS
    if sure and seed % 3 == 0:
        cover = np.maximum(filled(brows[:20], SIDE), filled(brows[20:], SIDE)) > 0
        cover = cv2.dilate(cover.astype(np.uint8), np.ones((7, 7), np.uint8))
        skin = np.median(rgb[cv2.dilate(cover, np.ones((13, 13), np.uint8)) > cover], 0)
        brows = np.concatenate([moved(random, brows[:20]), moved(random, brows[20:])])
        rgb, kind = hairs(random, cv2.inpaint(rgb, cover, 4, cv2.INPAINT_TELEA), [brows[:20], brows[20:]], skin), REPAINTED
    p = truth.lay(mesh, brows, irises)
    if seed % 4 == 0:
        pitch = random.uniform(-42, 25)
        shut = random.uniform(0.5, 1) if pitch < 0 and random.random() < 0.6 else 0
        rgb, p = bent(rgb, mesh, p, random.normal(0, 8), pitch, shut)
    return library.to_grey(people.camera(random, rgb)), p, kind, sure


def lip(model, corners):
    """A lip's edge as a row of vertices: the shortest way along the mesh from one landmark to the next."""
    v, f = model.neutral, model.faces[(model.faces < 9409).all(1)]
    a, b = np.concatenate([f, np.roll(f, 1, 1)]).reshape(-1), np.concatenate([np.roll(f, 1, 1), f]).reshape(-1)
    graph = coo_matrix((np.linalg.norm(v[a] - v[b], axis=1) + 1e-6, (a, b)), (9409, 9409)).tocsr()
    found = []
    for start, end in zip(model.landmarks[corners], model.landmarks[corners[1:]]):
        before, piece = dijkstra(graph, indices=start, return_predecessors=True)[1], [end]
        while piece[-1] != start:
            piece.append(before[piece[-1]])
        found += piece[:0:-1]
    return found + [model.landmarks[corners[-1]]]


def lid(model, corners):
    """A lid's edge, from corner to corner: the skin that reaches farthest over the eyeball, in twelve directions."""
    marks, skin = model.neutral[model.landmarks[corners]] @ [[1], [1j], [0]], model.neutral[:9409]
    middle = model.neutral[model.landmarks[min(corners) // 6 * 6:][:6]].mean(0) @ [1, 1j, 0]
    start, via, end = (m - middle for m in marks[[0, 1, -1], 0])
    onwards = np.sign(np.angle(via / start))
    span = onwards * (onwards * np.angle(end / start) % (2 * np.pi))
    z = skin[:, 0] + 1j * skin[:, 1] - middle
    near, found = np.flatnonzero((np.abs(z) < 1.9) & (skin[:, 2] > 6)), []
    for way in start * np.exp(1j * span * np.linspace(0.08, 0.92, 12)):
        beside = near[np.abs(np.angle(z[near] / way)) < 0.15]
        found.append(beside[np.abs(z[beside]).argmin()])
    return [model.landmarks[corners[0]], *dict.fromkeys(found), model.landmarks[corners[-1]]]


# Edges of the drawn head: our points along them, and the head's landmarks on the way. Lids first, upper and lower ones.
EDGES = [([*range(77, 90)], [36, 37, 38, 39]), ([*range(89, 101), 77], [39, 40, 41, 36]),
         ([*range(101, 114)], [42, 43, 44, 45]), ([*range(113, 125), 101], [45, 46, 47, 42]),
         ([*range(148, 153)], [48, 49, 50]), ([152, 153, 154], [50, 51]), ([154, 155, 156], [51, 52]),
         ([*range(156, 161)], [52, 53, 54]), ([*range(160, 167)], [54, 55, 56, 57]), ([*range(166, 172), 148], [57, 58, 59, 48]),
         ([*range(172, 177)], [60, 61, 62]), ([*range(176, 181)], [62, 63, 64]),
         ([*range(180, 185)], [64, 65, 66]), ([*range(184, 188), 172], [66, 67, 60])]


class Drawn:
    """Draws heads. Edges are known from the model; contour and nose are where the teacher sees them on plain heads."""

    def __init__(self, looks=12):
        self.model = head.Head()
        self.model.brows[:] = self.model.lips[:] = False          # painted here, to the pixel
        self.model.landmarks = np.array(self.model.landmarks)
        usual = points.from_mesh(points.mean_mesh(), truth.MATRIX)
        self.edges, self.places = [], None
        for ours, marks in EDGES:
            steps = np.linalg.norm(np.diff(usual[ours], axis=0), axis=1)
            line = (lid if marks[0] < 48 else lip)(self.model, marks)
            self.edges.append((ours, line, np.concatenate([[0], np.cumsum(steps)]) / steps.sum()))
        v, self.rings = self.model.neutral, []
        for a, b in head.IRISES[::-1]:      # the image's left one first
            away = np.linalg.norm(v[a:b + 1, :2] - v[a:b + 1, :2].mean(0), axis=1)
            self.rings.append(a + np.flatnonzero((np.abs(away - head.IRIS) < 0.05) & (v[a:b + 1, 2] > 8.5)))
        random = np.random.default_rng(4)
        front = np.flatnonzero((np.arange(len(self.model.neutral)) < 9409) & (self.model.neutral[:, 2] > -2))
        seen = []
        for _ in range(looks):
            v = self.model.shape(random, 0.5, 0)
            rgb, _, at = self.picture(random, v, head.turn(0, random.normal(0, 3), 0))
            mesh, _ = faces.mesh(rgb)
            weights, ids = self.near(at[front], points.from_mesh(truth.finer(rgb, mesh, 4)[0], truth.MATRIX))
            seen.append((weights[..., None] * self.model.neutral[front[ids]]).sum(1))
        weights, ids = self.near(self.model.neutral[front], np.mean(seen, 0))
        self.places = weights, front[ids]

    def blink(self, v, share):
        return v + share * sum(self.model.expression[self.model.names.index("eyeBlink_" + side)] for side in "LR")

    @staticmethod
    def near(vertices, wanted, count=4):
        away, ids = cKDTree(vertices).query(wanted, count)
        weights = 1 / (away + 1e-3) ** 2
        return weights / weights.sum(1, keepdims=True), ids

    def picture(self, random, v, turned):
        eyes = v[self.model.landmarks[36:48]].reshape(2, 6, 3).mean(1)
        apart = np.linalg.norm(np.diff(head.project(eyes, np.eye(3))[0], axis=0))
        scale, skin = EYES / apart * np.exp(random.normal(0, 0.06)), np.array([215, 165, 135]) * random.uniform(0.3, 1.1)
        middle = head.project(eyes, turned)[0].mean(0)
        corner = random.normal(0, 4, 2) - middle * scale
        rgb, shown = head.draw(self.model, v, self.model.colours(random, skin), turned, SIDE, scale, corner,
                               (random.uniform(-0.6, 0.6), 0.5, 1))
        rgb[shown < 0] = random.uniform(30, 220, 3)
        at = head.project(v, turned)[0] * scale + corner + SIDE / 2 - 0.5
        p = np.zeros((226, 2)) if self.places is None else (self.places[0][..., None] * at[self.places[1]]).sum(1)
        for ours, line, shares in self.edges:
            p[ours] = brow_labels.along(at[line], shares)
        for side, ring in enumerate(self.rings):
            low, high = at[ring].min(0), at[ring].max(0)
            p[188 + side] = (low + high) / 2
            p[194 + 16 * side:210 + 16 * side] = p[188 + side] + (high - low).max() / 2 * truth.RING
        outlines = []
        for row, on_left in ((range(17, 22), True), (range(22, 27), False)):
            line = at[self.model.landmarks[row]]
            middle = brow_labels.along(line, brow_labels.SHARES if on_left else 1 - brow_labels.SHARES[::-1])
            half = np.linspace(0.018, 0.03, 11)[:: 1 if on_left else -1] * EYES
            outlines.append(moved(random, brow_labels.outline(middle, half, -1 if on_left else 1)))
        p[BROWS] = np.concatenate(outlines)
        rgb = hairs(random, self.lips(random, rgb, p), outlines, skin)
        return self.lashes(random, rgb, p), p, at

    @staticmethod
    def lips(random, rgb, p):
        mask = np.clip(filled(p[148:172], SIDE) - filled(p[172:188], SIDE), 0, 1)
        mask = cv2.GaussianBlur(mask, (0, 0), random.uniform(0.5, 1.5))[..., None]
        tint = np.array([0.95, 0.68, 0.7]) ** random.uniform(0.3, 1.6) * np.exp(random.normal(0, 0.08))
        return np.clip(rgb * (1 - mask + mask * tint), 0, 255).astype(np.uint8)

    @staticmethod
    def lashes(random, rgb, p):
        """A dark line on the upper lids' edges, and a fainter one on the lower ones."""
        out, strengths = rgb.astype(np.float32), [random.uniform(0, 0.8), random.uniform(0, 0.4)] * 2
        for (ours, _), strength in zip(EDGES, strengths):
            line = np.zeros((SIDE * 4, SIDE * 4), np.uint8)
            cv2.polylines(line, [np.round((p[ours] + 0.5) * 4 - 0.5).astype(np.int32)], False, 255, 5)
            out *= 1 - cv2.resize(line, (SIDE, SIDE), interpolation=cv2.INTER_AREA)[..., None] * (strength / 255)
        return out.astype(np.uint8)


_drawn = []


def drawn(seed):
    """Half the heads look about as people do before a camera; the others bend down or up and turn away, half of these with
    a strand over one eye, since hair falls there. It hides points and moves none. Many that look down lower their lids."""
    if not _drawn:
        _drawn.append(Drawn())
    random, bent = np.random.default_rng(seed), seed % 2
    yaw, pitch = (random.uniform(-45, 45), random.uniform(*BENT)) if bent else random.normal(0, (14, 8))
    v = _drawn[0].model.shape(random)
    if bent and pitch < 0 and random.random() < 0.5:
        v = _drawn[0].blink(v, random.uniform(0.4, 1))
    rgb, p, _ = _drawn[0].picture(random, v, head.turn(yaw, pitch, random.normal(0, 4)))
    grey = library.to_grey(people.camera(random, rgb, 0.7))
    if bent and random.random() < 0.5:
        covers.hair(random, grey, covers.Frame(p))
    return grey, p, DRAWN, True


def mirrored(person):
    rgb = np.ascontiguousarray(person[0][:, ::-1])
    return rgb, faces.mesh(rgb, average=4)[0], *person[2:]


def taught(person):
    return (*person, truth.find(person[0], person[1]))


def main(folder, out, side=SIDE, count=5000, heads=500):
    global SIDE, EYES
    SIDE, EYES = int(side), int(side) / 5
    seen = [[p for p in people.load(folder, held_out, SIDE) if name(p) not in NO_EYES] for held_out in (False, True)]
    seen[0] += [mirrored(p) for p in seen[0]]
    with Pool(3) as pool:
        known, held = (pool.map(taught, found, 4) for found in seen)
    _known.extend(known)
    learn_depth(known[::8])
    print(len(known) // 2, "people,", len(held), "held out", flush=True)
    random = np.random.default_rng(5)
    rows = [(library.to_grey(people.camera(random, p[0], 0.7) if k else p[0]), truth.lay(*p[4]), HELD, name(p) not in NO_BROWS)
            for p in held for k in range(4)]
    with Pool(3) as pool:
        rows += pool.map(mixed, range(int(count)), 50)
        rows += pool.map(drawn, range(10_000, 10_000 + int(heads)), 4)
    grey, p, kind, brows = zip(*rows)
    np.savez(out, grey=np.stack(grey), points=np.float32(p), kind=np.array(kind), brows=np.array(brows))


if __name__ == "__main__":
    main(*sys.argv[1:])
