"""How good the shipped files are, on people never seen in training. Prints one table; three minutes.

usage: measure.py FACES SCENES PORTRAIT [--offsets]
FACES holds folders male and female, SCENES photos without faces; --offsets prints the mean errors
that convert.py takes out.
"""
import sys
from pathlib import Path

import cv2
import numpy as np

import attributes
import faces
import library
import people
import points

FRAME = 640


def scene(random, photo, mesh, background, size, quarter=0, roll=0.0):
    """The photo on a background, its face `size` of the frame, turned; and where the mesh went."""
    box = 0.5 * np.linalg.norm(mesh[10] - mesh[152]) + 0.5 * np.linalg.norm(mesh[234] - mesh[454])
    k, a = size * FRAME / box, np.deg2rad(roll)
    middle = (mesh[10] + mesh[152]) / 2
    margin = min(size * 0.62, 0.5)
    goal = random.uniform(margin, 1 - margin, 2) * FRAME if margin < 0.5 else np.full(2, FRAME / 2)
    turn = k * np.array([[np.cos(a), -np.sin(a)], [np.sin(a), np.cos(a)]])
    m = np.concatenate([turn, (goal - turn @ middle)[:, None]], 1)
    frame = cv2.resize(background, (FRAME, FRAME))
    small = cv2.GaussianBlur(photo, (0, 0), 0.35 / k) if k < 0.7 else photo
    fade = np.zeros(photo.shape[:2], np.float32)
    fade[2:-2, 2:-2] = 1
    over = cv2.warpAffine(small, m, (FRAME, FRAME), flags=cv2.INTER_CUBIC)
    cover = cv2.warpAffine(fade, m, (FRAME, FRAME))[..., None]
    frame = (frame * (1 - cover) + over * cover).astype(np.uint8)
    at = faces.apply(m, mesh)
    for _ in range(quarter):
        frame, at = np.rot90(frame), np.stack([at[:, 1], FRAME - 1 - at[:, 0]], 1)
    return np.ascontiguousarray(frame), at


def hit(found, at):
    """The detection whose box holds the face's nose and fits its size."""
    size = np.linalg.norm(at[10] - at[152])
    for f in found:
        side = f[2] - f[0]
        if f[0] < at[4, 0] < f[2] and f[1] < at[4, 1] < f[3] and 0.5 < side / size < 1.8:
            return f
    return None


def eye_distance(p):
    return np.linalg.norm(p[77:101].mean(0) - p[101:125].mean(0))


def error_in(p, truth):
    """In hundredths of the eye distance, for each of the 154 points handed out."""
    return np.linalg.norm(points.pick_154(p) - points.pick_154(truth), axis=1) / eye_distance(truth) * 100


def people_in(folder, held_out=True):
    known = []
    for frame, mesh, gender, path in people.load(folder, held_out):
        rgb = np.ascontiguousarray(cv2.imread(path)[:, :, ::-1])
        known.append((rgb, faces.mesh(rgb, average=8)[0], gender, frame))
    return known


def main(folder, scenes, portrait):
    random = np.random.default_rng(11)
    backgrounds = [np.ascontiguousarray(cv2.imread(str(p))[:, :, ::-1]) for p in sorted(Path(scenes).glob("*-500.jpg"))]
    known = people_in(folder)
    rgb = np.ascontiguousarray(cv2.imread(portrait)[:, :, ::-1])
    known.append((rgb, faces.mesh(rgb, average=8)[0], 1, None))
    print(f"{len(known)} people")

    def row(name, value, goal):
        print(f"{name:58} {value:>22}   {goal}", flush=True)

    shapes, errors, offsets = points.matrix(), [], []
    for quarter, sizes in ((0, (0.08, 0.1, 0.13, 0.2, 0.3, 0.45, 0.6, 0.8)), (1, (0.15, 0.3, 0.6)), (2, (0.15, 0.3, 0.6)), (3, (0.15, 0.3, 0.6))):
        for size in sizes:
            seen, right, n = 0, 0, 0
            for photo, mesh, _, _ in known:
                for _ in range(2):
                    picture, at = scene(random, photo, mesh, backgrounds[random.integers(len(backgrounds))], size,
                                        quarter, random.uniform(-25, 25))
                    f, n = hit(library.detect(picture), at), n + 1
                    seen += f is not None
                    right += f is not None and f[5] == quarter + 1
                    if f is not None and f[5] == quarter + 1 and size >= 0.13:
                        p, score = library.landmarks(picture, f)
                        truth = points.from_mesh(at, shapes)
                        errors.append(error_in(p, truth))
                        if quarter == 0:
                            offsets.append((p - truth) / eye_distance(truth))
            row(f"faces found: {size:.0%} of the frame, turned by {90 * quarter}", f"{seen / n:.0%}, {right / n:.0%} right way", "100%")
    false = sum(len(library.detect(b[y:y + 250, x:x + 250])) for b in backgrounds for y in (0, 80) for x in (0, 125, 250))
    row(f"faces found in {6 * len(backgrounds)} scenes without one", str(false), "0")
    errors = np.array(errors)
    row("landmarks off, median (hundredths of the eye distance)", f"{np.median(errors):.2f}", "2.5")
    parts = dict(contour=(0, 37), brows=(37, 57), eyes=(57, 81), nose=(81, 93), mouth=(93, 113), pupils=(120, 122), irises=(122, 154))
    for name, (a, b) in parts.items():
        row(f"  {name}", f"{np.median(errors[:, a:b]):.2f}", "")
    if "--offsets" in sys.argv:
        o = np.array(offsets)
        print("mean offset, all:", np.median(o[:, :188], (0, 1)) * 100, "pupils:", np.median(o[:, 188:190], 0) * 100)
    marked = np.loadtxt(points.HERE / "../../tests/face/portrait-154.csv", delimiter=",", skiprows=1)[:, 1:] \
        if (points.HERE / "../../tests/face/portrait-154.csv").exists() else None
    if marked is not None:
        p, _ = library.landmarks(rgb, library.detect(rgb)[0])
        off = np.linalg.norm(points.pick_154(p) - marked, axis=1) / eye_distance(p) * 100
        row("portrait against points checked by eye, median", f"{np.median(off):.2f}", "2.5")
    if Path(str(library.NETS / "face_attr.proto")).exists():
        import attributes_train as train
        crops = np.stack([train.plain_crop(k[3]) for k in known if k[3] is not None])
        gender, groups, years = attributes.run(attributes.read(str(library.NETS / "face_attr")), crops)
        ages = [attributes.reported_age(g, y) for g, y in zip(groups, years)]
        row("gender right", f"{np.mean(gender.argmax(1) == [k[2] for k in known if k[3] is not None]):.0%}", "85%")
        row("ages reported", f"{min(ages)} to {max(ages)}", "above 4")


if __name__ == "__main__":
    main(*[a for a in sys.argv[1:] if a[0] != "-"])
