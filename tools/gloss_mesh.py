#!/usr/bin/python3
"""Makes data/tables/gloss_mesh.bin: the mesh that carries skin gloss from its templates onto a face.

Weights are biharmonic. Those by inverse distance, and harmonic ones, fold the mesh over the noses of turned faces.
"""
import sys

import numpy as np
from scipy.interpolate import CubicSpline
from scipy.sparse import coo_matrix, diags
from scipy.sparse.linalg import splu
from scipy.spatial import Delaunay, cKDTree

BORDER, INNER = 117, 1025
# Brows, eyes and nose of the 384 x 448 templates; then the outline from temple to temple and back over the forehead.
POINTS = np.array([(88, 176), (164, 172), (220, 172), (296, 176), (116, 208), (136, 200), (160, 212), (136, 216),
                   (224, 212), (248, 200), (268, 208), (248, 216), (192, 256), (220, 284), (192, 296), (164, 284)], float)
OUTLINE = np.array([(68, 196), (70, 227), (74, 258), (84, 288), (92, 316), (106, 343), (122, 366), (142, 388),
                    (164, 406), (192, 413), (220, 406), (242, 388), (262, 366), (278, 343), (292, 316), (300, 288),
                    (310, 258), (314, 227), (316, 196), (280, 104), (192, 72), (104, 104)], float)


def closed_curve(points, samples):
    """A smooth curve through the points, back to the first, as (samples, 2)."""
    ring = np.vstack([points, points[:1]])
    at = np.concatenate([[0], np.cumsum(np.hypot(*np.diff(ring, axis=0).T))])
    return CubicSpline(at, ring, bc_type="periodic")(np.linspace(0, at[-1], samples, endpoint=False))


def equal_steps(ring, count):
    closed = np.vstack([ring, ring[:1]])
    at = np.concatenate([[0], np.cumsum(np.hypot(*np.diff(closed, axis=0).T))])
    steps = np.linspace(0, at[-1], count, endpoint=False)
    return np.stack([np.interp(steps, at, closed[:, k]) for k in range(2)], axis=1)


def border():
    curve = closed_curve(OUTLINE, 8192)
    along = np.roll(curve, -1, axis=0) - np.roll(curve, 1, axis=0)
    outwards = np.stack([-along[:, 1], along[:, 0]], axis=1) / np.hypot(*along.T)[:, None]
    if ((curve - curve.mean(axis=0)) * outwards).sum() < 0:
        outwards = -outwards
    # The forehead's landmarks are estimated, and need more room.
    reach = 6 + 18 * np.clip((190 - curve[:, 1]) / 120, 0, 1)
    return equal_steps(curve + outwards * reach[:, None], BORDER)


def inside(ring, points):
    a, b = ring, np.roll(ring, -1, axis=0)
    x, y = points[:, :1], points[:, 1:]
    crosses = (a[:, 1] > y) != (b[:, 1] > y)
    at = a[:, 0] + (y - a[:, 1]) * (b[:, 0] - a[:, 0]) / np.where(b[:, 1] == a[:, 1], 1, b[:, 1] - a[:, 1])
    return (crosses & (x < at)).sum(axis=1) % 2 == 1


def grid(ring):
    """As many vertices as are wanted, evenly spread, away from the border and the points."""
    fixed = cKDTree(np.vstack([equal_steps(ring, 4000), POINTS]))
    for step in np.arange(9.2, 8.4, -0.005):
        rows = np.arange(40, 430, step * np.sqrt(3) / 2)
        nodes = np.vstack([np.stack([np.arange(50 + (i % 2) * step / 2, 335, step), np.full(1, y).repeat(
            len(np.arange(50 + (i % 2) * step / 2, 335, step)))], axis=1) for i, y in enumerate(rows)])
        nodes = nodes[inside(ring, nodes)]
        distance = fixed.query(nodes)[0]
        nodes = nodes[distance > 0.6 * step]
        if len(nodes) >= INNER:
            nearest = np.argsort(fixed.query(nodes)[0])[:len(nodes) - INNER]
            return np.delete(nodes, nearest, axis=0)
    sys.exit("no grid of the wanted size")


def triangles_of(ring, vertices):
    found = Delaunay(vertices).simplices
    found = found[inside(ring, vertices[found].mean(axis=1))]
    a, b, c = (vertices[found[:, k]] for k in range(3))
    cross = (b - a)[:, 0] * (c - a)[:, 1] - (b - a)[:, 1] * (c - a)[:, 0]
    found[cross < 0] = found[cross < 0][:, [0, 2, 1]]
    return found


def border_weights(ring):
    """Each stretch of the outline has a control: all its own at the middle, shared between one middle and the next."""
    fine = equal_steps(ring, 117 * 64)
    at = cKDTree(fine).query(OUTLINE)[1] / 64.0  # in border steps
    ends = np.roll(at, -1)
    middles = (at + ((ends - at) % BORDER) / 2) % BORDER
    weights = np.zeros((BORDER, 38))
    for vertex in range(BORDER):
        behind = (vertex - middles) % BORDER
        k = int(np.argmin(behind))
        following = (k + 1) % len(middles)
        part = behind[k] / ((middles[following] - middles[k]) % BORDER)
        weights[vertex, 16 + k] += 1 - part
        weights[vertex, 16 + following] += part
    return weights


def weights_of(vertices, triangles, ring):
    n = len(vertices)
    rows, columns, values, areas = [], [], [], np.zeros(n)
    for k in range(3):
        i, j, o = triangles[:, k], triangles[:, (k + 1) % 3], triangles[:, (k + 2) % 3]
        u, v = vertices[i] - vertices[o], vertices[j] - vertices[o]
        cross = np.abs(u[:, 0] * v[:, 1] - u[:, 1] * v[:, 0])
        half = (u * v).sum(axis=1) / cross / 2
        rows += [i, j, i, j]
        columns += [j, i, i, j]
        values += [half, half, -half, -half]
        np.add.at(areas, o, cross / 6)
    laplacian = coo_matrix((np.concatenate(values), (np.concatenate(rows), np.concatenate(columns))), (n, n)).tocsr()
    system = (laplacian @ diags(1 / areas) @ laplacian).tocsr()
    weights = np.zeros((n, 38))
    weights[:BORDER] = border_weights(ring)
    weights[BORDER:BORDER + 16, :16] = np.eye(16)
    given, free = np.arange(BORDER + 16), np.arange(BORDER + 16, n)
    weights[free] = splu(system[free][:, free].tocsc()).solve(-(system[free][:, given] @ weights[given]))
    weights[weights < 0.002] = 0
    return weights / weights.sum(axis=1, keepdims=True)


def main():
    ring = border()
    vertices = np.vstack([ring, POINTS, grid(ring)])
    triangles = triangles_of(ring, vertices)
    weights = weights_of(vertices, triangles, ring)
    with open(sys.argv[1] if len(sys.argv) > 1 else "data/tables/gloss_mesh.bin", "wb") as out:
        out.write(vertices.astype("<f4").tobytes() + weights.astype("<f4").tobytes() + triangles.astype("<u2").tobytes())
    print(f"{len(vertices)} vertices, {len(triangles)} triangles, x {ring[:, 0].min():.1f} to {ring[:, 0].max():.1f}, "
          f"y {ring[:, 1].min():.1f} to {ring[:, 1].max():.1f}, {np.mean(weights == 0):.0%} of the weights are 0")


main()
