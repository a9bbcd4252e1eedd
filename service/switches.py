"""Switches for tests: the accounts' quota, and injected faults.

One switch a line:

    quota BYTES                       of every account
    WHAT error RESULT [xTIMES]        is answered with this result, and not carried out
    WHAT delay MILLISECONDS [xTIMES]  waits before it is carried out
    WHAT late MILLISECONDS [xTIMES]   is carried out at once, which is logged, and its answer is held back
    WHAT held [xTIMES]                is the same, until the switches are set again
    WHAT drop [xTIMES]                the connection closes, and nothing is carried out
    ping old [xTIMES]                 is answered as if the service had been restored from an older copy
    WHAT cut BYTES [xTIMES]           it is carried out, but the connection closes after so much of the answer's body

Without a number of times a switch stays on. WHAT is "any", or one of:
"""

import threading

POINTS = (
    "getstring", "login", "authcode", "ping", "update", "commit", "check",  # commands; "old" is only for a ping
    "entry",  # each entry of a commit: only "error"
    "upload", "download", "register", "activation",  # requests beside the commands
    "keep_alive", "notice")  # datagrams: only "drop"
NEEDS_NUMBER = {"error": True, "delay": True, "late": True, "held": False, "drop": False, "cut": True, "old": False}


class Switches:
    def __init__(self, quota):
        self._lock = threading.Lock()
        self._rules = []  # of [point, kind, number, times left or None]
        self.set_again = threading.Event()  # is replaced each time
        self.quota = quota

    def set(self, lines):
        """Replaces all earlier switches with these; the quota stays unless a line sets it."""
        quota, rules = self.quota, []
        for line in filter(None, map(str.strip, lines)):
            try:
                words = line.split()
                if words[0] == "quota":
                    quota = int(words[1])
                else:
                    rules.append(self._parse(words))
            except (ValueError, IndexError, KeyError) as error:
                raise ValueError(f"no such switch: {line}") from error
        with self._lock:
            self.quota, self._rules = quota, rules
            self.set_again.set()
            self.set_again = threading.Event()

    @staticmethod
    def _parse(words):
        times = int(words.pop()[1:]) if words[-1].startswith("x") else None
        point, kind, *numbers = words
        if point not in (*POINTS, "any") or len(numbers) != NEEDS_NUMBER[kind]:
            raise ValueError
        return [point, kind, int(numbers[0]) if numbers else 0, times]

    def take(self, point, kind):
        """Returns the number of the first such switch that is on, or None."""
        with self._lock:
            for rule in self._rules:
                if rule[0] in (point, "any") and rule[1] == kind and rule[3] != 0:
                    if rule[3] is not None:
                        rule[3] -= 1
                    return rule[2]
        return None
