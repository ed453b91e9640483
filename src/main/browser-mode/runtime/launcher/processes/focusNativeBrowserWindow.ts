/*
 * Puts a process's window in front by the means of its platform: Win32 bindings on Windows, an
 * AppleScript on macOS, and xdotool elsewhere. On Linux the window has to be found first, as
 * xdotool activates a window and not a process. The caller isn't told whether it worked; that is
 * only in the log.
 */
import { errorMessage } from "#shared/errorMessage.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { SystemProcesses } from "./SystemProcesses.ts";

interface FocusParts {
  system: Pick<SystemProcesses, "platform" | "run">;
  log: Logger;
}

/** macOS may first ask the person whether we are allowed to. */
const COMMAND_MS = 30_000;

/** Brings the process's window to the front, also a minimized one. Never fails. */
export async function focusNativeBrowserWindow(pid: number, logFields: object, parts: FocusParts): Promise<void> {
  const { system, log } = parts;
  // The caller's fields come last, so they win over `pid` and `platform` where names clash.
  const fields = { pid, platform: system.platform, ...logFields };
  const run = (command: string, args: string[]) => runFocusCommand(command, args, fields, parts);
  log.info("[focus] requesting native browser window activation", fields);
  try {
    if (system.platform === "win32") await focusOnWindows(pid, log);
    else if (system.platform === "darwin") await run("osascript", ["-e", raiseScript(pid)]);
    else await run("xdotool", ["windowactivate", await findWindowOnLinux(pid, system)]);
  } catch (error) {
    // Reached by the Windows way and by the search for a window. A failed osascript or
    // windowactivate has been logged by `runFocusCommand` already and isn't thrown again.
    log.warn("[focus] activate browser window failed", { ...fields, message: errorMessage(error) });
  }
}

async function focusOnWindows(pid: number, log: Logger): Promise<void> {
  // Imported here so that the other platforms never load it.
  const { focusWindowByPidWin32, loadFocusBindings } = await import("../../win32/win32-window-focus.ts");
  await focusWindowByPidWin32(pid, await loadFocusBindings(), log);
}

/** The topmost that lies on a desktop: the browser also has helper windows, which are never shown. */
async function findWindowOnLinux(pid: number, system: FocusParts["system"]): Promise<string> {
  const xdotool = (...args: string[]) => system.run("xdotool", args, COMMAND_MS);
  const windows = (await xdotool("search", "--pid", String(pid))).trim().split("\n");
  // The search names the lowest first, so the topmost is tried first.
  for (const window of windows.reverse()) {
    // A desktop of 0 passes, while -1 or a failed question makes it go on to the next window.
    if (/^\d/.test(await xdotool("get_desktop_for_window", window).catch(() => ""))) return window;
  }
  throw new Error("the browser has no window");
}

async function runFocusCommand(command: string, args: string[], fields: object, { system, log }: FocusParts) {
  log.info("[focus] executing native focus command", { ...fields, command, args });
  try {
    const stdout = (await system.run(command, args, COMMAND_MS)).trim();
    if (stdout) log.info("[focus] native focus command stdout", { ...fields, stdout });
    log.info("[focus] native focus command completed", { ...fields, command });
  } catch (error) {
    // The message holds what the command wrote to its standard error.
    log.warn(`[focus] ${command} failed`, { ...fields, command, args, message: errorMessage(error) });
  }
}

function raiseScript(pid: number): string {
  // The inner `try` lets a window that can't be restored be passed over, as the process would
  // otherwise not come to the front. If no process has the id, the loop has nothing to do and the
  // script still succeeds.
  return `tell application "System Events"
  repeat with browserProcess in (every process whose unix id is ${pid})
    repeat with browserWindow in (every window of browserProcess)
      try
        set value of attribute "AXMinimized" of browserWindow to false
      end try
    end repeat
    set frontmost of browserProcess to true
  end repeat
end tell`;
}
