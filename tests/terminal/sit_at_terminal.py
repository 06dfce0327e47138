#!/usr/bin/env python3
"""sit_at_terminal.py HOST: sits at the program's terminal, types, and presses Ctrl-C at the wrong moments."""

import os
import pty
import random
import select
import subprocess
import sys
import tempfile
import termios
import time

CTRL_C = "\x03"
PATIENCE = 20  # seconds for an answer; the machine may be busy
ENDLESS = "MODEL:\nCALC:\nI = 0;\n@WHILE(I #GE# 0: I = I + 1);\nENDCALC\nEND\n"


def search():
    """Numbers to part into equal halves, six times at once: a solution is there soon, its proof never."""
    numbers, rows = random.Random(3), []
    for row in range(6):
        sizes = [numbers.randint(0, 99) for _ in range(50)]
        rows.append(" + ".join(f"{size}*X{i}" for i, size in enumerate(sizes))
                    + f" + S{row} - T{row} = {sum(sizes) // 2};\n")
    return ("MODEL:\nMIN = " + " + ".join(f"S{row} + T{row}" for row in range(6)) + ";\n" + "".join(rows)
            + "".join(f"@BIN(X{i});\n" for i in range(50)) + "END\n")


class Terminal:
    def __init__(self, host, folder):
        self.process, self.line = pty.fork()
        if self.process == 0:
            os.chdir(folder)
            os.environ["HOME"] = folder
            os.execv(host, [host])
        self.printed = ""
        self.wait_for("\n: ")

    def wait_for(self, text):
        """What is printed up to a text that must come, and with it. The rest is for the next call."""
        end = time.monotonic() + PATIENCE
        while text not in self.printed:
            if not select.select([self.line], [], [], max(end - time.monotonic(), 0))[0]:
                sys.exit(f"waited in vain for {text!r}; printed: {self.printed!r}")
            try:
                self.printed += os.read(self.line, 65536).decode(errors="replace")
            except OSError:
                sys.exit(f"the program ended before {text!r}; printed: {self.printed!r}")
            self.printed = self.printed.replace("\r\n", "\n")
        before, _, self.printed = self.printed.partition(text)
        return before + text

    def type(self, text, answer="\n: "):
        os.write(self.line, text.encode())
        return self.wait_for(answer)

    def enter(self, model):
        *lines, end = model.splitlines(keepends=True)
        for line in lines:
            self.type(line, "\n? ")
        self.type(end)

    def interrupt(self, answer="\n: "):
        time.sleep(1.1)  # twice within a second would end the program
        return self.type(CTRL_C, answer)

    def echoes(self):
        return bool(termios.tcgetattr(self.line)[3] & termios.ECHO)


def check(condition, what):
    if not condition:
        sys.exit(f"failed: {what}")


def sit(host, folder):
    terminal = Terminal(host, folder)
    terminal.type("MODEL:\n", "\n? ")
    terminal.type("MAX = X;\n", "\n? ")
    terminal.type("a mistake", "a mistake")
    terminal.interrupt("\n? ")
    terminal.enter("X <= 4;\nEND\n")
    check("2]X <= 4;" in terminal.type("LOOK ALL\n"), "Ctrl-C takes a line of a model back and nothing else")

    check("cut this line" in terminal.type("! " + "." * 5000 + "\n"), "what the terminal drops is not lost silently")

    terminal.type("HIDE\n", "Password?")
    check(not terminal.echoes(), "a password is not shown")
    terminal.interrupt()
    check(terminal.echoes(), "the terminal shows again what is typed")

    terminal.enter("MODEL:\nCALC:\n@WRITE('one', @NEWLINE(1), 'two');\nENDCALC\nEND\n")
    check("one\ntwo" in terminal.type("GO\n"), "a line end that a model writes is one")

    terminal.type("SET TIMLIM 1\n")
    terminal.enter("MODEL:\nDATA: A = ?; ENDDATA\nMAX = X; X <= A;\nEND\n")
    terminal.type("GO\n", "A ?")
    time.sleep(1.1)
    check("5.000000" in terminal.type("5\n"), "who answers a question may take his time")
    terminal.type("SET TIMLIM 0\n")

    terminal.enter(ENDLESS)
    terminal.type("GO\n", "Compiling")
    check("user interrupt" in terminal.interrupt(), "Ctrl-C stops a loop")

    terminal.enter(search())
    seen = terminal.type("GO\n", "\x1b[K") + terminal.interrupt("T5 ") + terminal.wait_for("\n: ")
    check("Solving  0:0" in seen, "a line shows the progress")
    check("Feasible solution found" in seen, "Ctrl-C keeps the best solution")

    with open(os.path.join(folder, "script.txt"), "w") as script:
        script.write(ENDLESS + "GO\nPAUSE THIS IS TOO MUCH\n")
    terminal.type("TAKE script.txt\n", "Compiling")
    check("TOO MUCH" not in terminal.interrupt(), "Ctrl-C ends the command file")

    terminal.type("GO\n", "Compiling")
    time.sleep(1.1)
    os.write(terminal.line, CTRL_C.encode())
    time.sleep(0.2)
    os.write(terminal.line, CTRL_C.encode())
    check(os.waitpid(terminal.process, 0)[1] is not None, "Ctrl-C typed twice ends the program")


def keep_pipes_clean(host, folder):
    """A pipe gets each caption when it is written, and no progress line."""
    run = subprocess.Popen([host], cwd=folder, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
    run.stdin.write(search() + "SET TIMLIM 3\nGO\nQUIT\n")
    run.stdin.flush()
    written = {line.strip(): time.monotonic() for line in run.stdout}
    check(run.wait() == 0, "the session ends")
    check(not any("\x1b" in line for line in written), "no progress in a pipe")
    solved = next(line for line in written if "Objective value" in line)
    check(written[solved] - written["Solving ..."] > 1, "captions come when they are written")


if __name__ == "__main__":
    with tempfile.TemporaryDirectory() as home:
        sit(sys.argv[1], home)
        keep_pipes_clean(sys.argv[1], home)
