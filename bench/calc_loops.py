#!/usr/bin/env python3
"""How fast calculation sections loop.

Prints the seconds that karnd18 needs for ten million passes of each loop, and beside them what Lua (Debian's lua5.4)
needs for the same.

    bench/calc_loops.py [--host build/release/bin/karnd18]
"""
import argparse
import resource
import shutil
import subprocess

# name, statements of a calculation section, the same in Lua
LOOPS = [
    ("count", "K = 0; @WHILE(K #LT# 10000000: K = K + 1);", "local k = 0 while k < 10000000 do k = k + 1 end"),
    (
        "add up",
        "K = 0; A = 0; @WHILE(K #LT# 10000000: K = K + 1; A = A + 2*K);",
        "local k, a = 0, 0 while k < 10000000 do k = k + 1 a = a + 2*k end",
    ),
    (
        "change elements",
        "K = 0; @WHILE(K #LT# 100: K = K + 1; @FOR(S(I): X(I) = X(I) + 1));",
        "for k = 1, 100 do for i = 1, 100000 do x[i] = x[i] + 1 end end",
    ),
    (
        "sum of squares",
        "K = 0; @WHILE(K #LT# 100: K = K + 1; A = @SUM(S(I): X(I)*X(I)));",
        "for k = 1, 100 do local a = 0 for i = 1, 100000 do a = a + x[i]*x[i] end end",
    ),
]


def seconds(command, text):
    """Processor time of a run: other programs may be busy."""
    before = resource.getrusage(resource.RUSAGE_CHILDREN).ru_utime
    subprocess.run(command, input=text, capture_output=True, text=True, check=True)
    return resource.getrusage(resource.RUSAGE_CHILDREN).ru_utime - before


def karst(host, statements):
    text = f"MODEL:\nSETS: S/1..100000/: X; ENDSETS\nCALC:\n{statements}\nENDCALC\nEND\nGO\nQUIT\n"
    return seconds([host], text)


def lua(statements):
    return seconds(["lua5.4", "-"], f"local x = {{}} for i = 1, 100000 do x[i] = 1 end\n{statements}\n")


def main():
    arguments = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    arguments.add_argument("--host", default="build/release/bin/karnd18")
    host = arguments.parse_args().host
    hasLua = shutil.which("lua5.4") is not None
    start, luaStart = karst(host, "A = 1;"), lua("") if hasLua else 0
    print(f"{'':16}{'KARST':>8}{'Lua':>8}")
    for name, ours, theirs in LOOPS:
        luaTime = lua(theirs) - luaStart if hasLua else float("nan")
        print(f"{name:16}{karst(host, ours) - start:8.3f}{luaTime:8.3f}")


main()
