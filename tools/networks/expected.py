"""Writes tests/networks/outputs.txt: what the shipped networks give for the portrait's face. Two seconds."""
import cv2
import numpy as np

import points
import ravel

ROOT = points.HERE / "../.."
GREY, CAFFE, TORCH = ((128,) * 3, 1 / 256), ((104, 117, 123), 1), ((123.68, 116.78, 103.94), 0.017)
INPUTS = {"fd_net7": ((128,) * 3, 1 / 128), "fd_net8": ((103.52, 116.28, 123.675), 0.017), "fd_net3": CAFFE, "fd_net4": CAFFE,
          **{f"fd_net{k}": TORCH for k in (1, 2, 5, 6)}}

portrait = cv2.imread(str(ROOT / "data/portrait/portrait.png")).astype(np.int64)
with open(ROOT / "tests/networks/outputs.txt", "w") as file:
    for path in sorted((ROOT / "data/networks").glob("[fl][dt]_*.proto")):
        name, (mean, norm) = path.stem, INPUTS.get(path.stem, GREY)
        model = ravel.read(str(path.with_suffix("")))
        (source, _), planes, side = next(iter(model.names_in.items())), *model.layers[0].outputs[0].shape[:2]
        at = np.arange(side) * 160 // side
        face = portrait[50 + at][:, 140 + at]
        face = ((77 * face[..., 2] + 150 * face[..., 1] + 29 * face[..., 0]) >> 8)[..., None] if planes == 1 else face
        x = (face.astype(np.float32) - np.float32(mean[:planes])) * np.float32(norm)
        for output, value in ravel.run(model, **{source: x.transpose(2, 0, 1)[None]}).items():
            rows, columns = np.atleast_2d(value[0]).shape
            values = value[0][:3] if rows > 1 else value[0]
            print(name, source, side, planes, *mean, f"{norm:.9g}", output, rows, columns,
                  *(f"{v:.7g}" for v in values.reshape(-1)), file=file)
