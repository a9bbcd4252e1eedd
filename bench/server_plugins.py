"""Measures what the plug-ins for other servers cost the engine: until it is logged in, and when it ends.

    /usr/bin/python3 bench/server_plugins.py build/release/bin

These are the tracker agent, the statistics, the monitor and the update control. The comparison is the engine without
them. The others have no such servers, ones that refuse every connection, and ones that never answer the reports of the
log-in. The aim is at most 10 % or 20 ms more, whichever is more.
"""

import statistics
import sys
import time
from pathlib import Path

TESTS = Path(__file__).resolve().parents[1] / "tests"
sys.path += [str(TESTS / "sync_driver"), str(TESTS / "peers")]

from running_driver import Computer, RunningDriver
from running_peers import RunningPeers

from client import RunningService

ROUNDS = 60

# The table of src/host/plugin_table.cpp without the four: class id, load delay and service of each library.
OTHER_PLUGINS = {
    "Brundle.dll": ("{86524B8D-699B-413B-997E-64AB39DF4F0E}", -1, "{82B08F8B-1ECC-4240-8A33-D2E19E51C135}"),
    "Wendle.dll": ("{8AE4BCC0-7638-4767-B1B5-C9EC6FE86AF5}", -1, "{91453857-E5CB-4C2F-B0C5-74F961850055}"),
    "Ferrant.dll": ("{F2D97D87-6BDB-4471-B1DA-732982928EDD}", -1, "{CF9EF3F6-C62D-4CD7-A5DF-9DA74392F5D7}"),
    "Halvesta.dll": ("{B15875F3-B715-4F50-AECD-B4764D5C21B5}", 2000, "{45A935AA-9822-4FA5-9DE3-579E76522C94}"),
    "Sibbet.dll": ("{B86C153E-836B-489B-A333-930A7F22A1D4}", 2000, "{FEBBC3B4-32CE-4B63-927B-95D8212DA092}"),
}


def remove_plugins(computer):
    plugins, providers = [f"count={len(OTHER_PLUGINS)}"], [f"count={len(OTHER_PLUGINS)}"]
    for number, (library, (class_id, delay, service)) in enumerate(OTHER_PLUGINS.items(), 1):
        plugins += [f"dll_{number}={library}", f"clsid_{number}={class_id}", f"load_delay_{number}={delay}"]
        providers += [f"dll_{number}={library}", f"iid_{number}={service}"]
    file = computer.programs / "i18n_config.ini"
    file.write_text("\n".join(["[com_plugin]", *plugins, "[riid2dll]", *providers, file.read_text()]))


def make_computers(service, peers, programs):
    computers = {name: Computer(service, programs) for name in ("without them", "no server", "refusing", "silent")}
    remove_plugins(computers["without them"])
    refused_port = {name: "1" for name in peers.settings if name.endswith("port")}
    computers["refusing"].add_settings(peers.settings | refused_port)
    computers["silent"].add_settings(peers.settings)
    peers.set("statistics", silent=True)
    return computers


def time_session(computer, *flags):
    """Returns the milliseconds to the log-in, and those to the end."""
    started = time.perf_counter()
    driver = RunningDriver(computer, *flags, "anna", "secret", computer.folder)
    driver.expect("result", 0)
    logged_in = time.perf_counter()
    driver.expect("status", 0, 0)  # so that no scan is under way
    quitting = time.perf_counter()
    driver.say("quit")
    driver.process.wait()
    ended = time.perf_counter()
    driver.close()
    return (logged_in - started) * 1000, (ended - quitting) * 1000


def measure(computers):
    for computer in computers.values():
        time_session(computer, "--register")
    rounds = [[time_session(computer) for computer in computers.values()] for _ in range(ROUNDS)]
    starts, ends = ([statistics.median(times) for times in zip(*([session[i] for session in each] for each in rounds))]
                    for i in (0, 1))
    for name, start, end in zip(computers, starts, ends):
        print(f"{name}: log-in after {start:.1f} ms ({start - starts[0]:+.1f}), "
              f"end after {end:.1f} ms ({end - ends[0]:+.1f})")


def main():
    service, peers = RunningService(), RunningPeers()
    computers = make_computers(service, peers, sys.argv[1])
    try:
        measure(computers)
    finally:
        for each in *computers.values(), peers, service:
            each.close()


if __name__ == "__main__":
    main()
