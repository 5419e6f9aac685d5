"""How good the shipped files are, on people never seen in training. Prints one table; four minutes.

usage: measure.py TOOL FACES SCENES [PACKAGES [PHOTOS]]
TOOL is the built program tools/faces, FACES comes from gather.py, SCENES photos without faces. PACKAGES is the folder
with the unpacked packages of other_faces.csv, each named as in its first column (only the part behind a slash): people of
other photographers, who never train anything. PHOTOS is the folder that skin_outlines.txt speaks of: with it come rows for
covered faces and, as these draw heads too, for bent ones (HEAD_MODEL as in head.py).
"""
import csv
import json
import subprocess
import sys
import tempfile
from pathlib import Path

import cv2
import numpy as np

import covers
import faces
import head
import library
import parts_data
import people
import points
import truth
from skin_labels import WITH_FACE

FRAME = 640


def scene(random, photo, mesh, background, size, quarter=0, roll=0.0):
    """The photo on a background, its face `size` of the frame, turned; and where mesh and points went."""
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


def look(tool, pictures):
    """What the library sees in each picture."""
    with tempfile.TemporaryDirectory() as folder:
        paths = [f"{folder}/{i}.png" for i in range(len(pictures))]
        for path, rgb in zip(paths, pictures):
            cv2.imwrite(path, rgb[:, :, ::-1], [cv2.IMWRITE_PNG_COMPRESSION, 1])
        text = subprocess.run([tool, *paths, "--json", "-", "--detector"], capture_output=True, text=True, check=True).stdout
    return json.loads(text)


def hit(found, at):
    """The face whose box holds the true nose and fits its size."""
    size = np.linalg.norm(at[10] - at[152])
    for f in found:
        left, top, right, bottom = f["box"]
        if left < at[4, 0] < right and top < at[4, 1] < bottom and 0.5 < (right - left) / size < 1.8:
            return f
    return None


