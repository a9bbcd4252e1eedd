"""Computers with a network of their own: this process in the middle, and a cable from it to each of them.

All of it is made of network namespaces that nobody else sees, and vanishes with this process.
"""

import ctypes
import re
import subprocess

from mounts import enter_own_mounts

CLONE_NEWNET = 0x40000000
HERE = "10.77.0.1"
FILTER = """\
table inet cable {
    chain arriving {
        type filter hook input priority 0
        iifname != "lo" numgen random mod 100 >= %d counter drop
    }
}"""


class Hosts:
    def __init__(self, names):
        if not enter_own_mounts() or ctypes.CDLL(None).unshare(CLONE_NEWNET) != 0:
            raise PermissionError("Namespaces can only be made by root.")
        self._names = names
        subprocess.run(["mkdir", "-p", "/run/netns"], check=True)
        subprocess.run(["mount", "-t", "tmpfs", "none", "/run/netns"], check=True)
        subprocess.run(["ip", "link", "set", "lo", "up"], check=True)
        for number, name in enumerate(names, 2):
            address = f"10.77.0.{number}"
            subprocess.run(["ip", "netns", "add", name], check=True)
            subprocess.run(["ip", "link", "add", name, "type", "veth", "peer", "name", "cable", "netns", name],
                           check=True)
            self._plug_in((), name, HERE, address)
            self._plug_in(self.at(name), "cable", address, HERE)
            subprocess.run([*self.at(name), "ip", "link", "set", "lo", "up"], check=True)

    @staticmethod
    def _plug_in(through, end, address, other_address):
        subprocess.run([*through, "ip", "address", "add", address, "peer", other_address, "dev", end], check=True)
        # Packets keep the size that they have on a cable, so that each loss costs no more than there.
        subprocess.run([*through, "ip", "link", "set", end, "up", "gso_max_segs", "1"], check=True)

    @staticmethod
    def at(name):
        """Returns the command that runs another one on this computer."""
        return "ip", "netns", "exec", name

    def move(self, name, address):
        """Takes a computer to another network, where it has this address."""
        subprocess.run([*self.at(name), "ip", "address", "flush", "dev", "cable"], check=True)
        self._plug_in(self.at(name), "cable", address, HERE)
        self._plug_in((), name, HERE, address)

    def lose(self, percent):
        """Loses this many of a hundred packets from now on, in both directions; 100 cuts the cables.

        Returns how many were lost since the last call.
        """
        lost = 0
        for through in (), *map(self.at, self._names):
            rules = subprocess.run([*through, "nft", "list", "ruleset"], check=True, stdout=subprocess.PIPE, text=True)
            lost += sum(map(int, re.findall(r"counter packets (\d+)", rules.stdout)))
            subprocess.run([*through, "nft", "flush", "ruleset"], check=True)
            if percent:
                subprocess.run([*through, "nft", "-f", "-"], input=FILTER % (100 - percent), text=True, check=True)
        return lost
