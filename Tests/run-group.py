"""run-group.py PROGRAM TEST...: runs tests in one process, since starting a process takes longer than most tests.

A test that fails there is repeated alone, and that result counts."""
import re
import subprocess
import sys
import tempfile

program, tests = sys.argv[1], sys.argv[2:]


def run(names):
    """Runs these tests for at most five minutes. Returns whether all have passed, and their output."""
    with tempfile.TemporaryFile("w+", errors="replace") as output:
        process = subprocess.Popen([program, "--gtest_filter=" + ":".join(names)],
                                   stdout=output, stderr=subprocess.STDOUT)
        try:
            passed = process.wait(300) == 0
        except subprocess.TimeoutExpired:
            process.kill()
            process.wait()
            passed = False
            output.write("\nStopped after five minutes.\n")
        output.seek(0)
        return passed, output.read()


suspects = []
left = tests
while left:
    passed, printed = run(left)
    begun = [name for name in left if f"[ RUN      ] {name}\n" in printed]
    good = re.findall(r"^\[ +(?:OK|SKIPPED) +\] ([^\s,]+)", printed, re.M)
    bad = [name for name in begun if name not in good]
    # If all tests pass but the process fails, for example because of a memory leak, each of them can be the cause.
    suspects += bad if passed or bad else begun or left
    # After a crash, the next process continues with the tests that haven't run yet.
    left = [name for name in left if name not in begun] if begun else []

failed = []
for name in suspects:
    passed, printed = run([name])
    if not passed:
        failed.append(name)
        print(printed)
for name in tests:
    outcome = "FAILED" if name in failed else "passed alone" if name in suspects else "passed"
    print(f"{name}: {outcome}")
sys.exit(bool(failed))
