import { spawn } from "node:child_process";
import { access } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { isLoopbackHost } from "@korvane/settings";
import type { Desktop } from "../api/desktop.ts";
import { hasDisplay } from "../app/environment.ts";
import { findChromium, ROOT_FLAGS } from "../chromium/findChromium.ts";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";
import type { Programs } from "./Programs.ts";
import { requireWebAddress } from "./requireWebAddress.ts";

/** xdg-open may stay for as long as the program that it started, so nobody waits longer to hear how it ends. */
const PATIENCE_MS = 3_000;
const FILE_MANAGER_TIMEOUT_MS = 10_000;
const SHOW_ITEMS = [
  "call",
  "--session",
  "--dest=org.freedesktop.FileManager1",
  "--object-path=/org/freedesktop/FileManager1",
  "--method=org.freedesktop.FileManager1.ShowItems",
];

export type Opener = Omit<Desktop, "copyImage">;

/** Hands links, files and folders to the user's own programs. */
export class SystemOpener implements Opener {
  constructor(
    private readonly programs: Programs,
    private readonly log: (message: string) => void,
  ) {}

  readonly openExternal = async (url: string, isAwaited = () => false): Promise<void> => {
    const address = requireWebAddress(url);
    let isCallerWaiting = true;
    const opened = this.#open(address, "the link").catch((error) => {
      // Browsers refuse to run as root, who then couldn't even reach the local sign-in page. Without its sandbox
      // Chromium does run; we accept that only for a page from this machine.
      const isLocalForRoot = process.getuid?.() === 0 && isLoopbackHost(new URL(address).hostname);
      // A browser that has shown the page may also end badly, hours later.
      const isWanted = isCallerWaiting || isAwaited();
      if (!isLocalForRoot || !isWanted || error instanceof ShellUnavailableError) throw error;
      return this.#start(findChromium(this.programs.env), [...ROOT_FLAGS, "--no-first-run", address], "the link");
    });
    await orPatienceEnds(opened);
    isCallerWaiting = false;
  };

  readonly openPath = async (path: string): Promise<string> => {
    try {
      await access(path);
      // An absolute path can't be mistaken for an option or an address.
      await orPatienceEnds(this.#open(resolve(path), path));
      return "";
    } catch (error) {
      return error instanceof Error ? error.message : String(error);
    }
  };

  readonly showItemInFolder = (path: string): void => void this.#showItem(path);

  async #showItem(path: string): Promise<void> {
    if (await this.#askFileManager(path)) return;
    const failure = await this.openPath(dirname(path));
    if (failure) this.log(`${path} could not be shown in its folder. ${failure}`);
  }

  async #askFileManager(path: string): Promise<boolean> {
    const items = JSON.stringify([pathToFileURL(path).href]);
    const asking = this.programs.run("gdbus", [...SHOW_ITEMS, items, '""'], { timeoutMs: FILE_MANAGER_TIMEOUT_MS });
    return asking.then(
      ({ status }) => status === 0,
      () => false,
    );
  }

  /** `what` names the target in an error; a link's own text may hold a secret. */
  async #open(target: string, what: string): Promise<void> {
    if (!hasDisplay(this.programs.env)) {
      throw new ShellUnavailableError("display", `Can't open ${what}: there is no display (DISPLAY is not set).`);
    }
    return this.#start(this.programs.require("xdg-open"), [target], what);
  }

  /** Settles when the program has ended. */
  #start(program: string, args: string[], what: string): Promise<void> {
    // Detached, since the user's browser or editor must outlive us.
    const child = spawn(program, args, { env: this.programs.env, detached: true, stdio: "ignore" });
    child.unref();
    return new Promise((succeed, fail) => {
      child.on("error", fail).on("close", (status) => {
        if (status === 0) return succeed();
        const error = new Error(
          `No program could open ${what} (${basename(program)} ended with ${status ?? "a signal"}).`,
        );
        fail(Object.assign(error, { code: "OPEN_FAILED" }));
      });
    });
  }
}

/** What fails later can still be followed by another try, as `openExternal` does. */
function orPatienceEnds(opened: Promise<void>): Promise<void> {
  return Promise.race([opened, sleep(PATIENCE_MS)]);
}
