import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, readFileSync, readlinkSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import type { Loss } from "../api/app.ts";
import { browserLocale } from "../app/environment.ts";
import { lossOfSignal } from "../processes/forkChild.ts";
import { lossOfExit } from "../processes/HelperConnection.ts";
import { killWhenOrphaned } from "../processes/killWhenOrphaned.ts";
import { DevToolsPipe } from "./devtools/DevToolsPipe.ts";
import { ROOT_FLAGS } from "./findChromium.ts";

export interface ChromiumOptions {
  binary: string;
  profileDir: string;
  /** The class of its X windows. */
  windowClass: string;
  env: NodeJS.ProcessEnv;
  moreFlags?: string[];
}

/** A link to "HOST-PID". */
const PROFILE_LOCK = "SingletonLock";
const PREDECESSOR_WAIT_MS = 3000;
/** A busy machine needs some seconds, and a browser that is killed loses what its pages have just stored. */
const CLOSE_WAIT_MS = 10_000;
const KEPT_ERROR_OUTPUT = 2000;

const UNUSED_FEATURES = [
  "Translate",
  "MediaRouter",
  "OptimizationHints",
  "AutofillServerCommunication",
  // Each of these starts a process for an address bar or a next tab that our windows don't have.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  "PreloadTopChromeWebUI",
  "SpareRendererForSitePerProcess",
  // With it, scripts are compiled anew though the browser has kept them compiled.
  "BackgroundResourceFetch",
];

const WANTED_FEATURES = [
  // Otherwise it runs in a process of its own, which takes a quarter of the work of a start.
  "NetworkServiceInProcess2",
  // Our pages' answers bring the policy that goes with it.
  "BlockingFocusWithoutUserActivation",
];

const FLAGS = [
  "--remote-debugging-pipe",
  "--no-startup-window",
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-default-apps",
  "--disable-sync",
  "--disable-breakpad",
  "--disable-background-networking",
  "--disable-component-update",
  "--password-store=basic",
  "--hide-crash-restore-bubble",
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  `--disable-features=${UNUSED_FEATURES.join(",")}`,
  `--enable-features=${WANTED_FEATURES.join(",")}`,
];

/** Leaves of the context menu only what edits and copies text, in foreign frames too, and drops the browser's keys. */
const SCREEN_FLAGS = ["--force-app-mode", "--start-maximized"];
const HEADLESS_FLAGS = [
  "--headless=new",
  "--screen-info={1600x1000}",
  // Without a screen there is no mouse either, and pages would show nothing that is meant for a hovering pointer.
  "--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4",
];

/** The running browser. It ends by itself when our end of the pipe closes, however this process dies. */
export class ChromiumProcess {
  readonly pipe: DevToolsPipe;
  readonly isHeadless: boolean;
  readonly ended: Promise<Loss>;
  readonly #child: ChildProcess;
  #errorOutput = "";

  static async launch(options: ChromiumOptions): Promise<ChromiumProcess> {
    mkdirSync(options.profileDir, { recursive: true, mode: 0o700 });
    // A new browser would hand over to the dying one of the last run, and exit.
    const deadline = performance.now() + PREDECESSOR_WAIT_MS;
    while (isProfileInUse(options.profileDir) && performance.now() < deadline) await sleep(25);
    // Chromium clears a dead browser's lock itself, but not after the machine has got another name.
    if (!isProfileInUse(options.profileDir)) rmSync(join(options.profileDir, PROFILE_LOCK), { force: true });
    return new ChromiumProcess(options);
  }

  private constructor(readonly options: ChromiumOptions) {
    this.isHeadless = !options.env.DISPLAY;
    const screen = this.isHeadless ? HEADLESS_FLAGS : SCREEN_FLAGS;
    const flags = [...FLAGS, ...this.#sharedFlags(), ...screen, ...(options.moreFlags ?? [])];
    this.#child = spawn(options.binary, flags, {
      env: browserLocale(options.env),
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
      // Ctrl+C in a terminal goes to the whole process group; the pages must outlive it to save their drafts.
      detached: true,
    });
    this.pipe = new DevToolsPipe(this.#child.stdio[4] as Readable, this.#child.stdio[3] as Writable);
    this.#child.stderr?.on("data", (chunk) => this.#keepErrorOutput(String(chunk)));
    this.ended = new Promise((resolve) => {
      this.#child.on("exit", (code, signal) => resolve(signal ? lossOfSignal(signal) : lossOfExit(code ?? 0)));
      this.#child.on("error", (error) => {
        this.#keepErrorOutput(error.message);
        resolve({ reason: "launch-failed", exitCode: 127 });
      });
    });
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  /** The last that it wrote, which tells why it would not start. */
  get errorOutput(): string {
    // It complains of a missing message bus also when all is well. Each line begins with pid, time and source file.
    const lines = this.#errorOutput.split("\n").filter((line) => !line.includes(":dbus/"));
    return lines
      .map((line) => line.replace(/^\[.*?\] /, ""))
      .join("\n")
      .trim();
  }

  /** Only the command line opens a window without tabs and address bar: a second process hands it over and ends. */
  openWindow(url: string): void {
    if (this.isHeadless) {
      this.pipe.browser.post("Target.createTarget", { url, newWindow: true });
      return;
    }
    const { binary, env } = this.options;
    const messenger = spawn(binary, [...this.#sharedFlags(), `--app=${url}`], { env, stdio: "ignore" });
    messenger.on("error", (error) => this.#keepErrorOutput(error.message));
    // If the browser dies first, the messenger would become a browser that nobody steers.
    void this.ended.then(() => messenger.kill("SIGKILL"));
    killWhenOrphaned(messenger);
  }

  /** Asks it to end, which writes local storage to disk, and then forces it to. */
  async close(): Promise<void> {
    const force = setTimeout(() => this.#child.kill("SIGKILL"), CLOSE_WAIT_MS);
    this.pipe.browser.post("Browser.close");
    await this.ended;
    clearTimeout(force);
  }

  #sharedFlags(): string[] {
    return [
      `--user-data-dir=${this.options.profileDir}`,
      `--class=${this.options.windowClass}`,
      ...(this.isHeadless ? [] : ["--ozone-platform=x11"]),
      ...(process.getuid?.() === 0 ? ROOT_FLAGS : []),
    ];
  }

  #keepErrorOutput(text: string): void {
    this.#errorOutput = (this.#errorOutput + text).slice(-KEPT_ERROR_OUTPUT);
  }
}

function isProfileInUse(profileDir: string): boolean {
  try {
    const pid = readlinkSync(join(profileDir, PROFILE_LOCK)).split("-").at(-1);
    // After a restart of the machine the pid may be anybody's.
    return readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(profileDir);
  } catch {
    // No lock, or no such process.
    return false;
  }
}
