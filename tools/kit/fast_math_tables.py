"""Writes data/tables/fast_math.bin, the tables under src/kit/fast_math.cpp. Made once: sin and exp differ between C
libraries, and the library must not."""
import math
import pathlib
import struct

OUT = pathlib.Path(__file__).parent / "../../data/tables/fast_math.bin"


def six_decimals(values):
    return [float("%.6f" % v) for v in values]


def single(v):
    return struct.unpack("f", struct.pack("f", v))[0]


exp_whole = [1.0]
while len(exp_whole) < 89:
    exp_whole.append(single(exp_whole[-1] * math.e))

tables = {  # in the order of the file
    "exp(i)": six_decimals(exp_whole),
    "exp(i / 4096)": six_decimals(single(math.exp(i / 4096)) for i in range(4097)),
    "exp(i / 2^20)": six_decimals(single(math.exp(i / 1048576)) for i in range(257)),
    "log(1 + i / 4096)": six_decimals(math.log(1 + i / 4096) for i in range(4097)),
    "log(1 + i / 2^22)": six_decimals(math.log(1 + i / 4194304) for i in range(1025)),
}
sines = [math.floor(1024 * math.sin(math.radians(i / 4))) for i in range(361)]

assert sines[120] == 511 and sines[180] == 724 and sines[360] == 1024
assert tables["exp(i)"][88] == 1.6516364689602267e38 and tables["exp(i)"][10] == 22026.464844
assert tables["exp(i / 4096)"][38] == 1.00932 and tables["exp(i / 4096)"][4096] == 2.718282

with open(OUT, "wb") as file:
    for values in tables.values():
        file.write(struct.pack("<%dd" % len(values), *values))
    file.write(struct.pack("<%dH" % len(sines), *sines))
