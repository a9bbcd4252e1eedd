"""Measures how long Nautilus takes to get the emblems of 10,000 synced files.

    tools/desktop_trial --preset release --tray none /usr/bin/python3 bench/emblems.py

It is the time from the first request to the last emblem. Nautilus asks for one file at a time. So the comparison is an
extension whose thread makes one round trip to another process for each file, and adds the same emblem. Aim: at most
1.5 times as long.
"""

import os
import shutil
import socket
import statistics
import struct
import subprocess
import sys
import time
from pathlib import Path

FILES = 10_000
ROUNDS = 7
SYNCED = 2

HOME = Path(os.environ["HOME"])
BUILT = Path(__file__).resolve().parents[1] / "build/release/bin"
EXTENSIONS = HOME / ".extensions"
EXTENSION_OF = {"Norvek": BUILT / "norvek-nautilus-loader.so", "minimal": BUILT / "bench_minimal_extension.so"}
ECHO_SOCKET = HOME / "echo"


def state_of(path):
    """Asks the engine, as the icon handlers do."""
    text = f"C:\\{path}".replace("/", "\\").encode("utf-16-le")
    with socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET) as engine:
        engine.connect("halvesta_pipe{F29B02D3-BF52-4627-AF4F-F059AEFA872A}")
        engine.send(struct.pack("<BI", 0, len(text)) + text)
        return engine.recv(4096)[1]


def make_synced_files():
    folder = HOME / "Norvek/many"
    folder.mkdir()
    for number in range(FILES):
        (folder / f"{number}.txt").touch()
    os.chdir(HOME / ".config/Norvek Network/Norvek")  # the pipe's path is too long for an address
    time.sleep(5)  # until the engine has seen them all
    while state_of("Norvek/many") != SYNCED:
        time.sleep(1)
    return folder


def time_emblems(extension, folder):
    """Returns milliseconds."""
    shutil.rmtree(EXTENSIONS)
    EXTENSIONS.mkdir()
    shutil.copy(extension, EXTENSIONS)
    settings = {"LD_PRELOAD": str(BUILT / "bench_emblem_clock.so"), "NORVEK_EMBLEMS": str(FILES),
                "ECHO_SOCKET": str(ECHO_SOCKET)}
    with subprocess.Popen(["file_manager", folder], env=os.environ | settings, stdout=subprocess.PIPE,
                          stderr=subprocess.DEVNULL, text=True) as nautilus:
        for line in nautilus.stdout:
            if line.startswith("emblems"):
                subprocess.run(["nautilus", "--quit"], stderr=subprocess.DEVNULL)
                return float(line.split()[1])
    sys.exit("Nautilus has ended too early")


def main():
    folder = make_synced_files()
    server = subprocess.Popen([BUILT / "bench_echo_server", ECHO_SOCKET])
    try:
        rounds = [[time_emblems(extension, folder) for extension in EXTENSION_OF.values()] for _ in range(ROUNDS)]
    finally:
        server.terminate()
    norvek, minimal = map(statistics.median, zip(*rounds))
    print(f"{FILES} emblems: {norvek:.0f} ms; minimal extension {minimal:.0f} ms; {norvek / minimal:.2f} times as long "
          "(aim: at most 1.5)")


if __name__ == "__main__":
    main()