def group(random, known):
    """Nine photos as one picture, and their meshes."""
    side, rows, meshes = FRAME // 3, [], []
    for i, k in enumerate(random.permutation(len(known))[:9]):
        rgb, mesh, _ = known[k]
        rows.append(cv2.resize(rgb, (side, side), interpolation=cv2.INTER_AREA))
        meshes.append(mesh * side / rgb.shape[1::-1] + np.array([i % 3, i // 3]) * side)
    return np.vstack([np.hstack(rows[i:i + 3]) for i in (0, 3, 6)]), meshes


def texture(random):
    """Coarse noise, half the time with ellipses on it."""
    n = int(random.choice([8, 16, 32, 64, 128]))
    picture = cv2.resize(random.integers(0, 255, (n, n, 3)).astype(np.uint8), (400, 400), interpolation=int(random.integers(3)))
    for _ in range(random.choice([0, 20])):
        middle, axes = random.integers(0, 400, 2).tolist(), random.integers(4, 100, 2).tolist()
        cv2.ellipse(picture, middle, axes, int(random.integers(180)), 0, 360, random.integers(0, 255, 3).tolist(), -1)
    return picture


def painted_over(rgb, colour):
    """A portrait without its face, each way up."""
    mesh = faces.mesh(rgb)[0]
    picture = cv2.fillConvexPoly(rgb.copy(), cv2.convexHull(mesh.astype(np.int32)), colour)
    return [np.ascontiguousarray(np.rot90(picture, turn)) for turn in range(4)]


def eye_distance(p):
    return np.linalg.norm(p[77:101].mean(0) - p[101:125].mean(0))


PARTS = dict(contour=(0, 37), brows=(37, 57), eyes=(57, 81), nose=(81, 93), mouth=(93, 113), pupils=(120, 122))
SIZES = {0: (0.08, 0.1, 0.13, 0.2, 0.3, 0.45, 0.6, 0.8), 1: (0.15, 0.3, 0.6), 2: (0.15, 0.3, 0.6), 3: (0.15, 0.3, 0.6)}


def strangers(tool, packages):
    """Genders of other_faces.csv, and how many of its dark glasses count as hidden eyes."""
    listed = list(csv.DictReader(open(points.HERE / "other_faces.csv")))
    right = hidden = 0
    for one in listed:
        photo = Path(packages) / one["package"].split("/")[-1] / one["file"]
        rgb = np.ascontiguousarray(cv2.imread(str(photo))[:, :, ::-1])
        x, y = float(one["x"]) / 100 * rgb.shape[1], float(one["y"]) / 100 * rgb.shape[0]
        for f in look(tool, [rgb])[0]["faces"]:
            left, top, right_edge, bottom = f["box"]
            if left < x < right_edge and top < y < bottom:
                right += f["gender"] == (one["gender"] == "female")
                if one["covered"] == "eyes":
                    hidden += np.array(f["points"])[77:125, 2].mean() > 0.8
                break
    row("gender right, people of other photographers", f"{right} of {len(listed)}", "35")
    row("  dark glasses whose eyes count as hidden", f"{hidden} of {sum(o['covered'] == 'eyes' for o in listed)}", "3")


def hidden_points(tool, known, backgrounds, photos):
    """Ten held-out covers before everybody: who is found, and which points count as hidden; and nothing before them."""
    random, limbs = np.random.default_rng(12), covers.limbs(points.HERE / "skin_outlines.txt", photos, WITH_FACE)[3::4]
    things, cases = [library.to_grey(b) for b in backgrounds[3::4]], []
    for rgb, mesh, _ in known:
        for k in range(12):
            seen, p = rgb.copy(), mesh[468:]
            hidden = covers.in_colour(random, seen, p, things, limbs) if k < 10 else np.zeros(rgb.shape[:2], np.float32)
            frame, at = scene(random, seen, mesh, backgrounds[random.integers(len(backgrounds))], 0.4, 0, random.uniform(-15, 15))
            cases.append((frame, at, covers.labels(hidden, p), k < 10))
    found = [hit(seen["faces"], c[1]) for c, seen in zip(cases, look(tool, [c[0] for c in cases]))]
    row("covered faces found", f"{np.mean([f is not None for f, c in zip(found, cases) if c[3]]):.1%}", "97%")
    said = [(np.array(f["points"])[:, 2], *c[2:]) for f, c in zip(found, cases) if f is not None]
    score, label = (np.concatenate([s[i] for s in said if s[2]]) for i in (0, 1))
    row("  hidden points called hidden, visible ones", f"{np.mean(score[label == 1] > 0.5):.0%}, {np.mean(score[label == 0] > 0.5):.1%}",
        "80%, 2%")
    off = sum(s[0][a:b].mean() > 0.8 for s in said if not s[2] for a, b in ((0, 37), (37, 77), (77, 125), (125, 148), (148, 188)))
    row("  parts of uncovered faces called hidden", str(off), "0")


def too_low(tool, name, pictures, goal=""):
    """How much too low chin and lips lie. pictures: each with its true points."""
    off = []
    for (_, true), seen in zip(pictures, look(tool, [rgb for rgb, _ in pictures])):
        for f in seen["faces"][:1]:
            low = (np.array(f["points"])[:, 1] - true[:, 1]) / eye_distance(true) * 100
            off.append((low[18], low[148:188].mean()))
    row(f"{name} degrees down: chin, lips too low ({len(off)} found)", "{:.0f}, {:.0f}".format(*np.median(off, 0)), goal)


def bent_heads(tool, folder, count=24):
    """Drawn heads that bend down, and photographed people whose heads are bent afterwards."""
    random, drawn = np.random.default_rng(13), parts_data.Drawn()
    for angle in (25, 35):
        heads = [drawn.picture(random, drawn.model.shape(random, 0.7), head.turn(0, -angle, 0))[:2] for _ in range(count)]
        too_low(tool, f"heads {angle}", heads, "10, 3" if angle == 35 else "")
    known = [parts_data.taught(p) for p in people.load(folder, True, parts_data.SIDE)]
    parts_data.learn_depth(known)
    for angle in (25, 35):
        too_low(tool, f"people {angle}", [parts_data.bent(p[0], p[4][0], truth.lay(*p[4]), 0, -angle, 0.8) for p in known])


def row(name, value, goal=""):
    print(f"{name:58} {value:>22}   {goal}", flush=True)


def main(tool, folder, scenes, packages=None, photos=None):
    random = np.random.default_rng(11)
    backgrounds = [np.ascontiguousarray(cv2.imread(str(p))[:, :, ::-1]) for p in sorted(Path(scenes).glob("*-500.jpg"))]
    known = []
    for _, _, gender, path in people.load(folder, held_out=True):
        rgb = np.ascontiguousarray(cv2.imread(path)[:, :, ::-1])
        mesh = faces.mesh(rgb, average=8)[0]
        known.append((rgb, np.concatenate([mesh, truth.of_photo(rgb, mesh)]), gender))
    row("people never seen in training", str(len(known)))

    errors, ages, genders = [], [], []
    for quarter, sizes in SIZES.items():
        for size in sizes:
            cases = [(*scene(random, rgb, mesh, backgrounds[random.integers(len(backgrounds))], size, quarter,
                             random.uniform(-25, 25)), gender) for rgb, mesh, gender in known for _ in range(4)]
            hits = 0
            for (_, at, gender), seen in zip(cases, look(tool, [c[0] for c in cases])):
                f = hit(seen["faces"], at)
                if f is None:
                    continue
                p, true = np.array(f["points"])[:, :2], at[468:]
                off = np.linalg.norm(points.pick_154(p) - points.pick_154(true), axis=1) / eye_distance(true) * 100
                hits += np.median(off) < 15          # the right way up, too
                if size >= 0.13:
                    errors.append(off)
                    ages.append(f["age"])
                    genders.append(f["gender"] == gender)
            row(f"faces found: {size:.0%} of the frame, turned by {90 * quarter}", f"{hits / len(cases):.0%}", "100%")
    groups = [group(random, known) for _ in range(20)]
    seen = look(tool, [g[0] for g in groups])
    hits = [hit(s["faces"], at) is not None for (_, meshes), s in zip(groups, seen) for at in meshes]
    row("faces found in groups of nine", f"{np.mean(hits):.0%}", "100%")
    crops = [b[y:y + 250, x:x + 250] for b in backgrounds for y in (0, 80) for x in (0, 125, 250)]
    portrait = np.ascontiguousarray(cv2.imread(str(points.HERE / "../../data/portrait/portrait.png"))[:, :, ::-1])
    painted = [p for colour in ((190, 140, 120), (128, 128, 128), (0, 0, 0)) for p in painted_over(portrait, colour)]
    for name, pictures in (("scenes", crops + backgrounds), ("drawn textures", [texture(random) for _ in range(60)]),
                           ("portraits with the face painted over", painted)):
        row(f"faces found in {len(pictures)} {name}", str(sum(len(s["faces"]) for s in look(tool, pictures))), "0")
    errors = np.array(errors)
    row("landmarks off, median (hundredths of the eye distance)", f"{np.median(errors):.2f}", "2.5")
    for name, (a, b) in PARTS.items():
        row(f"  {name}", f"{np.median(errors[:, a:b]):.2f}")
    row("gender right", f"{np.mean(genders):.0%}", "85%")
    row("ages", f"{min(ages)} to {max(ages)}", "above 4")
    if packages:
        strangers(tool, packages)
    if photos:
        hidden_points(tool, known, backgrounds, photos)
        bent_heads(tool, folder)


if __name__ == "__main__":
    main(*sys.argv[1:])
