import { execFile, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { promisify } from "node:util";
import { expect, onTestFinished, test, vi } from "vitest";
import { childEnvironment } from "../app/environment.ts";
import { buildProgram } from "../testing/contract/buildProgram.fixture.ts";
import { processFamily, signal } from "../testing/real/processFamily.ts";
import { createImages } from "./createImages.ts";
import { Programs } from "./Programs.ts";
import { systemDesktop } from "./systemDesktop.ts";

const program = buildProgram();

function makeHome(): string {
  const home = mkdtempSync(join(tmpdir(), "shell-desktop-"));
  onTestFinished(() => {
    for (const pid of processFamily(home)) signal(pid, "SIGKILL");
    rmSync(home, { recursive: true, maxRetries: 5 });
  });
  return home;
}

function desktopIn(env: NodeJS.ProcessEnv, log = vi.fn(), onMissing = vi.fn()) {
  return systemDesktop(new Programs(childEnvironment(env)), { appName: "Probe" }, log, onMissing);
}

test("without display, message bus and keyring, every service says so", async () => {
  const env = { HOME: makeHome(), PATH: process.env.PATH, DBUS_SYSTEM_BUS_ADDRESS: "unix:path=/nowhere" };
  const app = spawn(process.execPath, [program.entry, "--try-desktop"], { env });
  const [answers, log] = await Promise.all([text(app.stdout), text(app.stderr)]);
  expect(JSON.parse(answers)).toEqual({
    tray: null,
    message: "SHELL_UNAVAILABLE",
    messageSync: "SHELL_UNAVAILABLE",
    open: "SHELL_UNAVAILABLE",
    save: "SHELL_UNAVAILABLE",
    notifications: false,
    openExternal: "SHELL_UNAVAILABLE",
    openPath: expect.stringContaining("no display"),
    copyImage: false,
    imageIsEmpty: true,
    thumbnail: "THUMBNAIL_FAILED",
    startBlocker: "SHELL_UNAVAILABLE",
    secureStorage: false,
    encrypt: "SHELL_UNAVAILABLE",
    decrypt: "SHELL_UNAVAILABLE",
    absent: [null, null, null, null],
  });
  expect(log).toContain("could not be shown in its folder");
  expect(log).toContain("install gnome-keyring");
  await expect.poll(() => processFamily(env.HOME)).toEqual([]);
});

test("a missing program is named with the command that installs it", async () => {
  const [log, onMissing] = [vi.fn(), vi.fn()];
  const env = { PATH: makeHome(), DISPLAY: ":0", DBUS_SESSION_BUS_ADDRESS: "unix:path=/bus" };
  const desktop = desktopIn(env, log, onMissing);
  await expect(desktop.dialogs.open(null, { pick: "file" })).rejects.toThrow("sudo apt-get install yad");
  await expect(desktop.secureStorage.encrypt("")).rejects.toThrow("sudo apt-get install libsecret-tools");
  expect(await desktop.opener.openPath(tmpdir())).toContain("sudo apt-get install xdg-utils");
  expect(await desktop.trays.create(createImages(new Programs({})).fromFile(""))).toBeNull();
  expect(log).toHaveBeenLastCalledWith(expect.stringContaining("sudo apt-get install yad"));
  expect(onMissing.mock.calls.flat()).toEqual([
    { feature: "dialogs", installCommand: "sudo apt-get install yad" },
    { feature: "keyring", installCommand: "sudo apt-get install libsecret-tools" },
    { feature: "opening", installCommand: "sudo apt-get install xdg-utils" },
  ]);
});

test.each([
  ["The name org.freedesktop.secrets was not provided by any .service files", 1],
  ["Cannot create an item in a locked collection", 0],
])('where secret-tool says "%s", %i keyring is to be installed', async (complaint, count) => {
  const [home, onMissing] = [makeHome(), vi.fn()];
  writeFileSync(join(home, "secret-tool"), `#!/bin/sh\necho "${complaint}" >&2; exit 1`, { mode: 0o755 });
  const { secureStorage } = desktopIn({ PATH: home, DBUS_SESSION_BUS_ADDRESS: "unix:path=/bus" }, vi.fn(), onMissing);
  expect(await secureStorage.isAvailable()).toBe(false);
  expect(onMissing).toHaveBeenCalledTimes(count);
});

test("an opener that succeeds or stays has opened; one that fails is an error", async () => {
  const home = makeHome();
  const script = `#!/bin/sh\necho "$1" >> "$HOME/opened"\ncase "$1" in *fails*) exit 3;; *stays*) exec /bin/sleep 60;; esac`;
  writeFileSync(join(home, "xdg-open"), script, { mode: 0o755 });
  const { opener } = desktopIn({ HOME: home, PATH: home, DISPLAY: ":0" });
  await opener.openExternal("https://stays.test/?a=1&b=$(id)");
  await expect(opener.openExternal("https://fails.test/")).rejects.toMatchObject({ code: "OPEN_FAILED" });
  expect(await opener.openPath(join(home, "missing"))).toContain("no such file");
  opener.showItemInFolder(join(home, "xdg-open"));
  await expect
    .poll(() => readFileSync(join(home, "opened"), "utf8").split("\n"))
    .toEqual(["https://stays.test/?a=1&b=$(id)", "https://fails.test/", home, ""]);
});

test("a blocker holds its inhibitor until it is stopped", async () => {
  const home = makeHome();
  writeFileSync(join(home, "systemd-inhibit"), '#!/bin/sh\nshift 3\nexec "$@"', { mode: 0o755 });
  const { power } = desktopIn({ HOME: home, PATH: `${home}:${process.env.PATH}` });
  const id = power.startBlocker();
  await expect.poll(() => processFamily(home)).toHaveLength(1);
  expect(power.isBlocking(id)).toBe(true);
  power.stopBlocker(id);
  expect(power.isBlocking(id)).toBe(false);
  await expect.poll(() => processFamily(home)).toEqual([]);
});

const hasKeyringDaemon = ["/usr/bin/gnome-keyring-daemon", "/usr/bin/dbus-daemon"].every(existsSync);

test.runIf(hasKeyringDaemon)(
  "the key is made once in a real keyring, and not replaced while that is locked",
  async () => {
    const home = makeHome();
    const env = {
      HOME: home,
      XDG_RUNTIME_DIR: home,
      PATH: process.env.PATH,
      DBUS_SESSION_BUS_ADDRESS: `unix:path=${home}/bus`,
    };
    const bus = spawn("dbus-daemon", ["--session", `--address=${env.DBUS_SESSION_BUS_ADDRESS}`, "--print-address"], {
      env,
    });
    await once(bus.stdout, "data");
    spawn("gnome-keyring-daemon", ["--foreground", "--unlock", "--components=secrets"], { env }).stdin.end("password");
    const gdbus = (command: string, ...args: string[]) =>
      promisify(execFile)("gdbus", [command, "--session", ...args], { env });
    await gdbus("wait", "--timeout=20", "org.freedesktop.secrets");

    const sealed = await desktopIn(env).secureStorage.encrypt("店 token");
    const nextRun = desktopIn(env).secureStorage;
    expect(await nextRun.decrypt(sealed)).toBe("店 token");
    await expect(nextRun.decrypt(sealed.slice(0, -1))).rejects.toMatchObject({ code: "DECRYPTION_FAILED" });

    const service = ["--dest=org.freedesktop.secrets", "--object-path=/org/freedesktop/secrets"];
    await gdbus(
      "call",
      ...service,
      "--method=org.freedesktop.Secret.Service.Lock",
      "['/org/freedesktop/secrets/collection/login']",
    );
    await expect(desktopIn(env).secureStorage.encrypt("")).rejects.toThrow("it is locked");
  },
);

test("a video's thumbnail fits the size and keeps its shape", async () => {
  const video = join(makeHome(), "-a: clip.webm");
  execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "color=red:size=640x360:duration=0.1", `file:${video}`]);
  const image = await createImages(new Programs(process.env)).thumbnail(video, 160, 160);
  expect([image.width, image.height]).toEqual([160, 90]);
  expect(image.toBitmap()[2]).toBeGreaterThan(240);
});
