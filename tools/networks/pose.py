"""Writes pose.bin: yaw and pitch as weighted sums of 95 normalised landmarks. Five minutes.

usage: pose.py TOOL PHOTO...     TOOL is the built program tools/faces; the photos are portraits that look
                                 ahead: their median pitch is shifted to PLAIN

Heads are drawn by chance with known angles. Most are only points: the vertices on which the main
network puts its landmarks when it sees the head from the front. The others are pictures, and the
points what the library finds in them: a turned head's contour is not where its vertices went.
"""
import sys

import cv2
import numpy as np

import head
import library
import measure
import points

PLAIN = -8.0     # what reshaping expects of a face that looks straight ahead
RIDGE = 0.1
FAITH_IN_VERTICES = 0.02     # a head of points against one seen in a picture
PAIRS = """0-18 1-17 2-16 3-15 4-14 5-13 6-12 7-11 8-10 19-34 20-33 21-32 22-31 23-30 24-29 25-38 26-37 27-36 28-35
39-57 40-56 41-55 42-54 43-53 44-52 45-51 46-62 47-61 48-60 49-59 50-58 63-74 64-73 65-72 66-71 67-70 68-69 75-81
76-80 77-79 82-86 83-85 87-91 88-90 92-94"""
SWAP = np.arange(95)
for pair in PAIRS.split():
    a, b = map(int, pair.split("-"))
    SWAP[[a, b]] = b, a


def mirror(p):
    return p[..., SWAP, :] * [-1, 1]


def normal(p):
    p = p - p.mean(-2, keepdims=True)
    return (p / np.sqrt((p ** 2).sum((-1, -2), keepdims=True))).reshape(*p.shape[:-2], -1)


def read_pose(table, p226):
    """Yaw and pitch as the tracker works them out, from points in a picture."""
    line = p226[18] - p226[190]
    angle = np.arctan2(line[1], line[0]) - np.pi / 2
    c, s = np.cos(-angle), np.sin(-angle)
    p = (p226 @ np.array([[c, s], [-s, c]]))[points.PICK_95]
    one, two = (table[1:] @ normal(q) for q in (p, mirror(p)))
    return (one[0] - two[0]) / 2, (one[1] + two[1]) / 2


def network_points(rgb):
    found = library.detect(rgb)
    return library.landmarks(rgb, found[0], refine=())[0] if found else None


def landmark_vertices(model):
    """For each of the 226 points the front vertex it lies on."""
    scale, size = 14.0, 512
    rgb, shown = head.draw(model, model.neutral, model.colours(), head.turn(0, 0, 0), size, scale, (0, 40))
    rgb[shown < 0] = 110
    at = (network_points(rgb) - size / 2 - [0, 40]) / scale
    flat, depth = head.project(model.neutral, np.eye(3))
    front = np.flatnonzero((np.arange(len(flat)) < head.SOCKETS) & (depth > 0))
    return front[np.linalg.norm(flat[front][None] - at[:, None], axis=2).argmin(1)]


def upright(p):
    """Stood up by the face's axis, as the tracker does."""
    line = p[18] - p[190]
    a = np.pi / 2 - np.arctan2(line[1], line[0])
    return p @ np.array([[np.cos(a), np.sin(a)], [-np.sin(a), np.cos(a)]])


def seen_heads(model, tool, random, count):
    """Points that the library finds on drawn heads, and the heads' yaw and pitch."""
    pictures, angles = [], []
    for _ in range(count):
        yaw, pitch = random.uniform(-40, 40), random.uniform(-22, 22)
        skin = np.array([215, 165, 135]) * random.uniform(0.5, 1.05)
        rgb, shown = head.draw(model, model.shape(random), model.colours(random, skin), head.turn(yaw, pitch, random.normal(0, 3)),
                               scale=7, centre=(0, 30), light=(random.uniform(-0.6, 0.6), 0.5, 1))
        rgb[shown < 0] = random.uniform(60, 220)
        pictures.append(rgb)
        angles.append((yaw, pitch))
    found = [(upright(np.array(s["faces"][0]["points"])[:, :2])[points.PICK_95], a)
             for s, a in zip(measure.look(tool, pictures), angles) if len(s["faces"]) == 1]
    return tuple(np.array(a) for a in zip(*found))


def drawn_heads(model, vertices, random, count=6000):
    p, angles = [], []
    for _ in range(count):
        yaw, pitch, roll = random.uniform(-60, 60), random.uniform(-35, 35), random.normal(0, 3)
        identity = random.normal(0, 1, 100).astype(np.float32)
        expression = np.where(random.random(57) < 0.08, random.uniform(0, 0.8, 57), 0).astype(np.float32)
        v = model.neutral[vertices] + np.einsum("k,kvc->vc", identity, model.identity[:, vertices])
        v = v + np.einsum("k,kvc->vc", expression, model.expression[:, vertices])
        flat, _ = head.project(v, head.turn(yaw, pitch, roll), random.uniform(40, 150))
        eyes = np.linalg.norm(flat[188] - flat[189])
        flat = upright(flat)
        flat += random.normal(0, 0.01 * eyes, flat.shape)
        p.append(flat[points.PICK_95])
        angles.append((yaw, pitch))
    return np.array(p), np.array(angles)


def fit(p, angles, weights, shift):
    x = np.concatenate([normal(p), normal(mirror(p))])
    y = np.concatenate([angles, angles * [-1, 1]]) + [0, shift]
    weighted = x * np.concatenate([weights, weights])[:, None]
    w = np.linalg.solve(weighted.T @ x + RIDGE * np.eye(190), weighted.T @ y).T
    table = np.concatenate([np.zeros((1, 190)), w])
    table[0, :3] = -3.2870, 4.6278, 0.0208       # row 0 is read by nobody
    return table


def errors(table, shift, p, angles):
    one, two = normal(p) @ table[1:].T, normal(mirror(p)) @ table[1:].T
    off = np.abs(np.stack([(one[:, 0] - two[:, 0]) / 2, (one[:, 1] + two[:, 1]) / 2 - shift], 1) - angles)
    small = (np.abs(angles) < [25, 15]).all(1)
    return f"{off[small].mean(0).round(1)} within 25 and 15 degrees, {off.mean(0).round(1)} overall"


if __name__ == "__main__":
    tool, *photos = sys.argv[1:]
    model, random = head.Head(), np.random.default_rng(3)
    p, angles = drawn_heads(model, landmark_vertices(model), random)
    seen, seen_angles = seen_heads(model, tool, random, 320)
    train = len(seen) * 4 // 5
    weights = np.concatenate([np.full(len(p), FAITH_IN_VERTICES), np.ones(train)])
    p, angles = np.concatenate([p, seen[:train]]), np.concatenate([angles, seen_angles[:train]])
    portraits = [network_points(np.ascontiguousarray(cv2.imread(f)[:, :, ::-1])) for f in photos]
    portraits, shift = [q for q in portraits if q is not None], 0.0
    for _ in range(4):
        table = fit(p, angles, weights, shift)
        read = np.array([read_pose(table, q) for q in portraits])
        ahead = np.abs(read[:, 0]) < 20
        shift += PLAIN - np.median(read[ahead, 1])
    print(f"{len(portraits)} portraits, shift {shift:.1f}, median pitch {np.median(read[ahead, 1]):.1f}")
    print("mean error in yaw and pitch on new pictures of heads:", errors(table, shift, seen[train:], seen_angles[train:]))
    table.astype("<f4").tofile(points.HERE / "../../data/tables/pose.bin")
