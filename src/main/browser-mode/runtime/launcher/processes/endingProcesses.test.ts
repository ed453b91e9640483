/*
 * Checks how browsers are ended, with a played system in place of the real one, so that no process
 * is signalled and no wait takes real time. `playSystem` notes each signal and command as a step,
 * and the first step that contains `endsWith` makes both processes vanish: listings are empty from
 * then on and further signals throw. The tests then compare the steps, the clock or the lock file,
 * which is a real one in a temporary folder.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../app/temporaryFolder.fixture.ts";
import { forceKillNativeProcess, killNativeProcess } from "./killNativeProcess.ts";
import { ProfileProcesses } from "./ProfileProcesses.ts";
import type { SystemProcesses } from "./SystemProcesses.ts";

/**
 * Vitest moves `vi.mock` above the imports, so the clock that its factory uses has to be hoisted
 * as well.
 */
const clock = vi.hoisted(() => ({ ms: 0 }));
const now = () => clock.ms;
vi.mock("node:timers/promises", () => ({
  async setTimeout(ms: number) {
    // A pause ends at once and only moves the clock, so loops that wait until a deadline still
    // reach it.
    clock.ms += ms;
  },
}));

/** A system with one browser, 7, and its child, 8, which end with the step that holds `endsWith`. */
function playSystem(platform: string, endsWith: string) {
  const profileDir = temporaryFolder();
  const steps: string[] = [];
  const isGone = () => steps.some((step) => step.includes(endsWith));
  const listing = () =>
    isGone() ? "" : ` 7 chrome --user-data-dir=${profileDir}\n 8 chrome --user-data-dir=${profileDir}`;
  const system: SystemProcesses = {
    platform,
    async run(command, args) {
      // Whatever isn't taskkill counts as a request for the process list, be it ps or PowerShell.
      if (command !== "taskkill") return listing();
      steps.push(args.join(" "));
      return "";
    },
    runSync: (command) => void steps.push(command),
    kill(pid, signal) {
      // Process 8 leads no group, so -8 is refused. It throws before the step is noted, so refused
      // signals don't show up in `steps`.
      if (pid === -8 || isGone()) throw new Error("ESRCH");
      steps.push(`${signal} ${pid}`);
    },
  };
  const log = vi.fn();
  const profile = new ProfileProcesses(profileDir, { system, log, now });
  return { steps, process: { pid: 7, waitForExit: async () => isGone() }, profile, system, log, now };
}

// On macOS both processes are signalled one by one: -8 is refused, which leaves "SIGTERM 8", and
// "SIGKILL -7" ends both before the child's turn comes.
test.each([
  ["linux", "SIGTERM", ["SIGTERM -7"]],
  ["linux", "SIGKILL", ["SIGTERM -7", "SIGKILL -7"]],
  ["darwin", "SIGKILL", ["SIGTERM -7", "SIGTERM 8", "SIGKILL -7"]],
  ["win32", "/T", ["/PID 7 /T"]],
  ["win32", "/F", ["/PID 7 /T", "/PID 7 /T /F"]],
])("on %s a browser that takes %s gets %j", async (platform, endsWith, steps) => {
  const browser = playSystem(platform, endsWith);
  await killNativeProcess(browser);
  expect(browser.steps).toEqual(steps);
});

test("at exit on Windows the profile's processes are killed even when the kill by id fails", () => {
  const browser = playSystem("win32", "never");
  // Only the first call throws, which is taskkill; the second reaches the recorder.
  vi.spyOn(browser.system, "runSync").mockImplementationOnce(() => {
    throw new Error("not found");
  });
  forceKillNativeProcess(browser);
  expect(browser.steps).toEqual(["powershell.exe"]);
});

test("only processes that name exactly this folder belong to the profile", async () => {
  const { system, log } = playSystem("linux", "never");
  // They get the ids 2 to 6. The third only begins with the folder's name, the fourth would match
  // if the dot stood for any character, and the last lies inside it.
  const folders = ["/a.b (1)+", '"/a.b (1)+" --x', "/a.b (1)+2", "/aXb (1)+", "/a.b (1)+/inner"];
  system.run = async () => folders.map((folder, index) => `${index + 2} chrome --user-data-dir=${folder}`).join("\n");
  expect(await new ProfileProcesses("/a.b (1)+", { system, log, now }).resolveNativeBrowserPids()).toEqual([2, 3]);
});

test("process 1 is never signalled, since its group would be every process that we may end", async () => {
  const { profile, system, steps } = playSystem("linux", "never");
  // Its command line does name the folder, so nothing but its id can keep it from being signalled.
  system.run = async () => `1 init -- chrome --user-data-dir=${profile.profileDir}`;
  await profile.terminateStaleNativeProfile();
  expect(steps).toEqual([]);
});

test("slow listings count towards the wait for a stale browser", async () => {
  const { profile, system } = playSystem("win32", "never");
  // Taken out before it is replaced, or the new one would call itself.
  const { run } = system;
  system.run = (command, ...rest) => {
    if (command === "powershell.exe") clock.ms += 2000;
    return run(command, ...rest);
  };
  const startedAt = now();
  await profile.terminate([7], "SIGTERM");
  expect(now() - startedAt).toBeLessThan(8000);
});

test.each([
  { when: "its child went with it", endsWith: "SIGTERM", outcome: "ended", lockStays: false },
  { when: "it needs force", endsWith: "SIGKILL", outcome: "ended", lockStays: false },
  { when: "it survives", endsWith: "never", outcome: "Native browser profile process did not exit", lockStays: true },
  { when: "processes can't be listed", endsWith: "never", listingFails: true, outcome: "ended", lockStays: true },
])("a stale browser's lock when $when", async ({ endsWith, listingFails, outcome, lockStays }) => {
  const { profile, system } = playSystem("linux", endsWith);
  if (listingFails) system.run = () => Promise.reject(new Error("no ps"));
  const lock = join(profile.profileDir, "SingletonLock");
  writeFileSync(lock, "");
  const ending = profile.terminateStaleNativeProfile().then(() => "ended");
  // The lock is looked at only after the ending has settled, since the array's entries are
  // evaluated in order.
  expect([await ending.catch(({ message }) => message), existsSync(lock)]).toEqual([outcome, lockStays]);
});
