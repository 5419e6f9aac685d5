"""The library's 226 landmarks as fixed weighted sums of the teacher's 468 mesh points."""
import csv
from pathlib import Path

import numpy as np

HERE = Path(__file__).parent

CONTOUR = [127, 234, 93, 132, 58, 172, 136, 150, 149, 176, 148, 152,
           377, 400, 378, 379, 365, 397, 288, 361, 323, 454, 356]
UPPER_LIDS = [[33, 246, 161, 160, 159, 158, 157, 173, 133], [362, 398, 384, 385, 386, 387, 388, 466, 263]]
LOWER_LIDS = [[133, 155, 154, 153, 145, 144, 163, 7, 33], [263, 249, 390, 373, 374, 380, 381, 382, 362]]
NOSE = [193, 174, 198, 129, 98, 97, 326, 327, 358, 420, 399, 417]
BRIDGE = [168, 6, 197, 195, 5, 4, (4, 1)]
OUTER_LIPS = [61, 40, 37, 0, 267, 270, 291, 321, 314, 17, 84, 91]
INNER_LIPS = [78, 81, 13, 311, 308, 402, 14, 178]
# Where the lips' edge bends between two of those, by the first one's place in its row.
OUTER_BENDS = {0: [185], 1: [39], 4: [269], 5: [409], 6: [375], 7: [405], 10: [181], 11: [146]}
INNER_BENDS = {0: [191, 80], 1: [82], 2: [312], 3: [310, 415], 4: [324, 318], 5: [317], 6: [87], 7: [88, 95]}
BROWS = [([70, 63, 105, 66, 107], [46, 53, 52, 65, 55]), ([336, 296, 334, 293, 300], [285, 295, 282, 283, 276])]
BROW_HALF_HEIGHT = 0.015  # of the eye distance, round the lower row, where a thin brow lies
PUPIL_RADIUS = 0.195      # of the eye's width

PICK_154 = np.array([*range(38), *range(39, 148, 2), *range(148, 189, 2),
                     189, 190, 191, 192, 193, 136, 188, 189, *range(194, 226)])
PICK_95 = np.array([*range(0, 37, 2), *range(37, 148, 2), *range(148, 187, 2)])


def pick_154(points):
    """The 154-point set the library hands out; entries 113 and 114 are the lids' centres."""
    picked = points[..., PICK_154, :].copy()
    picked[..., 113, :] = picked[..., 57:69, :].mean(-2)
    picked[..., 114, :] = picked[..., 69:81, :].mean(-2)
    return picked


def mean_mesh():
    with open(HERE / "mean_mesh.csv") as file:
        return np.array([[float(v) for v in row] for row in csv.reader(file)])


def curve(ids, mesh, steps):
    """steps + 1 points at equal distances along the line through mesh points, as rows of weights."""
    rows = np.zeros((len(ids), 468))
    for row, i in zip(rows, ids):
        row[list(i) if isinstance(i, tuple) else i] = 0.5 if isinstance(i, tuple) else 1
    nodes = rows @ mesh
    along = np.concatenate([[0], np.cumsum(np.linalg.norm(np.diff(nodes, axis=0), axis=1))])
    out = np.zeros((steps + 1, 468))
    for k, s in enumerate(np.linspace(0, along[-1], steps + 1)):
        i = min(np.searchsorted(along, s, side="right") - 1, len(ids) - 2)
        t = (s - along[i]) / (along[i + 1] - along[i])
        out[k] = (1 - t) * rows[i] + t * rows[i + 1]
    return out


def between(ids, bends={}):
    """The points themselves and the middles to their next ones, closed."""
    out = np.zeros((2 * len(ids), 468))
    for k, (a, b) in enumerate(zip(ids, ids[1:] + ids[:1])):
        out[2 * k, a] = 1
        middle = bends.get(k, [a, b])
        out[2 * k + 1, middle] = 1 / len(middle)
    return out


def matrix(mesh=None, bent=False):
    """452 x 936: x and y of the 226 points from x and y of the mesh. Holds at any turn and scale.

    bent: the points between two of the mesh's lie on the lips' edge itself, not on the straight line.
    """
    mesh = mean_mesh() if mesh is None else mesh
    w = np.zeros((226, 468))        # the same sum for x and y
    turned = np.zeros((226, 468))   # and a part turned by a quarter: x takes -y, y takes x
    w[0:37] = curve(CONTOUR, mesh, 36)
    for side, start in enumerate((77, 101)):
        w[start:start + 13] = curve(UPPER_LIDS[side], mesh, 12)
        w[start + 12:start + 24] = curve(LOWER_LIDS[side], mesh, 12)[:12]
    w[125:148] = between(NOSE)[:23]
    w[136] = np.eye(468)[2]
    w[190:194] = curve(BRIDGE, mesh, 3)
    w[148:172], w[172:188] = between(OUTER_LIPS, OUTER_BENDS if bent else {}), between(INNER_LIPS, INNER_BENDS if bent else {})

    up = np.zeros(468)
    up[[168, 2]] = 1, -1
    eyes = [np.mean(w[s:s + 24], 0) for s in (77, 101)]
    up *= BROW_HALF_HEIGHT * np.linalg.norm((eyes[1] - eyes[0]) @ mesh) / np.linalg.norm(up @ mesh)
    for side, start in enumerate((37, 57)):
        row = curve(BROWS[side][1], mesh, 10)
        taper = np.sin(np.linspace(0, np.pi, 11)) ** 0.5
        upper, lower = row + taper[:, None] * up, row - taper[:, None] * up
        w[start:start + 11] = upper
        w[start + 11:start + 20] = lower[9:0:-1]

    for side, (start, ring) in enumerate(((77, 194), (101, 210))):
        w[188 + side] = eyes[side]
        across = (w[start + 12] - w[start]) * PUPIL_RADIUS
        angles = np.deg2rad(22.5 * np.arange(16) + 11.25)   # clockwise from the top, so that a mirror keeps the order
        w[ring:ring + 16] = eyes[side] + np.sin(angles)[:, None] * across
        turned[ring:ring + 16] = -np.cos(angles)[:, None] * across
    out = np.zeros((226, 2, 468, 2))
    out[:, 0, :, 0] = out[:, 1, :, 1] = w
    out[:, 0, :, 1], out[:, 1, :, 0] = -turned, turned
    return out.reshape(452, 936)


def from_mesh(mesh, m=None):
    m = matrix() if m is None else m
    return (m @ mesh.reshape(-1)).reshape(226, 2)
