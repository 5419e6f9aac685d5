#!/usr/bin/env python3
"""Writes a complete model buffer for SetModel: the weights of the whole-portrait retouch and the skin gloss's texture.

usage: model_buffer.py OUT

`data/model/portrait.param` alone is a valid buffer, too; the gloss then has no texture. 128 is neutral there.
"""
import random
import sys
from pathlib import Path

WEIGHTS, WIDTH, HEIGHT, PLANES = 58494092, 2448, 3264, 3    # as in src/engine/model_buffer.h

weights = (Path(__file__).parent.parent / "data/model/portrait.param").read_bytes()
noise = random.Random(7)
table = bytes(min(max(round(noise.gauss(128, 12)), 0), 255) for _ in range(65536))
with open(sys.argv[1], "wb") as out:
    out.write(weights.ljust(WEIGHTS, b"\0"))
    for _ in range(PLANES):
        for _ in range(HEIGHT):
            at = noise.randrange(65536 - WIDTH)
            out.write(table[at:at + WIDTH])
