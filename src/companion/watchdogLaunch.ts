// The entry switch loads this file before it knows its role, so it imports nothing.

type Variables = Readonly<Record<string, string | undefined>>;

export const WATCHDOG_MODE_SWITCH = "--korvane-watchdog";

/** All that the watchdog, and an application it restarts, inherit beside the desktop's and the services' variables. */
export const WATCHDOG_ENV_ALLOWLIST = [
  "APPDATA",
  "COMSPEC",
  "HOME",
  "HOMEDRIVE",
  "HOMEPATH",
  "LANG",
  "LC_ALL",
  "LOCALAPPDATA",
  "PATH",
  "PROGRAMFILES",
  "SYSTEMDRIVE",
  "SYSTEMROOT",
  "TEMP",
  "TMP",
  "TMPDIR",
  "USERPROFILE",
  "WINDIR",
];

export const DEFAULT_STALE_AFTER_MS = 2000;

/** What the detached watchdog is told at its start. */
export interface WatchdogAssignment {
  parentPid: number;
  diagnosticsPath: string;
  token: string;
  /** How many restarts by a watchdog led to this main process. */
  recoveryDepth: number;
  appPath: string;
}

/** What the observer is told at its start. */
export interface ObserverAssignment {
  parentPid: number;
  diagnosticsPath: string | undefined;
  staleAfterMs: number;
}

export function isWatchdogRole(argv: readonly string[], env: Variables): boolean {
  return argv.includes(WATCHDOG_MODE_SWITCH) || Boolean(env.KORVANE_WATCHDOG_PARENT_PID);
}

/** `desktopEnv` is what a process needs to reach the display and the session; without it no window could open. */
export function inheritedEnvironment(env: Variables, desktopEnv: Variables): Variables {
  const allowed = WATCHDOG_ENV_ALLOWLIST.filter((name) => env[name] !== undefined);
  return { ...Object.fromEntries(allowed.map((name) => [name, env[name]])), ...desktopEnv };
}

export function watchdogVariables(assignment: WatchdogAssignment): Record<string, string> {
  return {
    KORVANE_WATCHDOG_PARENT_PID: String(assignment.parentPid),
    KORVANE_WATCHDOG_DIAGNOSTICS_PATH: assignment.diagnosticsPath,
    KORVANE_WATCHDOG_TOKEN: assignment.token,
    KORVANE_WATCHDOG_RECOVERY_DEPTH: String(assignment.recoveryDepth),
    KORVANE_WATCHDOG_APP_PATH: assignment.appPath,
  };
}

export function readWatchdogAssignment(env: Variables): WatchdogAssignment | undefined {
  const parentPid = readParentPid(env);
  const diagnosticsPath = env.KORVANE_WATCHDOG_DIAGNOSTICS_PATH;
  const token = env.KORVANE_WATCHDOG_TOKEN;
  const appPath = env.KORVANE_WATCHDOG_APP_PATH;
  if (!parentPid || !diagnosticsPath || !token || !appPath) return undefined;
  return { parentPid, diagnosticsPath, token, appPath, recoveryDepth: readRecoveryDepth(env) };
}

export function readRecoveryDepth(env: Variables): number {
  return Number(env.KORVANE_WATCHDOG_RECOVERY_DEPTH) || 0;
}

export function observerVariables(parentPid: number, diagnosticsPath: string): Record<string, string> {
  return {
    KORVANE_WATCHDOG_PARENT_PID: String(parentPid),
    KORVANE_WATCHDOG_DIAGNOSTICS_PATH: diagnosticsPath,
    KORVANE_WATCHDOG_STALE_AFTER_MS: String(DEFAULT_STALE_AFTER_MS),
  };
}

export function readObserverAssignment(env: Variables): ObserverAssignment | undefined {
  const parentPid = readParentPid(env);
  if (!parentPid) return undefined;
  const staleAfterMs = Number(env.KORVANE_WATCHDOG_STALE_AFTER_MS) || DEFAULT_STALE_AFTER_MS;
  return { parentPid, diagnosticsPath: env.KORVANE_WATCHDOG_DIAGNOSTICS_PATH, staleAfterMs };
}

function readParentPid(env: Variables): number | undefined {
  const pid = Number(env.KORVANE_WATCHDOG_PARENT_PID);
  return Number.isSafeInteger(pid) && pid >= 1 ? pid : undefined;
}
