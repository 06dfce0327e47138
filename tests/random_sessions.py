#!/usr/bin/env python3
"""random_sessions.py HOST [FIRST COUNT]: long sessions that enter, edit, solve and report one model after another.
The text is what the same edits make of it here, and nothing of an earlier step shows: a session that begins with
this text and these options prints the same."""

import difflib
import random
import re
import subprocess
import sys
import tempfile
from pathlib import Path

NAMES = ["X", "Y", "COST", "Q1"]
OPTIONS = {"NONNEG": [0, 1], "SUBOUT": [0, 1, 2, 3], "DUALCO": [0, 1, 2], "PRECIS": [4, 7, 12],
           "LINLEN": [85, 100, 800], "SOLVEL": [0, 1, 2, 3], "REDUCE": [0, 2], "TERSEO": [0, 1], "NOSUCH": [1]}
REPORTS = ["GO", "SOLU", "NONZ X*", "SOLU 'Head' Y", "SOLU ROW%1", "GEN", "STATS", "PICTURE", "DUAL", "VECTOR", "RANGE",
           "DEBUG", "LISTFIX", "SHOWNL", "LOOK ALL", "HELP SET"]
MARK = "UNKNOWN"
PASSING = r"(Elapsed runtime seconds|Total solver iterations|Extended solver steps): +\S+"


def statements(pick):
    def terms():
        return " + ".join(f"{pick.choice([1, 2, 0.5, 10])}*{name}" for name in pick.sample(NAMES, pick.randint(1, 3)))

    yield pick.choice(["MAX = ", "[GAIN] MIN = ", "TITLE A plan; MAX = "]) + terms() + pick.choice([";", " - 2.5;"])
    for row in range(pick.randint(1, 4)):
        yield pick.choice(["", f"[ROW_{row}] "]) + terms() + pick.choice([" <= ", " >= ", " = "]) + f"{row * 7};"
    yield " ".join(f"{name} <= {pick.randint(1, 30)};" for name in NAMES)
    yield pick.choice(["@GIN(X);", "@BND(-5, Y, 9.5);", "@SEMIC(2, COST, 4);", "@FREE(Q1);", "! Nothing more;", "A MISTAKE;"])


class Session:
    """What was typed, and what the model's text must be."""

    def __init__(self, pick):
        self.pick, self.text, self.typed, self.expected = pick, [], [], []
        self.options, self.begin = [], 0  # the last model begins at this place in what was typed

    def step(self):
        pick = self.pick
        kind = pick.choice(["enter", "alter", "delete", "extend", "option"] + 5 * ["report"]) if self.text else "enter"
        getattr(self, kind)()
        self.typed.append("LOOK ALL")
        self.expected.append((len(self.typed) - 1, list(self.text)))

    def enter(self):
        self.begin = len(self.typed)
        self.text = list(statements(self.pick))
        self.typed.append("\n".join(["MODEL:", *self.text, "END"]))

    def extend(self):
        more = list(statements(self.pick))[1:]
        self.text += more
        self.typed.append("\n".join(["EXTEND", *more, "END"]))

    def lines(self):
        first = self.pick.randint(1, len(self.text))
        last = self.pick.randint(first, len(self.text))
        return first - 1, last, self.pick.choice([f"{first},{last}", f"{first} {last}"])

    def delete(self):
        first, last, lines = self.lines()
        del self.text[first:last]
        self.typed.append(f"DELETE {lines}")

    def alter(self):
        first, last, lines = self.lines()
        old = self.pick.choice(["x", "<=", "2", "cost", "GIN", "ROW"])
        new = self.pick.choice(["Y", ">=", "3", "Cost", " "])
        change = re.compile(re.escape(old), re.I)
        self.text[first:last] = [change.sub(new, line) for line in self.text[first:last]]
        self.typed.append(self.pick.choice([f"ALTER {lines} '{old}'{new}'", f'ALT\n{lines}\n"{old}"{new}"']))

    def option(self):
        name = self.pick.choice(list(OPTIONS))
        self.options.append((len(self.typed), f"SET {name} {self.pick.choice(OPTIONS[name])}\n"))
        self.typed.append(self.options[-1][1])

    def report(self):
        self.typed.append(self.pick.choice(REPORTS))


def play(host, typed):
    """What each of them prints."""
    with tempfile.TemporaryDirectory() as folder:
        script = "".join(f"{command}\n{MARK}\n" for command in ["", *typed])
        printed = subprocess.run([Path(host).resolve()], cwd=folder, input=script, capture_output=True, text=True,
                                 timeout=60, check=False).stdout
    parts = re.split(rf" \[Error Code:  117\]\n \n  Invalid command: {MARK} *\n.*\n", re.sub(PASSING, r"\1", printed))
    return [[line.rstrip() for line in part.splitlines() if line.strip()] for part in parts[1:-1]]


def check(host, pick):
    session = Session(pick)
    for _ in range(30):
        session.step()
    printed = play(host, session.typed)
    if len(printed) != len(session.typed):
        return f"{len(printed)} answers to {len(session.typed)} commands"
    for place, text in session.expected:
        listed = [re.sub(r"^ *\d+\]", "", line).strip() for line in printed[place]]
        if text and listed != [line.strip() for line in text]:
            return "\n".join(["The text is", *listed, "and not", *text])
    earlier = [option for place, option in session.options if place < session.begin]
    fresh = play(host, earlier + session.typed[session.begin:])[len(earlier):]
    for command, now, then in zip(session.typed[session.begin:], printed[session.begin:], fresh):
        if now != then:
            return "\n".join([command, *difflib.unified_diff(then, now, "a fresh session", "this one", lineterm="")])
    return None


def main(host, first=1, count=60):
    for number in range(int(first), int(first) + int(count)):
        if wrong := check(host, random.Random(number)):
            sys.exit(f"Session {number}: {wrong}")


if __name__ == "__main__":
    main(*sys.argv[1:])
