/*
 * Starts the application under conditions it can't run in, and checks that it ends with an error
 * box that gives the reason and leaves no process behind. The mishap goes into launchKorvane as
 * options; exit code, dialogs, output and processes are then read once the application has ended
 * or, in the last test, been told to end by a signal.
 */
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startDisplay } from "@korvane/shell/testing";
import { expect, onTestFinished, test } from "vitest";
import { type KorvaneOptions, launchKorvane } from "./launchKorvane.ts";
import { dialogsShown } from "./processWatching.ts";

/** Root writes anywhere, unless it is started without that power. */
const asAnybody = (command: string[]) =>
  process.getuid?.() === 0 ? ["setpriv", "--bounding-set=-dac_override", ...command] : command;

/**
 * The text is written as it stands, so a row can give JSON that is broken or holds a value of the
 * wrong type.
 */
const withSettings = (text: string): KorvaneOptions => ({
  prepare: ({ paths }) => writeFileSync(join(paths.userDataDir, "service-settings.json"), text),
});

test.each<[string, KorvaneOptions, RegExp]>([
  ["a dead display", { display: ":54321" }, /^The window could not be opened\..*(X server|DISPLAY)/s],
  [
    "a read-only profile",
    { wrap: asAnybody, prepare: ({ paths }) => chmodSync(paths.userDataDir, 0o500) },
    /^The folder \S+Korvane is read-only/,
  ],
  [
    "a full disk",
    { wrap: (command) => ["prlimit", "--fsize=16384", ...command] },
    /^The disk that holds \S+Korvane is full/,
  ],
  [
    "a stray comma in the settings",
    withSettings('{ "KORVANE_BUSINESS_ORIGIN": "https://api.example", }'),
    /service-settings\.json can't be read: it is not valid JSON/,
  ],
  [
    "a setting that is no text",
    withSettings('{ "KORVANE_LOCAL_SERVICES": false }'),
    /service-settings\.json can't be read: the value of KORVANE_LOCAL_SERVICES/,
  ],
])('%s ends in "Startup Failed" with the reason, and exit code 1', async (_, mishap, reason) => {
  const app = await launchKorvane(mishap);
  const exitCode = await app.exited;
  // So that the home can be removed.
  chmodSync(app.paths.userDataDir, 0o700);

  expect(exitCode).toBe(1);
  // One entry in the expected list means exactly one box.
  expect(await dialogsShown(app)).toMatchObject([{ title: "Startup Failed", detail: expect.stringMatching(reason) }]);
  // Nobody answered the box, which is how it goes when it can't be shown.
  await expect.poll(() => app.output().split("Startup Failed\n").at(-1)).toMatch(reason);
  await expect.poll(app.allProcessIds).toEqual([]);
});

test('a signal ends it also while "Startup Failed" is open', async () => {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const app = await launchKorvane({ ...withSettings("{"), display: display.name, onSystemDesktop: true });
  const titles = () => display.run("xdotool", "search", "--onlyvisible", "--name", "", "getwindowname", "%@");
  await expect.poll(titles, { timeout: 30_000 }).toContain("Startup Failed");
  app.process.kill("SIGTERM");
  // Node gives a null code for a process that a signal has killed, so a code here shows that the
  // application exited by itself.
  expect(await app.exited).not.toBeNull();
  await expect.poll(app.allProcessIds).toEqual([]);
  // No poll is needed, as the processes that could show the window are gone.
  expect(titles()).not.toContain("Startup Failed");
});
