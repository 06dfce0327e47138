#!/usr/bin/env python3
"""How fast plans for many scenarios are found, beside the bare solver on the model that writes all of them out.

A newsagent orders fifty papers within one budget before the demand is known. Prints for growing numbers of scenarios
the processor seconds that karnd18 needs on one core, those of Debian's clp (package coinor-clp) for the written-out
model, and the profit, which must be the same.

    bench/scenarios.py [--host build/release/bin/karnd18] [SCENARIOS ...]
"""
import argparse
import os
import random
import re
import resource
import subprocess
import tempfile

PAPERS = 50
MOST_WRITTEN_OUT = 1000  # beyond, clp takes minutes


class Shop:
    def __init__(self, scenarios):
        choose = random.Random(5)
        self.cost = [choose.randint(20, 40) for _ in range(PAPERS)]
        self.price = [cost + choose.randint(5, 40) for cost in self.cost]
        self.back = [cost - choose.randint(5, 18) for cost in self.cost]
        usual = [choose.randint(40, 150) for _ in range(PAPERS)]
        self.budget = sum(cost * demand for cost, demand in zip(self.cost, usual)) * 9 // 10
        self.demands = [[round(u * choose.uniform(0.5, 1.5), 2) for u in usual] for _ in range(scenarios)]

    def karst_model(self):
        def data(name, values):
            return f" {name} = {' '.join(map(str, values))};"

        chance = 1 / len(self.demands)
        outcomes = "\n".join(f"@SPTABLEOUTC('T', {chance!r}, {', '.join(map(str, row))});" for row in self.demands)
        names = ", ".join(f"DEMAND({i + 1})" for i in range(PAPERS))
        return f"""MODEL:
SETS: P/1..{PAPERS}/: COST, PRICE, BACK, ORDER, DEMAND, SOLD, LEFT; ENDSETS
DATA:
{data('COST', self.cost)}
{data('PRICE', self.price)}
{data('BACK', self.back)}
ENDDATA
MAX = @SUM(P: PRICE*SOLD + BACK*LEFT - COST*ORDER);
@SUM(P: COST*ORDER) <= {self.budget};
@FOR(P: SOLD + LEFT = ORDER; SOLD <= DEMAND; @SPSTGVAR(0, ORDER); @SPSTGRNDV(1, DEMAND));
@SPTABLESHAPE('T', {len(self.demands)}, {PAPERS});
{outcomes}
@SPTABLEINST('T', 'I');
@SPTABLERNDV('I', {names});
END
"""

    def write_out(self, name):
        scenarios = range(len(self.demands))
        with open(name, "w") as file:
            print("NAME\nROWS\n N COST\n L BUDGET", file=file)
            for s in scenarios:
                print(*(f" E A{s}_{i}\n L M{s}_{i}" for i in range(PAPERS)), sep="\n", file=file)
            print("COLUMNS", file=file)
            for i in range(PAPERS):
                print(f" O{i} COST {self.cost[i]}\n O{i} BUDGET {self.cost[i]}", file=file)
                print(*(f" O{i} A{s}_{i} -1" for s in scenarios), sep="\n", file=file)
                for s in scenarios:
                    print(f" S{s}_{i} COST {-self.price[i] / len(scenarios)!r}\n S{s}_{i} A{s}_{i} 1\n"
                          f" S{s}_{i} M{s}_{i} 1\n L{s}_{i} COST {-self.back[i] / len(scenarios)!r}\n"
                          f" L{s}_{i} A{s}_{i} 1", file=file)
            print(f"RHS\n R BUDGET {self.budget}", file=file)
            for s in scenarios:
                print(*(f" R M{s}_{i} {self.demands[s][i]}" for i in range(PAPERS)), sep="\n", file=file)
            print("ENDATA", file=file)


def run(command, text, pattern, folder):
    """Processor seconds, and the number found in the output."""
    before = resource.getrusage(resource.RUSAGE_CHILDREN)
    output = subprocess.run(command, input=text, capture_output=True, text=True, cwd=folder).stdout
    after = resource.getrusage(resource.RUSAGE_CHILDREN)
    found = re.search(pattern, output)
    return after.ru_utime - before.ru_utime, float(found[1]) if found else float("nan")


def main():
    here = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", default=os.path.join(here, "build/release/bin/karnd18"))
    parser.add_argument("scenarios", nargs="*", type=int, default=[100, 1000, 10000])
    options = parser.parse_args()
    print(f"{'scenarios':>9}{'karnd18':>10}{'clp':>10}{'profit':>14}")
    with tempfile.TemporaryDirectory() as folder:
        for scenarios in options.scenarios:
            shop = Shop(scenarios)
            session = f"SET TERSEO 1\nSET NTHRDS 1\nSET SPEXPV 0\n{shop.karst_model()}GO\nQUIT\n"
            own, profit = run([os.path.abspath(options.host)], session, r"Objective value: +(\S+)", folder)
            print(f"{scenarios:9}{own:10.2f}", end="", flush=True)
            if scenarios > MOST_WRITTEN_OUT:
                print(f"{'':10}{profit:14.3f}")
                continue
            shop.write_out(os.path.join(folder, "all.mps"))
            other, cost = run(["clp", "all.mps"], None, r"Optimal objective +(\S+)", folder)
            same = abs(cost + profit) <= 1e-6 * abs(profit)
            print(f"{other:10.2f}{profit:14.3f}{'' if same else f' instead of {-cost}'}", flush=True)


if __name__ == "__main__":
    main()
