#!/usr/bin/env python3
"""Writes data/tables/face_model.bin: the 3D face that is fitted to faces in photos.

  HEAD_MODEL=FOLDER tools/face_model.py [--look SHEET.png]

HEAD_MODEL holds face-model.npz, see tools/networks/head.py. Here in millimetres: x to the right of the
picture, y up, z to the viewer. A point on the surface is (w1, w2, a, b, c): w1 V[a] + w2 V[b] + the rest V[c].
"""
import argparse
import collections
import heapq
import os
import struct
from pathlib import Path

import numpy as np
import scipy.sparse as sparse
from scipy.sparse import csgraph
from scipy.sparse.linalg import eigsh
from scipy.spatial import cKDTree

OUT = Path(__file__).parent.parent / "data/tables/face_model.bin"
SKIN, PADDING, IDENTITIES, CORRECTIONS = 9409, 16, 50, 100
UNUSED = ("PupilDilate_", "eyeLookIn_", "eyeLookOut_", "eyeLookUp_", "mouthClose")
INSIDE, OUTER, EYE, MOUTH, MIDDLE, CORNER = range(6)
KEPT = {OUTER: 44, EYE: 30, MOUTH: 21, MIDDLE: 50, INSIDE: 1182}   # vertices of one half, and four corners
FINE = [((32, 34, 72), 22), ((12, -40, 86), 20), ((10, -2, 95), 18)]   # eye, lips, nose: middle and radius

# Landmarks of one side and the middle, on the slightly opened mouth.
LANDMARKS = """37 -60 54 51; 38 -56 60 58; 39 -45 63 71; 40 -32 62 80; 41 -21 59 84; 42 -13 54 85; 43 -21 54 83;
44 -31 57 81; 45 -43 57 75; 46 -52 55 66; 57 -46 36 66; 58 -42 38 71; 59 -37 39 73; 60 -32 40 73; 61 -27 39 73;
62 -22 37 72; 63 -18 33 71; 64 -23 32 70; 65 -28 30 72; 66 -33 30 72; 67 -37 30 71; 68 -42 32 68; 81 -8 41 81;
82 -10 19 89; 83 -13 9 90; 84 -18 -4 82; 85 -15 -10 85; 86 -7 -11 91; 93 -25 -39 76; 94 -19 -32 86; 95 -7 -25 95;
96 0 -26 96; 102 0 -58 85; 103 -8 -57 84; 104 -19 -49 78; 105 -22 -39 76; 106 -11 -35 87; 107 0 -34 91;
111 0 -48 83; 112 -11 -46 79; 113 0 42 84; 114 0 26 93; 115 0 13 103; 116 0 0 109; 117 0 -12 94"""
# First and last landmark of a run whose counterparts run backwards, and where those begin.
MIRRORED = [(37, 42, 52), (43, 46, 56), (57, 63, 75), (64, 68, 80), (81, 86, 92), (93, 96, 99), (102, 104, 102),
            (105, 107, 109), (111, 112, 111)]
# Contour lines from the temple to the chin: height at the edge, where that is, height in the middle, candidates.
EDGE = [31, 22, 14, 5, -4, -12, -21, -29, -38, -45, -52, -58, -63, -67, -71, -73, -76, -77]
WIDTH = [72, 70, 67, 66, 65, 64, 64, 63, 60, 57, 52, 47, 42, 35, 29, 22, 15, 8]
MIDST = [31, 24, 18, 11, 5, -1, -8, -14, -21, -28, -36, -41, -46, -53, -58, -63, -68, -73]
CANDIDATES = [46, 56, 58, 47, 48, 46, 39, 37, 37, 22, 23, 31, 28, 21, 16, 14, 10, 8]
CHIN = (0, -78, 79)


def edges_of(triangles):
    return np.sort(np.concatenate([triangles[:, [0, 1]], triangles[:, [1, 2]], triangles[:, [2, 0]]]), axis=1)


