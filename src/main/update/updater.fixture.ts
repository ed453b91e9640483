/*
 * Gives the updater's tests a small world of real folders, real tar archives and local services.
 * The release is installed once in a temporary home; publishing adds newer ones to the feed, and
 * each launch builds a new updater over the same folders, so a second launch finds what the first
 * has left. The shell, the log, the reporter and the exit are test doubles, and what the updater
 * broadcasts is collected in order for the tests to look through. The home and the services go
 * away when the test finishes.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type LocalServices, startLocalServices } from "@korvane/local-services";
import type { Platform } from "@korvane/shell";
import { expect, onTestFinished, vi } from "vitest";
import type { RequestChannel } from "#shared/channels/channelContracts.ts";
import { createRecordingReporter } from "#shared/failures/recordingReporter.fixture.ts";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import type { StartState } from "#shared/update/updateRecords.ts";
import { createRegistryWithPage } from "../app/registryWithPage.fixture.ts";
import { resolveUserDataPaths } from "../app/userDataPaths.ts";
import { UpdateJournal } from "./journal/UpdateJournal.ts";
import { Updates } from "./updates.ts";

/**
 * Takes the part after "update:" from the names of the request channels, so that a misspelt
 * request in a test doesn't compile.
 */
type UpdateRequest = RequestChannel extends infer Name ? (Name extends `update:${infer Rest}` ? Rest : never) : never;

/** Of whichever event a test looks at. */
type Payload = ReturnType<typeof JSON.parse>;

export interface LaunchOptions {
  version?: string;
  platform?: Platform;
}

/** An installed release 1.0.0 in a home of its own, a feed, and launches of whatever the folder holds. */
export async function installRelease() {
  const home = mkdtempSync(join(tmpdir(), "korvane-updates-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const services = await startLocalServices();
  onTestFinished(() => services.close());
  const root = join(home, "korvane");
  addVersion(root, "1.0.0");
  // The link's target is relative to the root. Tests read it to see which version is installed:
  // "1.0.0" before an installation, "2.0.0" after it.
  symlinkSync("1.0.0", join(root, "current"));
  const userDataDir = join(home, "profile");
  mkdirSync(userDataDir);

  return {
    home,
    root,
    services,
    paths: resolveUserDataPaths(userDataDir),
    // The extra fields go to the feed's entry, such as a mandatory flag or a wrong hash.
    publish: (version: string, release: object = {}) => publish(services, home, version, release),
    launch: (options: LaunchOptions = {}) => launch({ home, root, services, userDataDir }, options),
  };
}

/**
 * Serves both the installed root and the folder to be packed, so the two have the same layout.
 */
function addVersion(root: string, version: string): void {
  mkdirSync(join(root, version, "resources"), { recursive: true });
  writeFileSync(join(root, version, "resources/launcher.sh"), "");
  writeFileSync(join(root, version, "package.json"), JSON.stringify({ version, packaged: true }));
}

/** An archive as `npm run release` makes it, of an application that has nothing but its version. */
function publish(services: LocalServices, home: string, version: string, release: object): void {
  const folder = join(home, "releases");
  addVersion(join(folder, "korvane"), version);
  const file = join(folder, `korvane-${version}.tar.gz`);
  // With -C the names in the archive start at korvane/2.0.0 instead of holding the path of the
  // temporary folder.
  execFileSync("tar", ["-czf", file, "-C", folder, `korvane/${version}`]);
  // The test's fields come last and so override the version and the file.
  services.release({ version, file, ...release });
}

interface Ground {
  home: string;
  root: string;
  services: LocalServices;
  userDataDir: string;
}

async function launch(ground: Ground, { version = "1.0.0", platform = "linux" }: LaunchOptions) {
  const { home, root, services, userDataDir } = ground;
  const paths = resolveUserDataPaths(userDataDir);
  const options = { platform, userData: userDataDir, home, isPackaged: true };
  const { shell, registry: ipcRegistry, ask } = await createRegistryWithPage(options);
  // The running version is what the test says, whatever the link points to. A launch as 1.0.0
  // after installing 2.0.0 would play an update that didn't arrive.
  shell.app.version = version;
  const resources = join(home, "resources");
  const moved: Record<string, string> = { app: join(root, version), resources };
  // Held before the spy takes its place; calling the shell's method from inside the mock would
  // call the mock again without end.
  const path = shell.app.path.bind(shell.app);
  vi.spyOn(shell.app, "path").mockImplementation((name) => moved[name] ?? path(name));

  const events: { channel: string; payload: Payload }[] = [];
  const log = createRecordingLogger();
  const address = { url: services.url, configured: true };
  // Never settles, as an exit never returns to its caller. A test can't await a call that ends
  // here and has to look at the mock's calls instead.
  const exitInOrder = vi.fn(() => new Promise<never>(() => {}));
  const updates = new Updates({
    shell,
    settings: { updateFeed: address, website: address, releases: address },
    paths,
    env: { XDG_CACHE_HOME: join(home, "cache") },
    arch: process.arch,
    log,
    reporter: createRecordingReporter(),
    broadcast: (channel, payload) => void events.push({ channel, payload }),
    getAppContext: () => null,
    flushReports: async () => {},
    exitInOrder,
    fetch,
    now: Date.now,
  });
  // Done at launch, apart from start, so that a test can ask for the snapshot before the updater
  // proper is registered.
  updates.registerEarlyIpc(ipcRegistry);
  onTestFinished(() => ipcRegistry.dispose());

  const request = (name: UpdateRequest, ...args: unknown[]) => ask(`update:${name}`, ...args);
  // Filters anew on each call, so a polling test sees events that came in since.
  const heard = (name: string) =>
    events.filter(({ channel }) => channel === `update:${name}`).map((event) => event.payload);
  return {
    shell,
    updates,
    log,
    events,
    exitInOrder,
    request,
    heard,
    tellStartState: (state: StartState) => ask("update:start-state", state),
    // Reads the journal from disk each time, and so also sees what an earlier launch has written
    // there.
    journal: () => new UpdateJournal(userDataDir, log, Date.now).read(),
    start: () =>
      updates.registerAutoUpdater({
        ipcRegistry,
        // Nothing has to be saved here, so the work runs at once with a callback that does
        // nothing.
        withDraftSaveProtectionForUpdate: async (work) => work(() => {}),
        hasMainWindow: () => true,
      }),
    /** Waits for an event of that name, and gives the last. */
    async until(name: string): Promise<Payload> {
      // Events that came before the call count too. A test that waits for a second one of the same
      // name has to look at their number or contents itself.
      await eventually(() => heard(name).length).toBeGreaterThan(0);
      return heard(name).at(-1);
    },
    /** As a user who takes what is offered. */
    async getUpdate() {
      // The check has to come first: its offer creates the session that the download must name.
      expect(await request("check")).toMatchObject({ status: "available" });
      const { updateSessionId } = await request("get-snapshot");
      expect(await request("download", { updateSessionId })).toEqual({ status: "accepted" });
      return { updateSessionId };
    },
  };
}

/** Real files and requests take their time on a busy machine. */
export const eventually = <Value>(look: () => Value) => expect.poll(look, { timeout: 15_000 });

/** A program that plays the Windows helper or installer. */
export function writeProgram(path: string, script: string): void {
  // Runs the script with the same Node that runs the tests; it needs the executable bit below to
  // be started as a program.
  writeFileSync(path, `#!${process.execPath}\n${script}`);
  chmodSync(path, 0o755);
}
