"""Draws 3D heads with exactly known points: an openly licensed model, painted by vertex groups.

Set HEAD_MODEL to the folder that holds face-model.npz and vertex_indices.json. Axes: x to the right
of the picture, y up, z to the viewer, in centimetres.
"""
import json
import os
from pathlib import Path

import cv2
import numpy as np

MODEL = Path(os.environ.get("HEAD_MODEL", "/tmp/head-model"))
SKIN, SOCKETS, GUMS, TEETH, EYES, HIDDEN = 0, 11248, 14062, 17039, 21451, 24591
IRISES, IRIS = [(22221, 23020), (23791, 24590)], 0.58      # the right of the picture first; radius


class Head:
    def __init__(self):
        z = np.load(MODEL / "face-model.npz")
        self.neutral = z["neutral"]
        self.identity = z["identity"].astype(np.float32) * z["identity_scale"][:, None, None]
        self.expression = z["expression"].astype(np.float32) * z["expression_scale"][:, None, None]
        self.names = list(z["expression_names"])
        faces = z["faces"]
        self.faces = np.where(faces < 0, faces[:, 2:3], faces)[(faces < HIDDEN).all(1)]
        self.landmarks = json.loads((MODEL / "vertex_indices.json").read_text())["idx_to_landmark_verts"]
        marks = self.neutral[self.landmarks]
        front = (np.arange(len(self.neutral)) < 9409) & (self.neutral[:, 2] > 4)

        def inside(ids):
            outline = marks[ids, :2].astype(np.float32)
            return front & [cv2.pointPolygonTest(outline, p, False) >= 0 for p in self.neutral[:, :2].tolist()]

        self.lips = inside(list(range(48, 60))) & ~inside(list(range(60, 68)))
        self.brows = np.zeros(len(self.neutral), bool)
        for row in (range(17, 22), range(22, 27)):
            line = marks[list(row)]
            curve = np.stack([np.interp(np.linspace(0, 4, 60), range(5), line[:, k]) for k in range(3)], 1)
            away = np.linalg.norm(self.neutral[:, None, :2] - curve[None, :, :2], axis=2).min(1)
            self.brows |= (away < 0.33) & front

    def shape(self, random, identity=1.0, expression=0.5):
        v = self.neutral + np.einsum("k,kvc->vc", random.normal(0, identity, 100).astype(np.float32), self.identity)
        weights = np.zeros(len(self.names), np.float32)
        for _ in range(random.integers(0, 4)):
            k = random.integers(len(self.names))
            w = random.uniform(0, expression)
            weights[k] = w
            twin = self.names[k][:-1] + {"L": "R", "R": "L"}.get(self.names[k][-1], "")
            if twin in self.names and random.random() < 0.9:
                weights[self.names.index(twin)] = w
        return v + np.einsum("k,kvc->vc", weights, self.expression)

    def colours(self, random=None, skin=(200, 150, 125)):
        """RGB for each vertex."""
        skin = np.asarray(skin, np.float32)
        c = np.tile(skin, (len(self.neutral), 1))
        c[self.lips] = skin * [0.95, 0.68, 0.7]
        c[self.brows] = skin * 0.4
        c[SOCKETS:GUMS], c[GUMS:TEETH] = skin * [0.6, 0.4, 0.4], (150, 70, 70)
        c[TEETH:EYES], c[EYES:HIDDEN] = (225, 220, 210), (230, 225, 222)
        iris = (90, 60, 40) if random is None else random.uniform(30, 130, 3)
        for a, b in IRISES:  # the clear front of the eyeball lies over the iris: paint it too
            middle = self.neutral[a:b + 1, :2].mean(0)
            away = np.linalg.norm(self.neutral[EYES:HIDDEN, :2] - middle, axis=1)
            c[EYES:HIDDEN][away < IRIS] = iris
            c[EYES:HIDDEN][away < 0.24] = 15
        return c