def cut(skin, triangles, twin):
    """The face without the head. Each vertex is skin[v] (1 - share) + skin[other] share, so that the rim is smooth."""
    x, y, z = skin.T
    depth = np.min([74.4 - abs(x), 103 - y, y + 83.6, z + 2.8, y + 62 + 0.35 * np.maximum(z, 0)], axis=0)
    share, other = np.zeros(SKIN), np.arange(SKIN)
    for a, b in np.unique(edges_of(triangles), axis=0).tolist():
        if (depth[a] >= 0) == (depth[b] >= 0):
            continue
        t = depth[a] / (depth[a] - depth[b])
        v, to, s = (a, b, t) if t < 0.5 else (b, a, 1 - t)
        if other[v] == v or s < share[v] - 1e-9:
            share[v], other[v] = s, to
    for v in range(SKIN):
        if twin[v] > v:
            other[twin[v]], share[twin[v]] = twin[other[v]], share[v]
        elif twin[v] == v and twin[other[v]] != other[v]:
            other[v], share[v] = v, 0
    kept = triangles[((depth >= 0) | (other != np.arange(SKIN)))[triangles].all(1)]
    at = skin * (1 - share[:, None]) + skin[other] * share[:, None]
    a, b, c = at[kept].transpose(1, 0, 2)
    kept = kept[(np.linalg.norm(np.cross(b - a, c - a), axis=1) >= 0.2) | (share[kept] == 0).all(1)]
    e = edges_of(kept)
    part = csgraph.connected_components(sparse.coo_matrix((np.ones(len(e)), e.T), (SKIN, SKIN)), directed=False)[1]
    return at, other, share, kept[part[kept[:, 0]] == np.bincount(part[kept[:, 0]]).argmax()]


def kinds(at, triangles, twin):
    """What line of the half face each vertex lies on."""
    e, count = np.unique(edges_of(triangles), axis=0, return_counts=True)
    rim = e[count == 1]
    middle = twin[rim[:, 0]] == rim[:, 0]
    middle &= twin[rim[:, 1]] == rim[:, 1]
    kind = np.full(len(at), INSIDE)
    kind[rim[middle]] = MIDDLE
    rim = rim[~middle]
    part = csgraph.connected_components(sparse.coo_matrix((np.ones(len(rim)), rim.T), (len(at),) * 2), directed=False)[1]
    for p in np.unique(part[rim]):
        line = np.unique(rim[part[rim[:, 0]] == p])
        ends = line[twin[line] == line]
        kind[line] = EYE if not len(ends) else OUTER if at[line, 1].max() > 90 else MOUTH
        kind[ends] = CORNER
    return kind


