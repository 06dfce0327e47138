#!/usr/bin/env python3
"""How long portfolios take: all covariances typed as a matrix, or the factors behind them. Most hold at most 25 of 500
assets, each with 2 to 10 %. Prints seconds and optimum, or "-" where it wasn't proved.

    bench/portfolios.py [--host build/release/bin/karnd18] [--seconds 60] [NAME ...]
"""
import argparse
import operator
import pathlib
import random

from integer import run

FACTORS = 8
RISK = "@SUM(P(I,J): V(I,J)*W(I)*W(J))"
FEW = "@SUM(S: Z) <= {few}; @FOR(S: W <= 0.1*Z; W >= 0.02*Z; @BIN(Z));"
# Assets, the most that may be held, statements.
PORTFOLIOS = {
    "least risk": (500, 25, f"MIN = {RISK}; @SUM(S: W) = 1; {FEW}"),
    "wanted return": (500, 25, f"MIN = {RISK}; @SUM(S: W) = 1; @SUM(S: R*W) >= 9; {FEW}"),
    "limited risk": (500, 25, f"MAX = @SUM(S: R*W); {RISK} <= 0.25; @SUM(S: W) = 1; {FEW}"),
    "whole shares": (500, 25, f"MIN = {RISK}; @SUM(S: W) <= 1; @SUM(S: W) >= 0.98; {FEW} "
                              "@FOR(S: W = PRICE*N/100000; @GIN(N));"),
    "factors": (500, 25, "MIN = @SUM(F: X^2) + @SUM(S: (OWN*W)^2); @SUM(S: W) = 1; "
                         f"@FOR(F(K): X(K) = @SUM(S(I): B(I,K)*W(I)); @FREE(X(K))); {FEW}"),
    "observed returns": (200, 15, f"MIN = {RISK}; @SUM(S: W) = 1; {FEW}"),
    "any number": (1200, 1200, f"MIN = {RISK}; @SUM(S: W) = 1; @SUM(S: R*W) >= 10; @FOR(S: @BND(0,W,0.1));"),
}


def numbers(rows):
    return "\n".join(" ".join(f"{x:.12g}" for x in row) for row in rows)


def product(a, b):
    return sum(map(operator.mul, a, b))


def portfolio(name):
    count, few, statements = PORTFOLIOS[name]
    choose = random.Random(1)
    loads = [[choose.gauss(1, 0.3)] + [choose.gauss(0, 0.35) for _ in range(FACTORS - 1)] for _ in range(count)]
    own = [choose.uniform(0.6, 2.2) for _ in range(count)]
    data = {"R": [[choose.uniform(2, 15)] for _ in range(count)], "PRICE": [[choose.randint(300, 2500)] for _ in own]}
    if name == "factors":
        data |= {"OWN": [[x] for x in own], "B": loads}
    elif name == "observed returns":
        days = 1000
        market = [[choose.gauss(0, 1) for _ in range(FACTORS)] for _ in range(days)]
        returns = [[product(load, day) + each * choose.gauss(0, 1) for day in market] for load, each in zip(loads, own)]
        data["V"] = [[product(a, b) / days for b in returns] for a in returns]
    else:
        data["V"] = [[product(a, b) + (own[i]**2 if a is b else 0) for b in loads] for i, a in enumerate(loads)]
    values = "\n".join(f"{key} =\n{numbers(rows)};" for key, rows in data.items())
    return (f"MODEL:\nSETS: S/1..{count}/: W, Z, N, R, PRICE, OWN; F/1..{FACTORS}/: X; P(S,S): V; L(S,F): B; ENDSETS\n"
            f"DATA:\n{values}\nENDDATA\n{statements.format(few=few)}\nEND")


def main():
    here = pathlib.Path(__file__).resolve().parent.parent
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", type=pathlib.Path, default=here / "build/release/bin/karnd18")
    parser.add_argument("--seconds", type=int, default=60)
    parser.add_argument("names", nargs="*", metavar="NAME", help=", ".join(PORTFOLIOS))
    options = parser.parse_args()
    for name in options.names or PORTFOLIOS:
        session = f"SET TERSEO 1\nSET TIMLIM {options.seconds}\n{portfolio(name)}\nGO\nQUIT\n"
        seconds, optimum = run([options.host.resolve()], session, r"(?s)Global optimal.*?Objective value: +(\S+)",
                               options.seconds, here)
        print(f"{name:<20}{seconds:>9.2f} s {'-' if optimum is None else format(optimum, '.8g'):>15}", flush=True)


if __name__ == "__main__":
    main()
