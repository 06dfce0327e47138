"""Times karnd18 on models beside cbc on linear forms of them, written by hand."""
import argparse
import pathlib
import tempfile

from integer import run


def read_options(description, threads):
    here = pathlib.Path(__file__).resolve().parent.parent
    parser = argparse.ArgumentParser(description=description, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--host", type=pathlib.Path, default=here / "build/release/bin/karnd18")
    parser.add_argument("--seconds", type=int, default=60)
    parser.add_argument("--threads", type=int, default=threads)
    return parser.parse_args()


def compare(problems, options):
    """Prints a line for each problem: its name, the model in KARST's language, the linear form as an LP file."""
    print(f"{'problem':<35}{'cbc, linear form':>26}{'karnd18':>26}")
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        for title, model, linear in problems:
            (folder / "linear.lp").write_text(linear)
            session = f"SET TERSEO 1\nSET NTHRDS {options.threads}\nSET TIMLIM {options.seconds}\n{model}\nGO\nQUIT\n"
            cbc = ["cbc", "linear.lp", "-threads", str(options.threads), "-timeMode", "elapsed", "-seconds",
                   str(options.seconds), "-solve", "-quit"]
            runs = [run(cbc, None, r"Optimal (?:solution found\n\nObjective value:|objective) +(\S+)",
                        options.seconds, folder),
                    run([options.host.resolve()], session, r"(?s)Global optimal.*?Objective value: +(\S+)",
                        options.seconds, folder)]
            print(f"{title:<35}" + "".join(
                f"{seconds:>9.2f} s {'-' if optimum is None else format(optimum, '.8g'):>15}"
                for seconds, optimum in runs), flush=True)