def turn(yaw, pitch, roll):
    """Degrees. Yaw: the nose moves to the right of the picture; pitch: the chin rises; roll: clockwise."""
    y, p, r = np.deg2rad([yaw, pitch, roll])
    ry = np.array([[np.cos(y), 0, np.sin(y)], [0, 1, 0], [-np.sin(y), 0, np.cos(y)]])
    rx = np.array([[1, 0, 0], [0, np.cos(p), np.sin(p)], [0, -np.sin(p), np.cos(p)]])
    rz = np.array([[np.cos(r), np.sin(r), 0], [-np.sin(r), np.cos(r), 0], [0, 0, 1]])
    return rz @ ry @ rx


def project(v, rotation, distance=60.0):
    """x to the right, y down, in head units as at the head's centre; and the depth."""
    w = v @ rotation.T
    k = distance / (distance - w[:, 2])
    return np.stack([w[:, 0] * k, -w[:, 1] * k], 1), w[:, 2]


def samples(steps):
    """Weights of a quad's corners for steps x steps points inside it."""
    u, v = (a.reshape(-1).astype(np.float32) for a in np.meshgrid(*[(np.arange(steps) + 0.5) / steps] * 2))
    return np.stack([(1 - u) * (1 - v), u * (1 - v), u * v, (1 - u) * v], 1)


def draw(head, v, colours, rotation, size=256, scale=8.0, centre=(0, 0), light=(0.3, 0.5, 1), ambient=0.45):
    """RGB, and which vertex group each pixel shows (-1: none). scale: pixels a centimetre."""
    at, depth = project(v, rotation)
    at = at * scale * 2 + (np.asarray(centre) + size / 2) * 2
    w = (v @ rotation.T).astype(np.float32)
    q = w[head.faces]
    normal = np.cross(q[:, 2] - q[:, 0], q[:, 3] - q[:, 1])
    normal /= np.linalg.norm(normal, axis=1, keepdims=True) + 1e-9
    light = np.asarray(light, np.float32) / np.linalg.norm(light)
    smooth = np.zeros_like(w)
    for k in range(4):
        np.add.at(smooth, head.faces[:, k], normal)
    smooth /= np.linalg.norm(smooth, axis=1, keepdims=True) + 1e-9
    shade = ambient + (1 - ambient) * np.clip(smooth @ light, 0, 1)
    lit = colours * shade[:, None]
    values = np.concatenate([at, depth[:, None], lit], 1).astype(np.float32)
    f = head.faces[normal[:, 2] > -0.05]
    extent = np.ptp(at[f], axis=1).max(1)
    points, owner, low = [], [], 0
    for steps in (2, 4, 8, 16, 32):     # so many that no pixel between them stays empty
        some = f[(extent >= low) & (extent < steps * 0.8)]
        low = steps * 0.8
        points.append(np.einsum("sk,fkc->fsc", samples(steps), values[some]).reshape(-1, 6))
        owner.append(np.repeat(some[:, 0], steps * steps))
    points, owner = np.concatenate(points), np.concatenate(owner)
    z, c = points[:, 2], points[:, 3:]
    x, y = np.floor(points[:, :2]).astype(int).T
    order = np.argsort(z, kind="stable")
    order = order[(x[order] >= 0) & (y[order] >= 0) & (x[order] < 2 * size) & (y[order] < 2 * size)]
    out, shown = np.zeros((2 * size, 2 * size, 3), np.float32), np.full((2 * size, 2 * size), -1, np.int32)
    out[y[order], x[order]], shown[y[order], x[order]] = c[order], owner[order]
    holes = ((shown < 0) & (cv2.blur((shown >= 0).astype(np.float32), (3, 3)) > 0.6)).astype(np.uint8)
    if holes.any():
        out = cv2.inpaint(np.clip(out, 0, 255).astype(np.uint8), holes, 2, cv2.INPAINT_TELEA).astype(np.float32)
        near = cv2.dilate(shown.astype(np.float32), np.ones((3, 3))).astype(np.int32)
        shown = np.where(holes > 0, near, shown)
    return np.clip(cv2.resize(out, (size, size), interpolation=cv2.INTER_AREA), 0, 255).astype(np.uint8), shown[::2, ::2]