class Thinning:
    """Takes vertices out of a half face, each into a neighbour."""

    def __init__(self, at, triangles, kind):
        self.at, self.kind = [tuple(p) for p in at.tolist()], kind.tolist()
        self.triangles = dict(enumerate(map(tuple, triangles.tolist())))
        self.around = collections.defaultdict(set)
        for t, corners in self.triangles.items():
            for v in corners:
                self.around[v].add(t)
        a, b, c = at[triangles].transpose(1, 0, 2)
        normal = np.cross(b - a, c - a)
        area = np.linalg.norm(normal, axis=1, keepdims=True)
        normal /= area + 1e-12
        plane = np.concatenate([normal, -(normal * a).sum(1, keepdims=True)], axis=1)
        self.error = np.zeros((len(at), 4, 4))
        for k in range(3):
            np.add.at(self.error, triangles[:, k], plane[:, :, None] * plane[:, None, :] * area[:, None] / 6)
        near = [np.exp(-((at - p) ** 2).sum(1) / r ** 2) for p, r in FINE]
        self.weight = 1 + 8 * np.max(near, axis=0)

    def neighbours(self, v):
        return {w for t in self.around[v] for w in self.triangles[t]} - {v}

    def cost(self, v, to):
        p = np.array([*self.at[to], 1])
        length = sum((a - b) ** 2 for a, b in zip(self.at[v], self.at[to]))
        return float((p @ (self.error[v] + self.error[to]) @ p + 0.004 * length ** 2) * self.weight[v])

    def shape(self, corners):
        """Normal with the triangle's double area as length, and how near the triangle is to an even one (1)."""
        (ax, ay, az), (bx, by, bz), (cx, cy, cz) = (self.at[v] for v in corners)
        ux, uy, uz, vx, vy, vz = bx - ax, by - ay, bz - az, cx - ax, cy - ay, cz - az
        n = uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx
        size = (n[0] ** 2 + n[1] ** 2 + n[2] ** 2) ** 0.5
        sides = ux * ux + uy * uy + uz * uz + vx * vx + vy * vy + vz * vz
        sides += (ux - vx) ** 2 + (uy - vy) ** 2 + (uz - vz) ** 2
        return n, size, 3.46 * size / (sides + 1e-12)

    def allowed(self, v, to):
        shared = self.around[v] & self.around[to]
        if self.kind[v] != INSIDE and (len(shared) != 1 or self.kind[to] not in (self.kind[v], CORNER)):
            return False
        if len(self.neighbours(v) & self.neighbours(to)) != len(shared):
            return False
        for t in self.around[v] - shared:
            old, size, even = self.shape(self.triangles[t])
            new, new_size, new_even = self.shape([to if w == v else w for w in self.triangles[t]])
            if sum(a * b for a, b in zip(old, new)) <= 0.3 * size * new_size or new_even < min(0.25, even):
                return False
        return True

    def collapse(self, v, to):
        for t in list(self.around.pop(v)):
            corners = self.triangles[t]
            if to in corners:
                del self.triangles[t]
                for w in set(corners) - {v}:
                    self.around[w].discard(t)
            else:
                self.triangles[t] = tuple(to if w == v else w for w in corners)
                self.around[to].add(t)
        self.error[to] += self.error[v]

    def thin(self, kind, keep):
        count = sum(self.kind[v] == kind for v in self.around)
        heap = [(self.cost(v, to), v, to) for v in self.around if self.kind[v] == kind for to in self.neighbours(v)]
        heapq.heapify(heap)
        while count > keep:
            cost, v, to = heapq.heappop(heap)
            if v not in self.around or to not in self.around or not self.around[v] & self.around[to]:
                continue
            if cost != self.cost(v, to) or not self.allowed(v, to):
                continue
            self.collapse(v, to)
            count -= 1
            for a in self.neighbours(to) | {to}:
                if self.kind[a] == kind:
                    for b in self.neighbours(a):
                        heapq.heappush(heap, (self.cost(a, b), a, b))


def nearest(at, triangles, p):
    """The surface point nearest to p."""
    a, b, c = at[triangles].transpose(1, 0, 2)
    dot = lambda u, v: (u * v).sum(1)
    along = lambda u, v: np.clip(dot(p - u, v - u) / (dot(v - u, v - u) + 1e-20), 0, 1)
    ab, bc, ca, none = along(a, b), along(b, c), along(c, a), np.zeros(len(a))
    normal = np.cross(b - a, c - a)
    size = dot(normal, normal) + 1e-20
    inner = np.stack([dot(np.cross(c - b, p - b), normal), dot(np.cross(a - c, p - c), normal)], 1) / size[:, None]
    inner = np.concatenate([inner, 1 - inner.sum(1, keepdims=True)], axis=1)
    weights = np.stack([inner, np.stack([1 - ab, ab, none], 1), np.stack([none, 1 - bc, bc], 1),
                        np.stack([ca, none, 1 - ca], 1)])
    away = np.linalg.norm(np.einsum("ktw,twx->ktx", weights, at[triangles]) - p, axis=2)
    away[0][(inner < 0).any(1)] = np.inf
    k, t = np.unravel_index(away.argmin(), away.shape)
    return (*weights[k, t, :2].tolist(), *triangles[t].tolist())


