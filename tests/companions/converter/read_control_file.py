"""Prints the records of a task's control file, one on each line, and fails if the file is not whole.

It shares nothing with the converter: it stands for the media player.
"""

import struct
import sys

NUMBERS_16 = {17: "protocol", 18: "status", 19: "priority", 20: "hidden", 23: "paramdir"}
NUMBERS_32 = {21: "peers", 22: "seeds"}
TEXTS = {24: "url", 25: "bitfield", 26: "filepath"}
FILE_PATH = 26

with open(sys.argv[1], "rb") as file:
    content = file.read()

zero, header_size, one, size = struct.unpack(">HBHH", content[:7])
assert (zero, header_size, one, size) == (0, 7, 1, len(content) - 7), "wrong header"

position = 7
while position < len(content):
    length, record = struct.unpack(">HB", content[position:position + 3])
    data = content[position + 3:position + 3 + length]
    assert len(data) == length, "a record is cut short"
    end = position + 3 + length
    if record == FILE_PATH:
        rest = content[end:position + 1024]
        end = position + 1024
        assert len(content) >= end and not rest.strip(b"\0"), "wrong record of the file path"
    if record in NUMBERS_16:
        print(NUMBERS_16[record], *struct.unpack(">H", data))
    elif record in NUMBERS_32:
        print(NUMBERS_32[record], *struct.unpack(">I", data))
    else:
        print(TEXTS[record], data.decode("gbk"))
    position = end
