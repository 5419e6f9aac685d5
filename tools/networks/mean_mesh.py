"""Writes mean_mesh.csv: the teacher's mean mesh over frontal portraits, eye line level, eye distance 1.

usage: mean_mesh.py PHOTO... (used: 60 portraits of 128 x 128 that are not part of this project). Half a minute.
"""
import csv
import sys

import cv2
import numpy as np

import faces
from points import HERE

LEFT, RIGHT = [33, 133, 159, 145], [362, 263, 386, 374]


def level(mesh):
    eyes = mesh[LEFT].mean(0), mesh[RIGHT].mean(0)
    line, centre = eyes[1] - eyes[0], (eyes[0] + eyes[1]) / 2
    a, b = line / (line @ line)
    return (mesh - centre) @ np.array([[a, -b], [b, a]])


if __name__ == "__main__":
    found = []
    for path in sys.argv[1:]:
        rgb = cv2.imread(path)[:, :, ::-1]
        points = level(faces.mesh(np.ascontiguousarray(rgb), average=4)[0])
        if abs(points[1, 0] - (points[234, 0] + points[454, 0]) / 2) < 0.25:  # the nose halfway between the ears
            found.append(points)
    mean = np.mean(found, 0)
    print(f"{len(found)} frontal faces of {len(sys.argv) - 1}")
    with open(HERE / "mean_mesh.csv", "w", newline="") as file:
        csv.writer(file).writerows([[f"{v:.5f}" for v in p] for p in mean])