def contour_line(at, triangles, k):
    """Candidates from the outer rim to the middle, where a plane cuts the side x < 0. Holes are bridged."""
    side = at[:, 1] - MIDST[k] - (EDGE[k] - MIDST[k]) / WIDTH[k] * abs(at[:, 0])
    links, where = collections.defaultdict(list), {}
    for t in triangles[at[triangles, 0].mean(1) < 0].tolist():
        ends = []
        for a, b in ((t[0], t[1]), (t[1], t[2]), (t[2], t[0])):
            if (side[a] > 0) != (side[b] > 0):
                a, b = sorted((a, b))
                where[a, b] = at[a] + (at[b] - at[a]) * side[a] / (side[a] - side[b])
                ends.append((a, b))
        if ends:
            links[ends[0]].append(ends[1])
            links[ends[1]].append(ends[0])
    chains, seen = [], set()
    for end in [e for e in links if len(links[e]) == 1]:
        if end in seen:
            continue
        chain = [end]
        while following := [e for e in links[chain[-1]] if e not in chain[-2:]]:
            chain.append(following[0])
        seen.update(chain)
        points = np.array([where[e] for e in chain])
        if np.linalg.norm(np.diff(points, axis=0), axis=1).sum() < 12:
            continue
        first, last = points[0], points[-1]
        outward = first[0] < last[0] - 3 or (abs(first[0] - last[0]) <= 3 and first[2] < last[2])
        chains.append(points if outward else points[::-1])
    points = np.concatenate(sorted(chains, key=lambda c: c[0, 0]))
    length = np.r_[0, np.cumsum(np.linalg.norm(np.diff(points, axis=0), axis=1))]
    steps = np.linspace(0, 0.985 * length[-1], CANDIDATES[k])
    return [nearest(at, triangles, p) for p in np.stack([np.interp(steps, length, x) for x in points.T], axis=1)]


def corrections(count, triangles):
    """The smoothest ways in which the surface can differ."""
    e = np.unique(edges_of(triangles), axis=0)
    near = sparse.coo_matrix((np.ones(len(e)), e.T), (count, count))
    near = near + near.T
    laplacian = sparse.diags(np.asarray(near.sum(1)).ravel()) - near
    values, modes = eigsh(laplacian.tocsc(), CORRECTIONS, sigma=-1e-3, v0=np.ones(count))
    modes = modes[:, np.argsort(values)] * np.sqrt(count)
    return modes * np.sign(modes[abs(modes).argmax(0), np.arange(CORRECTIONS)])


def build():
    head = np.load(Path(os.environ["HEAD_MODEL"]) / "face-model.npz")
    skin = head["neutral"][:SKIN].astype(float) * 10 - [0, 0, 22]
    quads = head["faces"][(head["faces"] < SKIN).all(1)]
    triangles = np.concatenate([quads[:, :3], quads[quads[:, 3] >= 0][:, [0, 2, 3]]])
    twin = cKDTree(skin).query(skin * [-1, 1, 1])[1]
    at, other, share, triangles = cut(skin, triangles, twin)

    half = triangles[at[triangles, 0].mean(1) > 0]
    thinning = Thinning(at, half, kinds(at, half, twin))
    for kind, keep in KEPT.items():
        thinning.thin(kind, keep)
    half = np.array(list(thinning.triangles.values()))
    triangles = np.concatenate([half, twin[half][:, ::-1]])
    ids = np.unique(triangles)
    number = np.full(SKIN, -1)
    number[ids] = np.arange(len(ids))
    triangles, twin = number[triangles], number[twin[ids]]
    assert (len(ids), len(triangles)) == (2608, 5026), (len(ids), len(triangles))

    def kept(values):
        s = share[ids, None]
        return values[..., ids, :] * (1 - s) + values[..., other[ids], :] * s

    mean = kept(skin)
    identity = kept(head["identity"][:IDENTITIES] * (head["identity_scale"][:IDENTITIES, None, None] * 10.0))
    expression = kept(head["expression"] * (head["expression_scale"][:, None, None] * 10.0))
    names = [str(n) for n in head["expression_names"]]
    opened = mean + 0.4 * expression[names.index("jawOpen")]
    expression = expression[[not n.startswith(UNUSED) for n in names]]
    texture = np.zeros((SKIN, 2))
    corners = head["faces"] < SKIN
    corners &= head["faces"] >= 0
    texture[head["faces"][corners]] = head["uv"][head["face_uv"][corners]]
    texture = texture[ids] - texture[ids].min(0)

    mirror = lambda p: (*p[:2], *(int(twin[v]) for v in p[2:]))
    fixed = {}
    for row in LANDMARKS.split(";"):
        n, *p = map(int, row.split())
        fixed[n] = nearest(opened, triangles, np.array(p))
    for first, last, start in MIRRORED:
        for n in range(first, last + 1):
            fixed.setdefault(start - (n - first), mirror(fixed[n]))
    lines = [contour_line(mean, triangles, k) for k in range(18)]
    lines += [[nearest(mean, triangles, np.array(CHIN))]] + [[mirror(p) for p in line] for line in lines[::-1]]
    return dict(mean=mean, identity=identity, expression=expression, correction=corrections(len(ids), triangles),
                triangles=triangles, texture=texture / texture.max() * 0.8 + 0.1,
                fixed=[fixed[n] for n in range(37, 118)], lines=lines)


