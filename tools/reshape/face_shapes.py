"""Draws data/tables/face_shapes.bin: faces that the automatic reshaping compares a face with.

    python3 tools/reshape/face_shapes.py
"""
import csv
import pathlib

import numpy as np

FOLDER = pathlib.Path(__file__).parent
RESULT = FOLDER.parent.parent / "data" / "tables" / "face_shapes.bin"
DRAWN = 722  # and as many mirrored ones, and the mean face

GROUPED = np.r_[0:12, 25:122]  # all but the chin: centre and size are measured on these
MIRRORED = [(range(0, 19), range(36, 17, -1)), (range(37, 43), range(52, 46, -1)), (range(43, 47), range(56, 52, -1)),
            (range(57, 64), range(75, 68, -1)), (range(64, 69), range(80, 75, -1)), (range(81, 87), range(92, 86, -1)),
            (range(93, 97), range(99, 95, -1)), (range(100, 103), range(104, 101, -1)),
            (range(105, 108), range(109, 106, -1)), ((110, 111), (112, 111)), ((113, 120), (114, 121))]
# Points of an upper lid or lip, and the ones below them.
OPENINGS = np.array([(58, 68), (59, 67), (60, 66), (61, 65), (62, 64), (70, 80), (71, 79), (72, 78), (73, 77), (74, 76),
                     (106, 112), (107, 111), (108, 110)])


def mirror(faces):
    partner = np.arange(122)
    for left, right in MIRRORED:
        partner[list(left)], partner[list(right)] = list(right), list(left)
    return faces[:, partner] * [-1, 1]


def draw(modes, random):
    """One face like those that people have; None when its lids or lips cross."""
    strengths = np.clip(random.standard_normal(len(modes) - 1), -2.5, 2.5)
    face = modes[0] + np.tensordot(strengths, modes[1:], 1)
    upper, lower = face[OPENINGS.T, 1]
    return None if (upper > lower).any() else face


def align(faces):
    """Centres, scales and turns every face onto the mean of all, until nothing moves any more."""
    while True:
        before = faces
        faces = faces - faces[:, GROUPED].mean(1, keepdims=True)
        faces = faces / np.sqrt((faces[:, GROUPED] ** 2).sum((1, 2)))[:, None, None]
        mean = (faces + mirror(faces)).mean(0) / 2
        u, _, v = np.linalg.svd(np.swapaxes(faces, 1, 2) @ mean)
        faces = faces @ u @ v
        if abs(faces - before).max() < 1e-7:
            return faces


def main():
    with open(FOLDER / "face-modes.csv") as file:
        rows = np.array([row[1:] for row in list(csv.reader(file))[1:]], float)
    modes = np.stack([rows[:, :122], rows[:, 122:]], axis=2)
    random = np.random.default_rng(1)
    drawn = []
    while len(drawn) < DRAWN:
        face = draw(modes, random)
        if face is not None:
            drawn.append(face)
    drawn = np.array(drawn)
    faces = align(np.concatenate([modes[:1], drawn, mirror(drawn)]))
    columns = np.concatenate([faces[:, :, 0], faces[:, :, 1]], axis=1).T
    RESULT.write_bytes(columns.astype("<f4").tobytes())


if __name__ == "__main__":
    main()
