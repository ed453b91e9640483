import { execFileSync } from "node:child_process";
import { existsSync, linkSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { findStorageTrouble } from "@korvane/files";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../app/temporaryFolder.fixture.ts";
import type { KernelManagerOptions } from "./KernelManager.ts";
import { KERNEL_BINARY_PATH_VARIABLE } from "./kernelEnvironment.ts";
import { findBinaryInDir } from "./kernelLayout.ts";
import { createTestKernelManager } from "./kernelManager.fixture.ts";

vi.mock("node:fs/promises", { spy: true });
vi.mock("@korvane/files", { spy: true });

const KEY = `${process.platform}-${process.arch}`;

function writeFiles(folder: string, files: Record<string, string>): string {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
  return folder;
}

async function setUp(changes?: Partial<KernelManagerOptions>) {
  const made = await createTestKernelManager(changes);
  const { userDataDir, resourcesPath, env } = made.options;
  const kernelDir = join(userDataDir, "browser-mode/kernel");
  const bundledDir = join(resourcesPath, "bundled-chromium");
  return {
    ...made,
    wanted: made.services.kernelVersion(),
    kernelDir,
    bundledDir,
    published: () => env[KERNEL_BINARY_PATH_VARIABLE] && relative(kernelDir, env[KERNEL_BINARY_PATH_VARIABLE]),
    versions: () => readdirSync(join(kernelDir, KEY)).filter((name) => !name.startsWith(".")),
    preinstall: (version: string, source: string) =>
      writeFiles(join(kernelDir, KEY), {
        ".installed-version": version,
        ".installed-source": source,
        [`${version}/chrome`]: "earlier",
      }),
    bundleArchive(version: string, files: Record<string, string>) {
      writeFiles(bundledDir, { "version.txt": `${version}\n` });
      execFileSync("tar", [
        "-czf",
        join(bundledDir, "korvane.tar.gz"),
        "-C",
        writeFiles(temporaryFolder(), files),
        ".",
      ]);
    },
  };
}

describe("a development build", () => {
  test("downloads the store's version once for all who ask, and removes the one before", async () => {
    const { kernelManager, wanted, services, events, published, versions, preinstall, kernelDir } = await setUp();
    preinstall("old", "bundled:old");
    await Promise.all([kernelManager.ensureReady(), kernelManager.ensureReady()]);
    await kernelManager.ensureReady();

    expect(services.calls({ path: "*.tar.gz" })).toHaveLength(1);
    expect(events.slice(0, 3)).toEqual([
      { type: "kernel:downloading", percent: 100, message: "Downloading 0/0 MB" },
      { type: "kernel:extracting" },
      { type: "kernel:ready", version: wanted, platform: process.platform },
    ]);
    expect([published(), versions()]).toEqual([`${KEY}/${wanted}/chrome`, [wanted]]);
    expect(readdirSync(join(kernelDir, KEY, wanted))).toEqual(["chrome"]);
  });

  test.each([
    ["a bad checksum", { path: "*.sha256", raw: "0".repeat(64) }, "checksum mismatch"],
    ["an empty checksum", { path: "*.sha256", raw: "" }, "checksum mismatch"],
    ["no checksum", { path: "*.sha256", status: 404 }, "HTTP 404"],
    ["half an archive", { path: "*.tar.gz", cut: true as const }, "terminated"],
    ["a redirect", { path: "*.tar.gz", status: 302 }, "Download failed: HTTP 302"],
  ])("unpacks nothing and keeps what it has after %s", async (_name, fault, message) => {
    const { kernelManager, wanted, services, events, versions, preinstall, kernelDir } = await setUp();
    preinstall("old", "bundled:old");
    services.addFault({ ...fault, times: 1 });
    await expect(kernelManager.ensureReady()).rejects.toThrow(message);

    expect(events.filter(({ type }) => type !== "kernel:downloading")).toEqual([]);
    expect([versions(), readdirSync(join(kernelDir, ".tmp"))]).toEqual([["old"], []]);
    await kernelManager.ensureReady();
    expect(versions()).toEqual([wanted]);
  });

  test("says so when the disk has no room for the unpacked kernel", async () => {
    const { kernelManager, services } = await setUp();
    services.addFault({ path: "*.tar.gz", cut: true, times: 1 });
    vi.mocked(findStorageTrouble).mockReturnValueOnce("disk-full");
    await expect(kernelManager.ensureReady()).rejects.toThrow("ENOSPC");
  });

  test.each([
    [{ status: 503 }, "HTTP 503"],
    [{ raw: "{}" }, `No kernel version for platform: ${KEY}`],
    [{ raw: JSON.stringify({ [KEY]: "../.." }) }, "Invalid kernel version"],
  ])("needs an installed kernel when the manifest is %j", async (fault, message) => {
    const { kernelManager, services, published, preinstall } = await setUp();
    services.addFault({ path: "*/manifest.json", ...fault });
    await expect(kernelManager.ensureReady()).rejects.toThrow(message);
    preinstall("old", "downloaded:elsewhere:old");
    await kernelManager.ensureReady();
    expect(published()).toBe(`${KEY}/old/chrome`);
  });

  test.each([
    ["bundled", 0],
    ["downloaded:https://another.test", 1],
  ])("with the wanted version from %s downloads %i times", async (source, downloads) => {
    const { kernelManager, wanted, services, preinstall } = await setUp();
    preinstall(wanted, `${source}:${wanted}`);
    await kernelManager.ensureReady();
    expect(services.calls({ path: "*.tar.gz" })).toHaveLength(downloads);
  });

  test("doesn't fall back on a kernel whose removal was cut short", async () => {
    const { kernelManager, wanted, services, preinstall, kernelDir } = await setUp();
    preinstall(wanted, `downloaded:elsewhere:${wanted}`);
    vi.mocked(rm).mockImplementation(async (path, options) => {
      if (path === join(kernelDir, KEY, wanted)) throw new Error("cut short");
      rmSync(path, options);
    });
    onTestFinished(() => void vi.mocked(rm).mockReset());
    await expect(kernelManager.ensureReady()).rejects.toThrow("cut short");
    services.addFault({ path: "*/manifest.json", status: 503 });
    await expect(kernelManager.ensureReady()).rejects.toThrow("HTTP 503");
  });

  test("doesn't exchange the folder that a browser runs from for the same version of another store", async () => {
    const { kernelManager, wanted, preinstall, kernelDir } = await setUp();
    preinstall(wanted, `downloaded:elsewhere:${wanted}`);
    kernelManager.retain();
    await kernelManager.ensureReady();
    expect(readFileSync(join(kernelDir, KEY, wanted, "chrome"), "utf8")).toBe("earlier");
  });

  test("removes no kernel under a running browser", async () => {
    const { kernelManager, wanted, published, versions, preinstall, kernelDir } = await setUp();
    preinstall("old", "bundled:old");
    const release = kernelManager.retain();
    await kernelManager.ensureReady();
    await expect(kernelManager.clearKernel()).rejects.toThrow("KERNEL_IN_USE");
    expect(versions()).toEqual([wanted, "old"]);
    release();
    await kernelManager.clearKernel();
    expect([published(), existsSync(kernelDir)]).toEqual([undefined, false]);
  });
});

describe("a release", () => {
  test("unpacks its own kernel at start, in place of a downloaded one and of what a crash left", async () => {
    const { kernelManager, services, published, preinstall, bundleArchive, kernelDir } = await setUp({
      isPackaged: true,
    });
    preinstall("2", "downloaded:https://store.test:2");
    writeFiles(kernelDir, { ".tmp/left.staging/chrome": "" });
    bundleArchive("2", { chrome: "bundled" });
    await kernelManager.setupEnv();
    expect([published(), existsSync(join(kernelDir, ".tmp"))]).toEqual([`${KEY}/2/chrome`, false]);

    await kernelManager.prepareOnAppStart();
    expect([readFileSync(join(kernelDir, KEY, "2/chrome"), "utf8"), services.calls()]).toEqual(["bundled", []]);
  });

  test("copies a kernel that it ships unpacked, and counts as having one even when cleared", async () => {
    const { kernelManager, bundledDir, kernelDir } = await setUp({ isPackaged: true });
    writeFiles(bundledDir, { "version.txt": "3", korvane: "12345", "locales/en.pak": "123" });
    await kernelManager.ensureReady();
    linkSync(join(kernelDir, KEY, "3/korvane"), join(kernelDir, KEY, "3/linked"));
    const markerBytes = "3bundled:3".length;
    const info = { directory: kernelDir, installed: true, version: "3", platform: process.platform };
    expect(await kernelManager.getInfo()).toEqual({ ...info, sizeBytes: 8 + markerBytes });
    await kernelManager.clearKernel();
    expect(await kernelManager.getInfo()).toEqual({ ...info, sizeBytes: 0 });
  });

  test.each<[Record<string, string>, string]>([
    [{ "version.txt": "", chrome: "" }, "BUNDLED_KERNEL_VERSION_MISSING"],
    [{ "version.txt": "..", chrome: "" }, "BUNDLED_KERNEL_VERSION_MISSING"],
    [{ "version.txt": "1" }, "BUNDLED_KERNEL_SOURCE_MISSING"],
    [{ "version.txt": "1", "korvane.tar.gz": "no archive" }, "tar exited with code"],
  ])("with the resources %j only logs at start, and fails a launch", async (files, message) => {
    const { kernelManager, bundledDir, logged } = await setUp({ isPackaged: true });
    writeFiles(bundledDir, files);
    await kernelManager.prepareOnAppStart();
    expect(logged).toMatchObject([{ level: "error", message: "[browser-mode] kernel prewarm failed:" }]);
    await expect(kernelManager.ensureReady()).rejects.toThrow(message);
  });

  test("keeps the installed version when the new archive has no binary at its top", async () => {
    const { kernelManager, versions, preinstall, bundleArchive } = await setUp({ isPackaged: true });
    preinstall("1", "bundled:1");
    bundleArchive("2", { "inner/chrome": "" });
    await expect(kernelManager.ensureReady()).rejects.toThrow("KERNEL_NOT_INSTALLED");
    expect(versions()).toEqual(["1"]);
  });
});

test("a platform without a kernel is named", async () => {
  const { kernelManager } = await setUp({ platform: "win32", arch: "arm64" });
  for (const operation of ["setupEnv", "ensureReady", "getInfo"] as const) {
    await expect(kernelManager[operation]()).rejects.toThrow("Unsupported platform: win32 arm64");
  }
});

test.each([
  ["darwin", ["Chromium.app/Contents/MacOS/.hidden", "B.app/Contents/MacOS/A"], "B.app/Contents/MacOS/B"],
  ["win32", ["a.exe"], "Korvane.exe"],
  ["win32", ["a.dll"], "other.exe"],
])("on %s the binary beside %j is %s", (platform, others, binary) => {
  const folder = writeFiles(temporaryFolder(), Object.fromEntries([...others, binary].map((name) => [name, ""])));
  expect(findBinaryInDir(folder, platform)).toBe(join(folder, binary));
});
