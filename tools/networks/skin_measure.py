"""How well a skin network's mask agrees with checked ones, on people never seen in training: one row a group.

usage: skin_measure.py LABELS PORTRAIT SKIN [STEM]     half a minute; STEM: the shipped network if not named
"""
import pickle
import sys
from pathlib import Path

import cv2
import numpy as np

import points
import ravel
from skin_scenes import FRAME, SKIN, UNKNOWN


def to_input(rgb):
    """Planes blue, green, red, minus 128."""
    return rgb[..., ::-1].transpose(2, 0, 1).astype(np.float32) - 128


def wide(rgb, label):
    """In the middle of a 16:9 photo, so that the person comes out narrow."""
    side = int(rgb.shape[0] * 0.39)
    return (cv2.copyMakeBorder(rgb, 0, 0, side, side, cv2.BORDER_REFLECT),
            cv2.copyMakeBorder(label, 0, 0, side, side, cv2.BORDER_CONSTANT, value=UNKNOWN))


def far(rgb, label, scene):
    """A quarter as wide, before a scene without people."""
    h, w = label.shape
    out, where = cv2.resize(scene, (4 * w, 4 * h)), np.zeros((4 * h, 4 * w), np.uint8)
    out[2 * h:3 * h, w:2 * w], where[2 * h:3 * h, w:2 * w] = rgb, label
    return out, where


def cases(known, portrait, skin):
    """{group: [(512 x 512 picture, label)]}"""
    def square(rgb, label):
        return (cv2.resize(rgb, (FRAME, FRAME), interpolation=cv2.INTER_NEAREST if len(rgb) > FRAME else cv2.INTER_LINEAR),
                cv2.resize(label, (FRAME, FRAME), interpolation=cv2.INTER_NEAREST))
    out = {name: [] for name in ("light", "medium", "dark", "16:9", "far", "drawn", "hands", "portrait")}
    held = [one for one in known if one["held"]]
    empty = [one["rgb"] for one in held if not (one["skin"] == SKIN).any()]
    for i, one in enumerate(held):
        pair = one["rgb"], one["skin"]
        if "face" not in one:
            if (one["skin"] == SKIN).any():
                out["hands"].append(square(*pair))
            continue
        if one["name"].startswith("drawn"):
            out["drawn"].append(square(*pair))
            continue
        out[one["tone"]].append(square(*pair))
        out["16:9"].append(square(*wide(*pair)))
        out["far"].append(square(*far(*pair, empty[i % len(empty)])))
    out["portrait"].append((cv2.imread(portrait)[:, :, ::-1], (cv2.imread(skin, 0) > 127).astype(np.uint8)))
    return out


def masks(model, pictures):
    for rgb in pictures:
        out = ravel.run(model, data=to_input(rgb)[None])["clftopout"][0]
        yield out[1] >= out[0]


def agreement(found, label):
    found, skin = found & (label != UNKNOWN), label == SKIN
    return (found & skin).sum() / max((found | skin).sum(), 1)


def groups(model, cases):
    return {name: [agreement(found, label) for found, (_, label) in zip(masks(model, (rgb for rgb, _ in pairs)), pairs)]
            for name, pairs in cases.items()}


if __name__ == "__main__":
    known, rest = pickle.loads(Path(sys.argv[1]).read_bytes()), sys.argv[2:]
    model = ravel.read(rest[2] if len(rest) > 2 else str(points.HERE / "../../data/networks/skin_seg"), ravel.GPU)
    for name, values in groups(model, cases(known, *rest[:2])).items():
        print(f"{name:10} {len(values):3} pictures  mean {np.mean(values):.3f}  least {min(values):.3f}")