def record(m):
    floats = lambda a: np.ascontiguousarray(a, "<f4").tobytes()
    padded = lambda a: np.concatenate([a, np.repeat(a[..., -1:, :], PADDING, axis=-2)], axis=-2)
    points = lambda line: b"".join(struct.pack("<2f3i", *p) for p in line)
    counts = (1, len(m["mean"]) + PADDING, len(m["triangles"]), len(m["identity"]), len(m["expression"]), CORRECTIONS,
              0, len(m["fixed"]), len(m["lines"]))
    out = b"OrbFaceModel" + struct.pack("<9i", *counts)
    out += b"".join(floats(padded(m[n])) for n in ("mean", "identity", "expression"))
    out += floats(padded(m["correction"]).T) + np.ascontiguousarray(m["triangles"], "<i4").tobytes()
    out += floats(padded(m["texture"])) + points(m["fixed"])
    return out + b"".join(struct.pack("<i", len(line)) + points(line) for line in m["lines"])


def look(m, path):
    """The mean face from three sides with its points; below, identity shapes both ways and all expressions."""
    import cv2

    def face(at, yaw=0, size=240, points=()):
        s, c = np.sin(np.deg2rad(yaw)), np.cos(np.deg2rad(yaw))
        turned = at @ np.array([[c, 0, s], [0, 1, 0], [-s, 0, c]]).T
        place = lambda p: (p[..., :2] * [1, -1] * size / 210 + [size / 2, size * 0.55])
        picture = np.full((size, size, 3), 255, np.uint8)
        corners = turned[m["triangles"]]
        normal = np.cross(corners[:, 1] - corners[:, 0], corners[:, 2] - corners[:, 0])
        light = normal @ [0.3, 0.4, 0.87] / (np.linalg.norm(normal, axis=1) + 1e-9)
        for t in np.argsort(corners[:, :, 2].mean(1)):
            if normal[t, 2] > 0:
                shade = 60 + 180 * max(light[t], 0)
                cv2.fillConvexPoly(picture, np.int32(place(corners[t]) * 16), (shade * 0.85, shade * 0.9, shade), shift=4)
        for colour, group in points:
            for w1, w2, a, b, c in group:
                p = place(w1 * turned[a] + w2 * turned[b] + (1 - w1 - w2) * turned[c])
                cv2.circle(picture, tuple(int(v) for v in p), 2, colour, -1)
        return picture

    marks = [((200, 120, 0), sum(m["lines"], [])), ((0, 0, 220), m["fixed"])]
    top = np.hstack([face(m["mean"], yaw, 800, marks) for yaw in (-50, 0, 50)])
    small = [face(m["mean"] + s * 2.5 * i) for i in m["identity"][:5] for s in (-1, 1)]
    small += [face(m["mean"] + e) for e in m["expression"]]
    small += [np.full_like(small[0], 255)] * (-len(small) % 10)
    cv2.imwrite(path, np.vstack([top] + [np.hstack(small[k:k + 10]) for k in range(0, len(small), 10)]))


if __name__ == "__main__":
    arguments = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    arguments.add_argument("--look", metavar="SHEET.png")
    arguments = arguments.parse_args()
    model = build()
    OUT.write_bytes(record(model))
    print(OUT, OUT.stat().st_size, "bytes")
    if arguments.look:
        look(model, arguments.look)
