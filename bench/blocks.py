#!/usr/bin/env python3
"""What branch and price saves on models that fall into blocks.

Each of some agents has room for a few of the jobs, and each job goes to one agent. Prints the seconds that karnd18
needs to prove the cheapest plan in one piece (BNPBLK 0) and agent by agent, and both objectives; "-" where it wasn't
proved.

    bench/blocks.py [--host build/release/bin/karnd18] [--agents 20] [--jobs 100] [--plans 5] [--seconds 120]
"""
import argparse
import random
import re
import subprocess
import time

MODEL = """SET TERSEO 1
SET TIMLIM {seconds}
SET BNPBLK {blocks}
MODEL:
SETS:
  AGENT / 1..{agents} /: ROOM;
  JOB / 1..{jobs} /;
  PAIR(AGENT, JOB): COST, SIZE, DOES;
ENDSETS
DATA:
  COST = {cost};
  SIZE = {size};
  ROOM = {room};
ENDDATA
MIN = @SUM(PAIR: COST * DOES);
@FOR(JOB(J): [DONE] @SUM(AGENT(I): DOES(I, J)) = 1);
@FOR(AGENT(I): [FITS] @SUM(JOB(J): SIZE(I, J) * DOES(I, J)) <= ROOM(I));
@FOR(PAIR: @BIN(DOES));
END
GO
QUIT
"""


def plan(seed, agents, jobs):
    """Costs, sizes and rooms as in the common test problems of this kind."""
    dice = random.Random(seed)
    size = [[dice.randint(5, 25) for _ in range(jobs)] for _ in range(agents)]
    cost = [[dice.randint(10, 50) for _ in range(jobs)] for _ in range(agents)]
    room = [int(0.8 * sum(row) / agents) for row in size]

    def table(rows):
        return "\n".join(" ".join(map(str, row)) for row in rows)

    return {"size": table(size), "cost": table(cost), "room": " ".join(map(str, room))}


def solve(host, text):
    start = time.perf_counter()
    output = subprocess.run([host], input=text, capture_output=True, text=True, check=True).stdout
    used = time.perf_counter() - start
    found = re.search(r"Global optimal.*?Objective value: +(\S+)", output, re.DOTALL)
    return used, found.group(1) if found else "-"


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", default="build/release/bin/karnd18")
    parser.add_argument("--agents", type=int, default=20)
    parser.add_argument("--jobs", type=int, default=100)
    parser.add_argument("--plans", type=int, default=5)
    parser.add_argument("--seconds", type=int, default=120)
    options = parser.parse_args()
    print(f"{'plan':>4} {'one piece':>10} {'blocks':>8}  objectives")
    for seed in range(1, options.plans + 1):
        numbers = plan(seed, options.agents, options.jobs)
        times, objectives = [], []
        for blocks in (0, options.agents):
            text = MODEL.format(
                blocks=blocks, agents=options.agents, jobs=options.jobs, seconds=options.seconds, **numbers
            )
            used, objective = solve(options.host, text)
            times.append(used)
            objectives.append(objective)
        print(f"{seed:4} {times[0]:10.2f} {times[1]:8.2f}  {objectives[0]} {objectives[1]}", flush=True)


if __name__ == "__main__":
    main()
