#!/usr/bin/env python3
"""How nonlinear models grow with their size, beside the same problems written in C++ for Ipopt alone.

A curve is fitted to observations, an oscillator brought to rest in many small steps, a table fitted to sums of its rows
and columns, and a chain of many links hung up. Prints seconds and optimum of both. Needs the headers of Ipopt
(coinor-libipopt-dev).

    bench/beside_ipopt.py [--host build/release/bin/karnd18]
"""
import argparse
import math
import pathlib
import random
import subprocess
import tempfile

from integer import run

HERE = pathlib.Path(__file__).resolve().parent

MODELS = {
    "fit": """SETS: OBS/1..{size}/: X, Y, E; ENDSETS
DATA: X = {first}; Y = {second}; ENDDATA
MIN = @SUM(OBS: E^2);
@FOR(OBS: Y = A + B*@EXP(-C*X) + E; @FREE(E));
@FREE(A); @FREE(B);""",
    "control": """SETS: T/1..{last}/: P, Q, U; ENDSETS
DATA: N = {size}; H = {step}; ENDDATA
MIN = H*@SUM(T(I) | I #LE# N: P(I)^2 + Q(I)^2 + U(I)^2);
@FOR(T(I) | I #LE# N:
  P(I+1) = P(I) + H/2*((1-Q(I)^2)*P(I) - Q(I) + U(I) + (1-Q(I+1)^2)*P(I+1) - Q(I+1) + U(I+1));
  Q(I+1) = Q(I) + H/2*(P(I) + P(I+1)));
P(1) = 0; Q(1) = 1;
@FOR(T: @FREE(P); @FREE(Q); @BND(-0.75, U, 1));""",
    "table": """SETS: S/1..{size}/; C(S,S): A, X; ENDSETS
DATA: A = {first}; ENDDATA
MIN = @SUM(C: X*@LOG(X/A));
@FOR(S(I): @SUM(S(J): X(I,J)) = 1);
@FOR(S(J): @SUM(S(I): X(I,J)) = 1);""",
    "chain": """SETS: JOINT/1..{last}/: X, Y; ENDSETS
DATA: N = {size}; ENDDATA
MIN = @SUM(JOINT: Y);
@FOR(JOINT(I) | I #LE# N: (X(I+1) - X(I))^2 + (Y(I+1) - Y(I))^2 <= 4/N^2);
X(1) = 0; Y(1) = 0; X(N+1) = 1; Y(N+1) = 0;
@FOR(JOINT: @FREE(Y));""",
}
SIZES = {"fit": (2000, 20000), "control": (2000, 20000), "table": (30, 100), "chain": (100, 1000)}


def numbers_of(kind, size):
    dice = random.Random(size)
    if kind == "fit":
        points = [10 * i / size for i in range(size)]
        return [points, [5 + 3 * math.exp(-0.7 * x) + dice.gauss(0, 0.1) for x in points]]
    return [[dice.uniform(0.1, 1) for _ in range(size * size)]] if kind == "table" else []


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", type=pathlib.Path, default=HERE.parent / "build/release/bin/karnd18")
    options = parser.parse_args()
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        peer = folder / "beside_ipopt"
        flags = subprocess.run(["pkg-config", "--cflags", "--libs", "ipopt"], check=True, capture_output=True, text=True)
        subprocess.run(["g++", "-O3", "-std=c++20", f"-I{HERE.parent}", HERE / "beside_ipopt.cpp", "-o", peer,
                        *flags.stdout.split()], check=True)
        print(f"{'problem':<16}{'Ipopt':>26}{'karnd18':>26}")
        for kind, sizes in SIZES.items():
            for size in sizes:
                texts = ["\n".join(map(repr, column)) for column in numbers_of(kind, size)]
                first, second = (texts + ["", ""])[:2]
                model = MODELS[kind].format(size=size, last=size + 1, step=10 / size, first=first, second=second)
                runs = [run([peer, kind, str(size)], "\n".join(texts), r"objective (\S+)", 300, folder),
                        run([options.host.resolve()], f"SET TERSEO 1\nMODEL:\n{model}\nEND\nGO\nQUIT\n",
                            r"optimal solution found[\s\S]*?Objective value: +(\S+)", 300, folder)]
                print(f"{kind + ' ' + str(size):<16}" + "".join(
                    f"{seconds:>9.2f} s {'-' if optimum is None else format(optimum, '.7g'):>15}"
                    for seconds, optimum in runs), flush=True)


if __name__ == "__main__":
    main()
