"""Where all 226 points of a photographed face truly lie, for training and measuring.

The mesh gives contour and nose; a finer teacher lids, lips and irises, on their edges; `brow_labels.py` the brows.
"""
import cv2
import numpy as np

import brow_labels
import faces
import people
import points
from graph import Graph, evaluate

LIPS = [61, 146, 91, 181, 84, 17, 314, 405, 321, 375, 291, 185, 40, 39, 37, 0, 267, 269, 270, 409,
        78, 95, 88, 178, 87, 14, 317, 402, 318, 324, 308, 191, 80, 81, 82, 13, 312, 311, 310, 415]
LIDS = [33, 7, 163, 144, 145, 153, 154, 155, 133, 246, 161, 160, 159, 158, 157, 173,
        263, 249, 390, 373, 374, 380, 381, 382, 362, 466, 388, 387, 386, 385, 384, 398]
LIPS_END, LIDS_ENDS, IRIS_ENDS = "Identity_3", ("Identity_1", "Identity_5"), ("Identity_2", "Identity_6")
HALF_PIXEL = 0.4    # of a crop's pixels: what teachers' points lie too far right and down (mirrored faces, real irises)
_teacher = []


def finer(rgb, mesh, average=8, seed=0):
    """The mesh with finer lids and lips, and irises. A mean over shifted, scaled and turned crops."""
    if not _teacher:
        graph = Graph("facemesh-attention")
        names = {n["name"]: i for i, n in enumerate(graph.nodes)}
        _teacher.extend([graph, [names[n] for n in (LIPS_END, *LIDS_ENDS, *IRIS_ENDS)]])
    random, (centre, side, angle) = np.random.default_rng(seed), faces.frame(mesh)
    maps = [faces.crop_map(centre + random.uniform(-0.03, 0.03, 2) * side, side * random.uniform(0.9, 1.1),
                           angle + random.uniform(-0.08, 0.08), 192) for _ in range(average)]
    source = cv2.GaussianBlur(rgb, (0, 0), 0.4 * side / 192) if side / 192 > 1.3 else rgb
    crops = [cv2.warpAffine(source, m, (192, 192), flags=cv2.INTER_LINEAR | cv2.WARP_INVERSE_MAP) for m in maps]
    out = evaluate(_teacher[0], np.stack(crops).transpose(0, 3, 1, 2).astype(np.float32) / 255, _teacher[1])
    lips, *eyes = (np.mean([faces.apply(m, p.reshape(-1, 2) - HALF_PIXEL) for m, p in zip(maps, o)], 0) for o in out)
    mesh = mesh - HALF_PIXEL * side / 192
    mesh[LIPS], mesh[LIDS] = lips[:40], np.concatenate([eyes[0][:16], eyes[1][:16]])
    return mesh, np.array([(*e[0], np.linalg.norm(e[1:] - e[0], axis=1).mean()) for e in eyes[2:]])


def find(rgb, mesh):
    """In a level frame of people.load(): the finer mesh, 2 x 20 points of the brows, and each iris as x, y, radius."""
    fine, irises = finer(rgb, mesh)
    return fine, brow_labels.both(rgb, mesh), irises


def lay(mesh, brows, irises):
    """The 226 points."""
    p = points.from_mesh(mesh, MATRIX)
    p[37:77] = brows
    for k, (x, y, radius) in enumerate(irises):
        p[188 + k], p[194 + 16 * k:210 + 16 * k] = (x, y), (x, y) + radius * RING
    return p


def of_photo(rgb, mesh):
    """The 226 points in a photo whose mesh is known."""
    frame, m = people.stand(rgb, mesh, 320)
    return faces.apply(m, lay(*find(frame, faces.apply(people.invert(m), mesh))))


MATRIX = points.matrix(bent=True)
ANGLES = np.deg2rad(22.5 * np.arange(16) + 11.25)       # clockwise from the top, so that a mirror keeps the order
RING = np.stack([np.sin(ANGLES), -np.cos(ANGLES)], 1)
