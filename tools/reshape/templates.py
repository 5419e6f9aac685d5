"""Draws data/templates/reshape.bin: five faces, each with the mesh that carries reshaping to every pixel.

    python3 tools/reshape/templates.py
"""
import csv
import pathlib
import struct

import numpy as np
import scipy.sparse
import scipy.sparse.linalg
import scipy.spatial

FOLDER = pathlib.Path(__file__).parent
RESULT = FOLDER.parent.parent / "data" / "templates" / "reshape.bin"
BANNER = b"face templates for reshaping"

# Height and width of the picture, vertices, stored weights, and the closed outer ring among the sense points: its
# first point and its length. The ring keeps still when a face is reshaped, and the picture around it, too.
TEMPLATES = {
    1: (438, 282, 1292, 9242, 486, 120),
    2: (388, 230, 1290, 12062, 432, 120),
    3: (434, 244, 994, 9906, 275, 120),
    4: (364, 204, 786, 7960, 229, 100),
    5: (268, 216, 1277, 9477, 480, 120),
}
SPLIT_RING = 4  # has one more point on its ring, amid the longest edge
NEAR_SIDE_ONLY = (3, 4)  # turned so far that the other half of the face is hidden
MARGIN = 4  # pixels between the picture and the ring around it
MOUTH_CORNERS = [93, 99]
SWING = 14  # pixels around a mouth's corner without free vertices: a smile would push it across them


def rows_by_record(name, columns, kind):
    records = {record: [] for record in TEMPLATES}
    with open(FOLDER / name) as file:
        for row in csv.DictReader(file):
            records[int(row["record"])].append([kind(row[column]) for column in columns])
    return {record: np.array(rows) for record, rows in records.items()}


def cross(a, b):
    return a[..., 0] * b[..., 1] - a[..., 1] * b[..., 0]


def inside(points, polygon):
    """Which of `points` lie inside: an odd number of sides to their right."""
    odd = np.zeros(len(points), bool)
    for (x0, y0), (x1, y1) in zip(polygon, np.roll(polygon, -1, axis=0)):
        beside = (y0 > points[:, 1]) != (y1 > points[:, 1])
        if y0 != y1:
            odd ^= beside & (points[:, 0] < x0 + (points[:, 1] - y0) * (x1 - x0) / (y1 - y0))
    return odd


def fill(points, ring, count, corners, random):
    """Adds vertices until there are `count`, each where the mesh is still widest and away from the corners."""
    low, high = np.floor(ring.min(0)), np.ceil(ring.max(0))
    x, y = np.meshgrid(np.arange(low[0], high[0] + 1), np.arange(low[1], high[1] + 1))
    spots = np.stack([x.ravel(), y.ravel()], axis=1)
    spots += random.uniform(-0.3, 0.3, spots.shape)  # equal distances would give flat triangles
    spots = spots[inside(spots, ring)]
    distances = scipy.spatial.cKDTree(points).query(spots)[0]
    for corner in corners:
        distances = np.minimum(distances, np.hypot(*(spots - corner).T) - SWING)
    points = list(points)
    while len(points) < count:
        spot = spots[np.argmax(distances)]
        points.append(spot)
        distances = np.minimum(distances, np.hypot(*(spots - spot).T))
    return np.array(points)


class Triangulation:
    """Triangles by their directed edges: apex[a, b] is the third corner of the triangle that runs from a to b."""

    def __init__(self, points):
        self.points = points
        self.apex = {}
        for a, b, c in scipy.spatial.Delaunay(points).simplices:
            self.add(a, b, c) if self.turn(a, b, c) > 0 else self.add(a, c, b)

    def turn(self, a, b, c):
        a, b, c = self.points[[a, b, c]]
        return cross(b - a, c - a)

    def add(self, a, b, c):
        self.apex[a, b], self.apex[b, c], self.apex[c, a] = c, a, b

    def crosses(self, a, b, c, d):
        return (len({a, b, c, d}) == 4 and self.turn(a, b, c) * self.turn(a, b, d) < 0
                and self.turn(c, d, a) * self.turn(c, d, b) < 0)

    def force(self, a, b):
        """Flips the edges that cross a to b until a triangle has this edge."""
        crossing = [edge for edge in self.apex if edge[0] < edge[1] and self.crosses(a, b, *edge)]
        while crossing:
            c, d = crossing.pop(0)
            e, f = self.apex[c, d], self.apex[d, c]
            if self.turn(e, f, d) > 0 and self.turn(f, e, c) > 0:
                del self.apex[c, d], self.apex[d, c]
                self.add(e, f, d)
                self.add(f, e, c)
                c, d = e, f
            if self.crosses(a, b, c, d):
                crossing.append((c, d))
        assert (a, b) in self.apex or (b, a) in self.apex

    def triangles(self, ring):
        rows = np.array([(a, b, c) for (a, b), c in self.apex.items() if a < b and a < c])
        return rows[inside(self.points[rows].mean(1), ring) & (self.turns(rows) > 1e-9)]

    def turns(self, rows):
        a, b, c = (self.points[rows[:, corner]] for corner in range(3))
        return cross(b - a, c - a)


