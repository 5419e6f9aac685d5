"""Cuts out people and their skin, as labels for the skin network.

usage: skin_labels.py FACES OUT.npz SHEET.png     two minutes; look at the sheet: where skin grew into
hair or clothes, name the person in FACE_ONLY
"""
import sys
from pathlib import Path

import cv2
import numpy as np

import faces
import people
from graph import Graph, evaluate

SIDE = 384
OVAL = [10, 338, 297, 332, 284, 251, 389, 356, 454, 323, 361, 288, 397, 365, 379, 378, 400, 377, 152, 148, 176, 149,
        150, 136, 172, 58, 132, 93, 234, 127, 162, 21, 54, 103, 67, 109]
LIPS = [61, 40, 37, 0, 267, 270, 291, 321, 314, 17, 84, 91]
EYES = [[33, 246, 161, 160, 159, 158, 157, 173, 133, 155, 154, 153, 145, 144, 163, 7],
        [362, 398, 384, 385, 386, 387, 388, 466, 263, 249, 390, 373, 374, 380, 381, 382]]
BROWS = [[70, 63, 105, 66, 107, 55, 65, 52, 53, 46], [300, 293, 334, 296, 336, 285, 295, 282, 283, 276]]
SURE = [[117, 118, 50, 205, 187, 123], [346, 347, 280, 425, 411, 352], [6, 197, 195, 5], [151, 108, 9, 337]]   # cheeks, nose, forehead
BACKGROUND, SKIN, UNKNOWN = range(3)
FACE_ONLY = {
    "female/10.jpg", "female/15.jpg", "female/16.jpg", "female/18.jpg", "female/20.jpg", "female/21.jpg",
    "female/23.jpg", "female/24.jpg", "female/26.jpg", "female/8.jpg", "female/9.jpg", "male/13.jpg",
    "male/17.jpg", "male/40.jpg", "male/41.jpg", "female/30.jpg"}


def area(shape, mesh, ids):
    out = np.zeros(shape, np.uint8)
    cv2.fillPoly(out, [np.round(mesh[ids]).astype(np.int32)], 1)
    return out > 0


def person_mask(graph, rgb):
    x = cv2.resize(rgb, (256, 256), interpolation=cv2.INTER_AREA).transpose(2, 0, 1)[None].astype(np.float32) / 255
    mask = evaluate(graph, x, [len(graph.nodes) - 1])[0][0, 0]
    return cv2.resize(mask, (rgb.shape[1], rgb.shape[0]))


def skin_mask(rgb, mesh, person):
    """Skin without eyes, brows and lips: grown from cheeks, nose and forehead inside the person."""
    shape = rgb.shape[:2]
    lab = cv2.cvtColor(cv2.GaussianBlur(rgb, (0, 0), 1), cv2.COLOR_RGB2LAB).astype(np.float32)
    sure = np.zeros(shape, bool)
    for ids in SURE:
        sure |= area(shape, mesh, ids)
    oval = area(shape, mesh, OVAL)
    known = lab[sure]
    middle, spread = np.median(known, 0), np.maximum(known.std(0), [14, 4, 4])
    away = (((lab - middle) / spread / [2.2, 1.8, 1.8]) ** 2).sum(2)
    mask = np.where(person < 0.5, cv2.GC_BGD, np.where(away < 2.5, cv2.GC_PR_FGD, cv2.GC_PR_BGD)).astype(np.uint8)
    mask[oval & (away < 8)] = cv2.GC_PR_FGD
    mask[sure & (away < 10)] = cv2.GC_FGD
    other = area(shape, mesh, LIPS)
    for ids in EYES + BROWS:
        other |= area(shape, mesh, ids)
    far = np.linalg.norm(np.stack(np.meshgrid(*map(np.arange, shape[::-1])), -1) - mesh[4], axis=2)
    mask[(far > 4 * np.linalg.norm(mesh[10] - mesh[152])) & (away > 1)] = cv2.GC_BGD
    cv2.setRNGSeed(1)
    cv2.grabCut(cv2.cvtColor(rgb, cv2.COLOR_RGB2BGR), mask, None, np.zeros((1, 65)), np.zeros((1, 65)), 4, cv2.GC_INIT_WITH_MASK)
    skin = np.isin(mask, (cv2.GC_FGD, cv2.GC_PR_FGD)).astype(np.uint8)
    skin = cv2.morphologyEx(skin, cv2.MORPH_OPEN, np.ones((3, 3), np.uint8))
    count, parts, stats, _ = cv2.connectedComponentsWithStats(skin)
    for k in range(1, count):
        if stats[k, cv2.CC_STAT_AREA] < 0.02 * oval.sum():
            skin[parts == k] = 0
    return (skin > 0) & ~other


def face_only(skin, mesh):
    """Where the mask ran into hair or clothes: trust the face's middle, leave doubtful places unknown."""
    row = np.arange(len(skin))[:, None]
    oval = area(skin.shape, mesh, OVAL)
    brow, mouth = mesh[[52, 282], 1].mean() - 0.08 * np.linalg.norm(mesh[10] - mesh[152]), mesh[13, 1]
    label = np.where(skin & oval & (row > brow), SKIN, BACKGROUND)
    label[skin & oval & (row <= brow)] = UNKNOWN
    label[skin & ~oval & (row > mouth)] = UNKNOWN
    return label


if __name__ == "__main__":
    graph, random = Graph("selfie"), np.random.default_rng(1)
    pictures, skins, persons, boxes, held, names, cells = [], [], [], [], [], [], []
    for held_out in (False, True):
        for _, mesh, _, path in people.load(sys.argv[1], held_out):
            name = "/".join(Path(path).parts[-2:])
            rgb = cv2.resize(cv2.cvtColor(cv2.imread(path), cv2.COLOR_BGR2RGB), (SIDE, SIDE), interpolation=cv2.INTER_CUBIC)
            mesh, _ = faces.mesh(rgb, average=4)
            person = person_mask(graph, rgb)
            skin = skin_mask(rgb, mesh, person)
            label = face_only(skin, mesh) if name in FACE_ONLY else skin
            shown = rgb.copy()
            shown[label == BACKGROUND] = shown[label == BACKGROUND] // 4 + [0, 0, 120]
            shown[label == UNKNOWN] = shown[label == UNKNOWN] // 4 + [0, 120, 0]
            cell = cv2.resize(np.hstack([rgb, shown]), (320, 160), interpolation=cv2.INTER_AREA)
            cv2.putText(cell, name, (3, 12), 0, 0.4, (255, 255, 0))
            cells.append(cell)
            names.append(name)
            pictures.append(rgb)
            skins.append(label.astype(np.uint8))
            persons.append((person * 255).astype(np.uint8))
            held.append(held_out)
            boxes.append(np.concatenate([mesh.min(0), mesh.max(0)]))
    while len(cells) % 6:
        cells.append(cells[0] * 0)
    cv2.imwrite(sys.argv[3], np.vstack([np.hstack(cells[i:i + 6]) for i in range(0, len(cells), 6)])[:, :, ::-1])
    np.savez(sys.argv[2], rgb=np.array(pictures), skin=np.array(skins), person=np.array(persons), face=np.array(boxes),
             held=np.array(held), name=np.array(names))
