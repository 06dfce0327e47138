#!/usr/bin/env python3
"""How long purchases with price steps take, beside the best linear form that people write by hand.

Each purchase costs something as such, and less for what goes beyond two quantities. karnd18 gets both as @IF; cbc
(coinor-cbc) gets a column for the part in each price range, and a decision that opens it. Prints seconds and optimum of
both, or "-" where it wasn't proved.

    bench/price_steps.py [--host build/release/bin/karnd18] [--seconds 60] [--threads 1]
"""
import random

from beside_cbc import compare, read_options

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
    options = read_options(__doc__, threads=1)
    choose = random.Random(1)
    compare([(f"{suppliers} suppliers, {weeks} weeks", *purchases(suppliers, weeks, choose))
             for suppliers, weeks in ((3, 4), (5, 8), (6, 12))], options)


if __name__ == "__main__":
    main()
