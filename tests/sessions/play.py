#!/usr/bin/env python3
"""play.py HOST SESSION: plays a console session and compares what it prints.

A session file is the session as one would see it:

    # Comment lines at the top say what the session shows.
    > GO                        typed
      Compiling model ...       printed
    ...                         any lines, or none
      Iterations:      <n>      a number, with the blanks before it
      Name: <*>                 any text

Blanks at line ends and empty lines at the very end don't count. Lines that begin with "==" open further sections:

    == file NAME                a file that lies in the session's folder; after its name "with CR LF" or
                                "that all may write" is possible
    == run ARGUMENTS            runs the host with arguments; without this line nothing but typing happens
    == written NAME             what the session leaves in a file
    == exit CODE                the host's exit code, 0 when not given
"""

import difflib
import os
import re
import subprocess
import sys
import tempfile
from pathlib import Path

MARKS = {"<n>": r"\s*[-+]?(?:\d+\.?\d*|\.\d+)(?:[Ee][-+]?\d+)?", "<*>": ".*"}


def pattern(line):
    """The expected line as a regular expression."""
    return "".join(MARKS.get(part.strip()) or re.escape(part) for part in re.split(r"(\s*<n>|<\*>)", line))


def accepts(expected, actual):
    reached = {0}  # numbers of actual lines that the expected ones so far may stand for
    for line in expected:
        if line == "...":
            reached = set(range(min(reached), len(actual) + 1))
        else:
            same = re.compile(pattern(line))
            reached = {i + 1 for i in reached if i < len(actual) and same.fullmatch(actual[i])}
        if not reached:
            return False
    return len(actual) in reached


def difference(expected, actual):
    """The whole output, with "-" before lines that are missing and "+" before those that shouldn't be there."""
    shown = [next((a for a in actual if re.fullmatch(pattern(e), a)), e) for e in expected]
    for _, i, i_end, j, j_end in difflib.SequenceMatcher(None, shown, actual, autojunk=False).get_opcodes():
        if shown[i:i_end] == ["..."]:
            yield "  ..."
        elif shown[i:i_end] == actual[j:j_end]:
            yield from ("  " + line for line in actual[j:j_end])
        else:
            yield from ("- " + line for line in shown[i:i_end] if line != "...")
            yield from ("+ " + line for line in actual[j:j_end])


def lines_of(text):
    return [line.rstrip() for line in text.rstrip().splitlines()]


def read_session(path):
    lines = lines_of(path.read_text())
    while lines and lines[0].startswith("#"):
        del lines[0]
    sections = [("transcript", "", [])]
    for line in lines:
        if line.startswith("== "):
            kind, _, rest = line[3:].partition(" ")
            sections.append((kind, rest, []))
        else:
            sections[-1][2].append(line)
    return sections


def play(host, path):
    typed, printed, arguments, files, shared, written, exit_code = [], [], [], {}, [], {}, 0
    for kind, rest, lines in read_session(path):
        if kind in ("transcript", "run"):
            arguments += rest.split()
            typed += [line[2:] for line in lines if line.startswith(">")]
            printed += [line for line in lines if not line.startswith(">")]
        elif kind == "file":
            name, _, kind = rest.partition(" ")
            files[name] = "".join(line + ("\r\n" if kind == "with CR LF" else "\n") for line in lines)
            if kind == "that all may write":
                shared.append(name)
        elif kind == "written":
            written[rest] = lines
        elif kind == "exit":
            exit_code = int(rest)
        else:
            sys.exit(f"{path}: unknown section '{kind}'")

    with tempfile.TemporaryDirectory() as folder:
        for name, text in files.items():
            Path(folder, name).write_bytes(text.encode())
        for name in shared:
            Path(folder, name).chmod(0o666)
        run = subprocess.run([host, *arguments], cwd=folder, env={**os.environ, "HOME": folder},
                             input="".join(line + "\n" for line in typed), capture_output=True, text=True,
                             errors="replace")
        outputs = [("output", printed, run.stdout)]
        for name, lines in written.items():
            file = Path(folder, name)
            outputs.append((name, lines, file.read_text(errors="replace") if file.exists() else "(no such file)"))

    good = True
    for name, expected, text in outputs:
        expected = lines_of("\n".join(expected))
        if not accepts(expected, lines_of(text)):
            print(f"{name} (- expected, + printed):", *difference(expected, lines_of(text)), sep="\n")
            good = False
    if run.returncode != exit_code:
        print(f"exit code {run.returncode}, expected {exit_code}")
        good = False
    if run.stderr:
        print(f"standard error:\n{run.stderr}")
    return good


if __name__ == "__main__":
    sys.exit(0 if play(sys.argv[1], Path(sys.argv[2])) else 1)
