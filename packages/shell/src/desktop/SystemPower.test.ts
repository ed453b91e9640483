import { expect, onTestFinished, test, vi } from "vitest";
import { Programs } from "./Programs.ts";
import { SystemPower } from "./SystemPower.ts";

test("only a jump of the wall clock counts as sleep", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const power = new SystemPower(new Programs({}), "Probe");
  const events: string[] = [];
  for (const event of ["suspend", "resume"] as const) power.on(event, () => events.push(event));
  for (const jumpMs of [0, 1_500, 1_500, -60_000, 60_000]) {
    expect(events).toEqual([]);
    vi.setSystemTime(Date.now() + jumpMs);
    vi.advanceTimersByTime(10_000);
  }
  expect(events).toEqual(["suspend", "resume"]);
});