def mean_value_weights(points, triangles):
    """Row i: what the neighbours of vertex i contribute to it (Floater's mean value coordinates)."""
    weights = scipy.sparse.lil_matrix((len(points), len(points)))
    for triangle in triangles:
        for corner in range(3):
            i, j, k = np.roll(triangle, -corner)
            to_j, to_k = points[j] - points[i], points[k] - points[i]
            half = np.tan(np.arctan2(cross(to_j, to_k), to_j @ to_k) / 2)
            weights[i, j] += half / np.hypot(*to_j)
            weights[i, k] += half / np.hypot(*to_k)
    weights = weights.tocsr()
    return scipy.sparse.diags(1 / np.asarray(weights.sum(1)).ravel()) @ weights


def follow_weights(points, triangles, controls, split, stored):
    """How far each vertex goes with each control point: (rows, columns, values), by column and then by row."""
    neighbours = mean_value_weights(points, triangles).tolil()
    if split:
        neighbours[controls] = 0
        neighbours[controls, split] = 0.5
    neighbours = neighbours.tocsc()[controls:]
    system = scipy.sparse.identity(len(points) - controls) - neighbours[:, controls:]
    free = scipy.sparse.linalg.splu(system.tocsc()).solve(neighbours[:, :controls].toarray())
    assert free.min() > -1e-12
    kept = np.sort(free.ravel())[-(stored - controls)]
    free[free < kept] = 0
    free /= free.sum(1, keepdims=True)
    weights = np.vstack([np.eye(controls), free])
    columns, rows = np.nonzero(weights.T)
    assert len(rows) == stored
    return rows, columns, weights[rows, columns]


def distance_to_line(spots, line):
    """Distance of every spot to an open line, and how far along the line (0 to 1) the nearest place lies."""
    best, along = np.full(len(spots), np.inf), np.zeros(len(spots))
    for part, (a, b) in enumerate(zip(line, line[1:])):
        t = np.clip((spots - a) @ (b - a) / max((b - a) @ (b - a), 1e-9), 0, 1)
        distance = np.hypot(*(spots - a - t[:, None] * (b - a)).T)
        along = np.where(distance < best, (part + t) / (len(line) - 1), along)
        best = np.minimum(best, distance)
    return best, along


def smooth(t):
    t = np.clip(t, 0, 1)
    return t * t * (3 - 2 * t)


def nose_light(spots, face, unit, near_only):
    """Darker flanks and a brighter ridge: what makes a nose look finer. Returns (region, darkening, brightening)."""
    outline = face[[115, *range(81, 87), 119, *range(87, 93)]]
    edge = distance_to_line(spots, np.vstack([outline, outline[:1]]))[0]
    edge = np.where(inside(spots, outline), edge, 0)
    fade = smooth(edge / (0.45 * unit))
    distance, along = distance_to_line(spots, face[115:119])
    ends = 0.5 + 0.5 * smooth(4 * np.minimum(along, 1 - along))
    bright = 99 * ends * np.exp(-0.5 * (distance / (0.17 * unit)) ** 2)
    dark = np.zeros(len(spots))
    ridge = face[115:119]
    for side in ([92, 91, 90, 89],) if near_only else ([81, 82, 83, 84], [92, 91, 90, 89]):
        distance, _ = distance_to_line(spots, 0.75 * face[side] + 0.25 * ridge)
        dark = np.maximum(dark, 60 * np.exp(-0.5 * (distance / (0.22 * unit)) ** 2))
    return edge > 0, fade * dark, fade * bright


