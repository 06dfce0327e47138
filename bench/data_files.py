#!/usr/bin/env python3
"""How fast figures come from text files and go back.

Prints the seconds that karnd18 needs for a million figures (or the number given) in each of these ways, without its
start.

    bench/data_files.py [--host build/release/bin/karnd18] [FIGURES]
"""
import argparse
import os
import pathlib
import resource
import subprocess
import tempfile

HERE = pathlib.Path(__file__).resolve().parent

# name, statements of a calculation section
WAYS = [
    ("read a column", "X = @TEXT('column.txt');"),
    ("read ten columns", "A,B,C,D,E,F,G,H,I,J = @TEXT('columns.txt');"),
    ("read names and figures", "N, Y = @TEXT('names.txt');"),
    ("write a column", "@TEXT('out.txt') = X;"),
    ("write ten columns", "@TEXT('out.txt') = A,B,C,D,E,F,G,H,I,J;"),
    ("write one by one", "@TEXT('out.txt') = @WRITEFOR(S(K): X(K), @NEWLINE(1));"),
]


def seconds(host, folder, figures, statements):
    model = (
        f"MODEL:\nSETS:\nS /1..{figures}/: X;\nT /1..{figures // 10}/: A,B,C,D,E,F,G,H,I,J;\nN: Y;\nENDSETS\n"
        f"CALC:\n{statements}\n@WRITE('All done.');\n@STOP();\nENDCALC\nEND\nGO\nQUIT\n"
    )
    before = resource.getrusage(resource.RUSAGE_CHILDREN)
    environment = dict(os.environ, KARST_18_CNF_FILE=str(folder / "KARST.CNF"))
    run = subprocess.run([host], input=model, capture_output=True, text=True, cwd=folder, env=environment, check=True)
    after = resource.getrusage(resource.RUSAGE_CHILDREN)
    if "All done." not in run.stdout:
        raise SystemExit(run.stdout)
    return after.ru_utime + after.ru_stime - before.ru_utime - before.ru_stime


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", type=pathlib.Path, default=HERE.parent / "build/release/bin/karnd18")
    parser.add_argument("figures", nargs="?", type=int, default=1_000_000)
    options = parser.parse_args()
    host, figures = options.host.resolve(), options.figures
    values = [f"{k / 7:.6g}" for k in range(figures)]
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        (folder / "KARST.CNF").write_text("MXMEMB= 2048\nTERSEO= 1\n")
        (folder / "column.txt").write_text("\n".join(values))
        (folder / "columns.txt").write_text("\n".join(" ".join(values[k : k + 10]) for k in range(0, figures, 10)))
        (folder / "names.txt").write_text("\n".join(f"M{k} {value}" for k, value in enumerate(values)))
        start = min(seconds(host, folder, figures, "") for _ in range(3))
        for way, statements in WAYS:
            print(f"{way:25}{seconds(host, folder, figures, statements) - start:8.2f}")


if __name__ == "__main__":
    main()
