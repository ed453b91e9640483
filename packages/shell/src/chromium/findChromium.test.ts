import { expect, test } from "vitest";
import { findChromium } from "./findChromium.ts";

const SNAP = { "/snap/bin/chromium": "/usr/bin/snap" };
const SCRIPT = { "/usr/bin/chromium": "/usr/bin/chromium" };
const BINARY = { "/usr/lib/chromium/chromium": "/usr/lib/chromium/chromium" };

/** `programs` are paths, with what they lead to. */
const findAmong = (programs: Record<string, string>) =>
  findChromium({ PATH: "/snap/bin:/usr/bin" }, (path) => programs[path]);

test("the binary is preferred to the script on the PATH, and either to a snap", () => {
  expect(findAmong({ ...SNAP, ...SCRIPT, ...BINARY })).toBe("/usr/lib/chromium/chromium");
  expect(findAmong({ ...SNAP, ...SCRIPT })).toBe("/usr/bin/chromium");
});

test.each([{}, SNAP])(
  "without a Chromium that can be used, the error names the command that installs it",
  (programs) => {
    expect(() => findAmong(programs)).toThrow(
      expect.objectContaining({
        code: "SHELL_UNAVAILABLE",
        message: expect.stringContaining("apt-get install chromium"),
      }),
    );
  },
);