def light(face, height, width, near_only):
    """The two-channel light map (darkening, brightening) and the number of the region each pixel belongs to."""
    y, x = np.mgrid[0:height, 0:width]
    spots = np.stack([x.ravel(), y.ravel()], axis=1).astype(float)
    unit = np.hypot(*np.diff(face[115:119], axis=0).T).mean()
    region, dark, bright = nose_light(spots, face, unit, near_only)
    regions = region.astype(np.uint8)
    lips = np.hypot(*(face[102] - face[96]))
    chin = np.hypot(*(face[18] - face[102]))
    soft_spots = [(2, (face[102] + face[18]) / 2, 0.4 * chin), (3, (face[96] + face[102]) / 2, 0.55 * lips)]
    soft_spots += [(4, face[points].mean(0), 1.1 * unit)
                   for points in ([75, 89, 29], [57, 84, 7])[:1 if near_only else 2]]
    for number, centre, reach in soft_spots:
        near = 1 - np.hypot(*(spots - centre).T) / reach
        here = (near > 0) & (regions == 0)
        regions[here] = number
        bright[here] = 55 * smooth(near[here])
    pixels = np.stack([dark, bright], axis=1).round().astype(np.uint8)
    return pixels.reshape(height, width, 2), regions.reshape(height, width, 1)


def matrix(values, depth):
    """Rows, columns, depth code (0: u8, 2: u16, 5: f32) and channels, then the values."""
    values = np.atleast_3d(values)
    kind = {0: "<u1", 2: "<u2", 5: "<f4"}[depth]
    rows, columns, channels = values.shape
    return struct.pack("<4i", rows, columns, depth, channels) + values.astype(kind).tobytes()


def record(number, face, controls, edges):
    height, width, vertices, stored, first, length = TEMPLATES[number]
    box = controls[first:first + length].min(0), controls[first:first + length].max(0)
    picture = np.array([width, height])
    scale = ((picture + 2 * MARGIN) / (box[1] - box[0])).min()
    face, controls = ((points - (box[0] + box[1]) / 2) * scale + picture / 2 for points in (face, controls))

    ring = list(range(first, first + length))
    points, split = controls, None
    if number == SPLIT_RING:
        sides = np.hypot(*(controls[ring] - controls[np.roll(ring, -1)]).T)
        longest = int(np.argmax(sides))
        split = [ring[longest], ring[(longest + 1) % length]]
        points = np.vstack([controls, controls[split].mean(0)])
        edges = [edge for edge in edges.tolist() if set(edge) != set(split)]
        edges += [(split[0], len(controls)), (len(controls), split[1])]
        ring.insert(longest + 1, len(controls))
    points = fill(points, points[ring], vertices, face[MOUTH_CORNERS], np.random.default_rng(number))
    mesh = Triangulation(points)
    for a, b in edges:
        if (a, b) not in mesh.apex and (b, a) not in mesh.apex:
            mesh.force(a, b)
    triangles = mesh.triangles(points[ring])
    assert len(triangles) == 2 * vertices - 2 - len(ring)

    rows, columns, values = follow_weights(points, triangles, len(controls), split, stored)
    entries = np.empty(stored, [("row", "<i4"), ("column", "<i4"), ("value", "<f4")])
    entries["row"], entries["column"], entries["value"] = rows, columns, values
    lights, regions = light(face, height, width, number in NEAR_SIDE_ONLY)
    return b"".join([
        matrix(triangles, 2), matrix(points, 5),
        struct.pack("<2i", *controls.shape), controls.T.astype("<f4").tobytes(),
        struct.pack("<2iQ", vertices, len(controls), stored), entries.tobytes(),
        matrix(lights, 0), matrix(regions, 0)])


def main():
    faces = rows_by_record("template-faces.csv", ("x", "y"), float)
    controls = rows_by_record("template-sense-points.csv", ("x", "y"), float)
    edges = rows_by_record("template-edges.csv", ("from", "to"), int)
    archive = BANNER.ljust(30) + b"\0"
    for number in TEMPLATES:
        archive += record(number, faces[number], controls[number], edges[number])
    RESULT.write_bytes(archive)


if __name__ == "__main__":
    main()
