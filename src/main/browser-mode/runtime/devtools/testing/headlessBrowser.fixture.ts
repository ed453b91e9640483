import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { defaultLaunchFlags } from "../../kernel/kernelEnvironment.ts";
import { CdpPipe } from "../connection/CdpPipe.ts";
import { NativeCdpBrowser } from "../NativeCdpBrowser.ts";

export const SHELL_WEB_ORIGIN = "https://shell.test";

export type HeadlessBrowser = Awaited<ReturnType<typeof launchHeadlessBrowser>>;

/** A real Chromium with a profile of its own, which `stop` removes. */
export async function launchHeadlessBrowser(flags: string[] = []) {
  const home = mkdtempSync(join(tmpdir(), "korvane-headless-"));
  const downloadFolder = join(home, "downloads");
  mkdirSync(join(home, "profile/Default"), { recursive: true });
  const preferences = { download: { default_directory: downloadFolder, prompt_for_download: false } };
  writeFileSync(join(home, "profile/Default/Preferences"), JSON.stringify(preferences));
  const child = spawn(findChromiumOnPath(), [...baseFlags(home), ...flags, "about:blank"], {
    detached: true,
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    env: { PATH: process.env.PATH, HOME: home, TMPDIR: home },
  });
  // The error pipe closes only when the last of the browser's processes has ended.
  const ended = once(child, "close");
  child.stderr?.resume();

  function kill(): void {
    if (child.pid && child.exitCode === null && child.signalCode === null) process.kill(-child.pid, "SIGKILL");
  }
  async function stop(): Promise<void> {
    kill();
    await ended;
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }

  try {
    const warnings: unknown[] = [];
    const browser = NativeCdpBrowser.over(new CdpPipe(child), {
      shellWebOrigin: SHELL_WEB_ORIGIN,
      logBrowserMode: (_level, message, details) => void warnings.push({ message, details }),
    });
    await browser.untilStarted(60_000);
    return { browser, profileDir: join(home, "profile"), downloadFolder, warnings, ended, kill, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}

/** A new page whose document has loaded. */
export async function openLoadedPage(browser: NativeCdpBrowser, url: string): Promise<string> {
  const pageId = await browser.createPage();
  await browser.navigate(pageId, url);
  await browser.evaluate(
    pageId,
    `document.readyState === "complete" || new Promise((r) => addEventListener("load", () => r()))`,
  );
  return pageId;
}

function baseFlags(home: string): string[] {
  return [
    ...defaultLaunchFlags({}),
    "--headless=new",
    "--remote-debugging-pipe",
    `--user-data-dir=${join(home, "profile")}`,
    "--window-size=1000,800",
    "--no-first-run",
    "--no-proxy-server",
    "--password-store=basic",
    "--disable-background-networking",
    "--disable-component-update",
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
  ];
}

function findChromiumOnPath(): string {
  const folders = (process.env.PATH ?? "").split(delimiter);
  const candidates = ["chromium", "chromium-browser"].flatMap((name) => folders.map((folder) => join(folder, name)));
  const command = candidates.find((path) => existsSync(path));
  if (!command) throw new Error("Chromium is not on the PATH");
  return command;
}
