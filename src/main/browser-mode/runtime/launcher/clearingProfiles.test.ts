import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { temporaryFolder } from "../../../app/temporaryFolder.fixture.ts";
import { BrowserKeys } from "../../network/server/BrowserKeys.ts";
import { createExtensionErrorReportIdentitySync } from "../devtools/extension/createExtensionErrorReportIdentitySync.ts";
import { BrowserLauncher } from "./BrowserLauncher.ts";

const listProcesses = vi.hoisted(() => vi.fn(async () => ""));
vi.mock("./processes/SystemProcesses.ts", () => ({
  createSystemProcesses: () => ({ platform: "linux", run: listProcesses }),
}));

function setUp(files: string[]) {
  const userDataDir = temporaryFolder();
  const profiles = join(userDataDir, "browser-mode/profiles");
  for (const path of files.map((file) => join(profiles, file))) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, "");
  }
  const launcher = new BrowserLauncher({
    userDataDir,
    appDir: userDataDir,
    resourcesPath: userDataDir,
    isPackaged: false,
    platform: "linux",
    env: {},
    kernelManager: { ensureReady: vi.fn(), retain: vi.fn() },
    shellWeb: { url: "https://shell.test", configured: true },
    getBrowserServerPort: () => undefined,
    browserKeys: new BrowserKeys(),
    identitySync: createExtensionErrorReportIdentitySync(),
    now: Date.now,
    log: createRecordingLogger(),
    logBrowserMode: () => {},
  });
  return { launcher, left: () => readdirSync(profiles, { recursive: true }).sort() };
}

test("clearing a company's stores keeps their bookmarks, and all of another company", async () => {
  const signIns = [
    "c1/s1/Default/Cookies",
    "c1/s1/Default/History/x",
    "c1/s1/Cache/Bookmarks",
    "c1/s2/Default/Cookies",
  ];
  const { launcher, left } = setUp([...signIns, "c1/s1/Default/Bookmarks", "c2/s1/Cookies"]);
  await launcher.clearProfile(undefined, "c1");
  await launcher.clearProfile(undefined, "never-opened");
  expect(left()).toEqual(["c1", "c1/s1", "c1/s1/Default", "c1/s1/Default/Bookmarks", "c2", "c2/s1", "c2/s1/Cookies"]);
});

test("nothing is cleared while it isn't known whether a browser uses the profile", async () => {
  const { launcher, left } = setUp(["c1/s1/Cookies"]);
  listProcesses.mockRejectedValueOnce(new Error("no ps"));
  await expect(launcher.clearProfile("s1", "c1")).rejects.toThrow("could not be listed");
  expect(left()).toContain("c1/s1/Cookies");
});

test("a profile that is being cleared refuses a launch and a second clear", async () => {
  const { launcher } = setUp([]);
  const fingerprint = { seed: 1, platform: "linux", timezone: "", locale: "" };
  const launch = { lifecycleId: "l", storeId: "s1", companyId: "c1", localProxyPort: 1, fingerprint };
  const outcomes = await Promise.allSettled([
    launcher.clearProfile("s1", "c1"),
    launcher.clearProfile("s1", "c1"),
    launcher.launchStore(launch, vi.fn()),
  ]);
  expect(outcomes).toMatchObject([
    { status: "fulfilled" },
    { reason: { message: "Browser profile is already being cleared" } },
    { reason: { code: "PROFILE_BEING_CLEARED" } },
  ]);
});

test.each([
  ["s1", undefined],
  [undefined, ".."],
  ["../c2/s1", "c1"],
  ["", "c1"],
  ["s1", "browser-workspace"],
])("the store %j of the company %j names no profile", async (storeId, companyId) => {
  const { launcher, left } = setUp(["c1/s1/Cookies", "c2/s1/Cookies"]);
  await expect(launcher.clearProfile(storeId, companyId)).rejects.toThrow();
  expect(left()).toHaveLength(6);
});
