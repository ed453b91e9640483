import type { Platform } from "@korvane/shell";
import { expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { UrlScheme } from "./UrlScheme.ts";

const BUNDLE = '/Apps/my "$(own)" shell.app';
const EXE = `${BUNDLE}/Contents/MacOS/shell`;
const UNPATCHED = { "Print :CFBundleIdentifier": "org.shell\n" };
const PATCHED = {
  "Print :CFBundleIdentifier": "com.korvane.desktop.dev\n",
  "Print :CFBundleURLTypes:0:CFBundleURLSchemes:0": "korvane\n",
};

function runOn(platform: Platform, { isPackaged = false, plist = UNPATCHED, failingTool = "" } = {}) {
  const changes: string[][] = [];
  const registerUrlScheme = vi.fn(() => true);
  const urlScheme = new UrlScheme({
    scheme: "korvane",
    platform,
    app: { isPackaged, path: (name) => (name === "exe" ? EXE : "/project"), registerUrlScheme },
    log: createRecordingLogger(),
    async runTool(tool, args) {
      const [, command = ""] = args;
      if (command.startsWith("Print")) return Reflect.get(plist, command) ?? Promise.reject(new Error("No such key"));
      changes.push(args);
      return tool === failingTool ? Promise.reject(new Error(`${tool} failed`)) : "";
    },
  });
  return { urlScheme, changes, registered: () => registerUrlScheme.mock.calls };
}

const PLAINLY = [["korvane", undefined]];
test.each([
  { platform: "linux", run: {}, calls: [] },
  { platform: "win32", run: { isPackaged: true }, calls: PLAINLY },
  { platform: "win32", run: {}, calls: [["korvane", [EXE, "/project"]]] },
  { platform: "darwin", run: { isPackaged: true }, calls: PLAINLY },
  { platform: "darwin", run: { plist: PATCHED }, calls: PLAINLY },
] as const)("on $platform (%#) the scheme is registered and no bundle is changed", async ({ platform, run, calls }) => {
  const { urlScheme, changes, registered } = runOn(platform, run);
  await urlScheme.register();
  await urlScheme.patchDevBundle();
  expect({ calls: registered(), changes }).toEqual({ calls, changes: [] });
});

test("a development bundle on macOS is patched and signed, its path passed as it is", async () => {
  const { urlScheme, changes, registered } = runOn("darwin");
  await urlScheme.patchDevBundle();
  expect(changes).toContainEqual([
    "-c",
    "Add :CFBundleURLTypes:0:CFBundleURLSchemes:0 string korvane",
    `${BUNDLE}/Contents/Info.plist`,
  ]);
  expect(changes.at(-1)).toEqual(["--force", "-s", "-", BUNDLE]);
  expect(registered()).toEqual(PLAINLY);
});

test("a patch whose signing fails is taken back", async () => {
  const { urlScheme, changes, registered } = runOn("darwin", { failingTool: "codesign" });
  await expect(urlScheme.patchDevBundle()).rejects.toThrow("codesign failed");
  const lastCommands = changes.slice(-2).map(([, command]) => command);
  expect(lastCommands).toEqual(["Set :CFBundleIdentifier org.shell", "Delete :CFBundleURLTypes"]);
  expect(registered()).toEqual([]);
});
