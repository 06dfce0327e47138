#!/usr/bin/env python3
"""How long purchases with price steps take, beside the best linear form that people write by hand.

Each purchase costs something as such, and less for what goes beyond two quantities. karnd18 gets both as @IF; cbc
(coinor-cbc) gets a column for the part in each price range, and a decision that opens it. Prints seconds and optimum of
both, or "-" where it wasn't proved.

    bench/price_steps.py [--host build/release/bin/karnd18] [--seconds 60] [--threads 1]
"""
import argparse
import pathlib
import random
import tempfile

from integer import run

MOST = 200  # of one purchase
HOLDING = 1.5


def purchases(suppliers, weeks, choose):
    """The model's text and the linear one."""
    cost, bounds = [], []
    linear_cost, linear_rows, decisions = [], [], []
    for s in range(suppliers):
        first, second = choose.randint(20, 60), choose.randint(70, 120)
        price, fixed = choose.randint(8, 12), choose.randint(50, 150)
        cheaper, cheapest = price * 0.9, price * 0.75
        for w in range(weeks):
            x = f"X{s}_{w}"
            at_second = price * first + cheaper * (second - first)
            cost += [f"@IF({x} #LE# {first}, {price}*{x}, @IF({x} #LE# {second},"
                     f" {price * first} + {cheaper!r}*({x} - {first}), {at_second!r} + {cheapest!r}*({x} - {second})))",
                     f"@IF({x} #GT# 0, {fixed}, 0)"]
            bounds.append(f"{x} <= {MOST};")
            n = f"{s}_{w}"
            linear_cost += [f"{price} A{n}", f"{cheaper!r} B{n}", f"{cheapest!r} C{n}", f"{fixed} U{n}"]
            linear_rows += [f"{x} - A{n} - B{n} - C{n} = 0", f"A{n} - {first} U{n} <= 0", f"A{n} - {first} V{n} >= 0",
                            f"B{n} - {second - first} V{n} <= 0", f"B{n} - {second - first} W{n} >= 0",
                            f"C{n} - {MOST - second} W{n} <= 0"]
            decisions += [f"U{n}", f"V{n}", f"W{n}"]
    for w in range(weeks):
        before = f"I{w - 1} + " if w else ""
        demand = f"{before}{' + '.join(f'X{s}_{w}' for s in range(suppliers))} - I{w} = {choose.randint(100, 250)}"
        bounds.append(demand + ";")
        linear_rows.append(demand)
        cost.append(f"{HOLDING}*I{w}")
        linear_cost.append(f"{HOLDING} I{w}")
    model = "\n".join(["MODEL:", "MIN = " + "\n + ".join(cost) + ";"] + bounds + ["END"])
    linear = "\n".join(["Minimize", "cost: " + "\n + ".join(linear_cost), "Subject To"] + linear_rows +
                       ["Binaries", " ".join(decisions), "End", ""])
    return model, linear


def main():
    here = pathlib.Path(__file__).resolve().parent.parent
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", type=pathlib.Path, default=here / "build/release/bin/karnd18")
    parser.add_argument("--seconds", type=int, default=60)
    parser.add_argument("--threads", type=int, default=1)
    options = parser.parse_args()
    choose = random.Random(1)
    print(f"{'problem':<24}{'cbc, linear form':>26}{'karnd18':>26}")
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        for suppliers, weeks in ((3, 4), (5, 8), (6, 12)):
            model, linear = purchases(suppliers, weeks, choose)
            (folder / "linear.lp").write_text(linear)
            session = (f"SET TERSEO 1\nSET NTHRDS {options.threads}\nSET TIMLIM {options.seconds}\n"
                       f"{model}\nGO\nQUIT\n")
            cbc = ["cbc", "linear.lp", "-threads", str(options.threads), "-timeMode", "elapsed", "-seconds",
                   str(options.seconds), "-solve", "-quit"]
            runs = [run(cbc, None, r"Optimal solution found\n\nObjective value: +(\S+)", options.seconds, folder),
                    run([options.host.resolve()], session, r"(?s)Global optimal.*?Objective value: +(\S+)",
                        options.seconds, folder)]
            print(f"{f'{suppliers} suppliers, {weeks} weeks':<24}" + "".join(
                f"{seconds:>9.2f} s {'-' if optimum is None else format(optimum, '.8g'):>15}"
                for seconds, optimum in runs), flush=True)


if __name__ == "__main__":
    main()
