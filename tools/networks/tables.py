"""Writes skin_color_lut.bin and skin_soften_weights.bin. A second."""
import numpy as np

import points

OUT = points.HERE / "../../data/tables"

# Which V counts as skin for a U, and values the library was tuned with (Y = 128, V = 120, 130 .. 240).
KNOTS = [26, 44, 60, 80, 100, 120, 138]
LOW_V = [205, 190, 173, 151.5, 135.5, 131, 140]
HIGH_V = [225, 224, 220, 207, 195, 166, 150]
TUNED = {
    60: [0, 0, 0, 0, 3, 49, 255, 255, 255, 255, 135, 0, 0],
    80: [0, 0, 8, 97, 255, 255, 255, 255, 255, 62, 0, 0, 0],
    100: [0, 5, 255, 255, 255, 255, 255, 255, 5, 0, 0, 0, 0],
    120: [2, 65, 255, 255, 255, 41, 4, 10, 1, 0, 0, 0, 0],
}


def skin_colour(u, v, narrower=0.0):
    low, high = np.interp(u, KNOTS, LOW_V) + narrower, np.interp(u, KNOTS, HIGH_V) - narrower
    d = np.maximum(low - v, v - high)
    beyond = np.maximum(np.maximum(KNOTS[0] - u, u - KNOTS[-1]), 0)
    d = np.where(beyond > 0, np.hypot(np.maximum(d, 0), beyond), d)
    value = np.where(d <= -4, 255, 255 / (1 + np.exp(np.minimum(0.55 * d, 80))))
    return np.maximum(value, 6 * np.exp(-np.maximum(d, 0) / 12))


def skin_colour_table():
    """16 bands of Y, 128 of U, 128 of V."""
    u, v = np.meshgrid(np.arange(0, 256, 2.0), np.arange(0, 256, 2.0), indexing="ij")
    us, vs = np.array(list(TUNED)), np.arange(120, 241, 10)
    missing = np.array(list(TUNED.values())) - np.floor(skin_colour(us[:, None], vs[None]))
    ui, vi = (np.clip(np.searchsorted(g, a, side="right") - 1, 0, len(g) - 2) for g, a in ((us, u), (vs, v)))
    tu, tv = (u - us[ui]) / 20, (v - vs[vi]) / 10
    inside = (tu >= 0) & (tu <= 1) & (tv >= 0) & (tv <= 1)
    tu, tv = np.clip(tu, 0, 1), np.clip(tv, 0, 1)
    correction = ((1 - tu) * ((1 - tv) * missing[ui, vi] + tv * missing[ui, vi + 1])
                  + tu * ((1 - tv) * missing[ui + 1, vi] + tv * missing[ui + 1, vi + 1])) * inside
    bands = []
    for band in range(16):
        y = band * 16 + 8
        narrower = 4.0 * (max(0, 32 - y) + max(0, y - 224)) / 16      # hardly any colour is left there
        bands.append(np.clip(np.floor(skin_colour(u, v, narrower)) + correction, 0, 255))
    return np.array(bands).astype(np.uint8)


def soften_weights():
    """Row: a pixel, column: its neighbourhood; how much of the pixel itself stays."""
    p, n = np.mgrid[0:256, 0:256].astype(np.float64)
    g = lambda x: np.where(x <= 0.5, 2 * x * x, 1 - 2 * (1 - x) ** 2)
    u = np.clip(p + 255 - 2 * n, 0, 255)
    return np.trunc(255 * (p / 255) ** 0.7 * g(g(g((p + u) / 510)))).astype(np.uint8)


if __name__ == "__main__":
    lut, weights = skin_colour_table(), soften_weights()
    for u, row in TUNED.items():
        assert list(lut[8, u // 2, 60:121:5]) == row, (u, lut[8, u // 2, 60:121:5])
    for p, row in {16: (25, 18, 1, 0), 50: (74, 40, 4, 0), 100: (131, 66, 6, 0), 128: (157, 78, 7, 0),
                   200: (215, 107, 15, 15), 255: (255, 127, 127, 127), 0: (0, 0, 0, 0)}.items():
        assert tuple(weights[p, [0, p, min(p + 32, 255), 255]]) == row, (p, row)
    assert (np.diff(weights.astype(int), axis=1) <= 0).all() and (np.diff(weights.astype(int), axis=0) >= 0).all()
    print(f"skin colours: {(lut > 0).mean():.1%} above 0, {(lut == 255).mean():.1%} at 255")
    lut.tofile(OUT / "skin_color_lut.bin")
    weights.tofile(OUT / "skin_soften_weights.bin")
