import { expect, test, vi } from "vitest";
import { KernelNotInstalledError } from "../kernel/KernelNotInstalledError.ts";
import { mergeChromiumFlags, storeLaunchFlags } from "./launchFlags.ts";
import type { OnRuntimeClosed } from "./NativeRuntime.ts";
import { retryLaunchOnce } from "./retryLaunchOnce.ts";
import { directStartUrl } from "./startUrls.ts";

const hosts = { shellWeb: { url: "https://shell.test", configured: true }, getBrowserServerPort: () => 7 };

test("launch flags replace defaults in place, disabled features add up, and the sandbox stays on", () => {
  const defaults = ["--disable-features=A,,B", "--no-sandbox", "--lang=en", "--kept"];
  const merged = mergeChromiumFlags(defaults, ["--new=a=b", "--lang=zh", "--disable-features=B,C"]);
  expect(merged).toEqual(["--disable-features=A,B,C", "--lang=zh", "--kept", "--new=a=b"]);
});

test.each([
  [undefined, "https://shell.test/welcome?storeId=__direct__&browserServerPort=7"],
  ["https://a.test/?q=1&storeId=s1#top", "https://a.test/?q=1&storeId=__direct__&browserServerPort=7#top"],
  ["a.test?q=1", "a.test?q=1&storeId=__direct__&browserServerPort=7"],
  ["chrome://password-manager/", "chrome://password-manager/"],
  ["chrome://settings/autofill/%50asswords", "chrome://settings/autofill/%50asswords"],
  ["chrome://settings/autofill", "chrome://settings/autofill?storeId=__direct__&browserServerPort=7"],
])("asked for %s, the direct browser starts on %s", (url, expected) => {
  expect(directStartUrl(url, hosts)).toBe(expected);
});

test("a store's flags name its proxy and what is known of its computer, and nothing that is blank", () => {
  const flagsFor = (timezone: string, locale: string, exitIp?: string) =>
    storeLaunchFlags(
      "/p",
      { localProxyPort: 9, fingerprint: { seed: 5, platform: "macos", timezone, locale }, exitIp },
      [],
    ).filter((flag) => /proxy-server|lang|timezone|webrtc-ip=|load-extension/.test(flag));
  expect(flagsFor("", "")).toEqual(["--proxy-server=http://127.0.0.1:9"]);
  expect(flagsFor("UTC", "en-US", "203.0.113.7").slice(1)).toEqual([
    "--fingerprint-timezone=UTC",
    "--lang=en-US",
    "--accept-lang=en-US,en",
    "--fingerprint-webrtc-ip=203.0.113.7",
  ]);
});

test("a start address can't be a flag", () => {
  expect(() => directStartUrl(" --renderer-cmd-prefix=touch x", hosts)).toThrow("Invalid browser start address");
});

test.each([
  { failures: [], outcome: "launched", attempts: 1 },
  { failures: ["no pid"], outcome: "launched", attempts: 2 },
  { failures: ["no pid", "again"], outcome: "again", attempts: 2 },
  { failures: ["KERNEL_NOT_INSTALLED"], outcome: "KERNEL_NOT_INSTALLED", attempts: 1 },
])("after $failures only the last attempt's browser is reported closed", async ({ failures, outcome, attempts }) => {
  const onClosed = vi.fn();
  const attempt = vi.fn(async (notify: OnRuntimeClosed) => {
    const failure = failures[attempt.mock.calls.length - 1];
    notify("last_window_closed");
    if (failure) throw failure === "KERNEL_NOT_INSTALLED" ? new KernelNotInstalledError() : new Error(failure);
  });
  const launch = retryLaunchOnce(attempt, onClosed, { log: () => {}, now: Date.now });
  expect(await launch.then(() => "launched").catch(({ message }) => message)).toBe(outcome);
  expect([attempt.mock.calls.length, onClosed.mock.calls]).toEqual([attempts, [["last_window_closed"]]]);
});
