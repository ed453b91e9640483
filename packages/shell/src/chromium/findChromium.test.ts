import { expect, test } from "vitest";
import { findChromium } from "./findChromium.ts";

const among =
  (...paths: string[]) =>
  (path: string) =>
    paths.includes(path);

test("the binary is preferred to the script on the PATH", () => {
  const env = { PATH: "/opt/bin:/usr/bin" };
  expect(findChromium(env, among("/usr/bin/chromium", "/usr/lib/chromium/chromium"))).toBe(
    "/usr/lib/chromium/chromium",
  );
  expect(findChromium(env, among("/opt/bin/chromium-browser"))).toBe("/opt/bin/chromium-browser");
});

test("without Chromium, the error names the command that installs it", () => {
  expect(() => findChromium({ PATH: "/usr/bin" }, among())).toThrow(
    expect.objectContaining({
      code: "SHELL_UNAVAILABLE",
      message: expect.stringContaining("apt-get install chromium"),
    }),
  );
});
