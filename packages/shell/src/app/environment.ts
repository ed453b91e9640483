import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";

type Environment = NodeJS.ProcessEnv;

const NO_BUS = "disabled:";
const NO_LOCALE = ["", "C", "POSIX"];
const DESKTOP_VARIABLE =
  /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XMODIFIERS|GTK_IM_MODULE|QT_IM_MODULE|NO_AT_BRIDGE|XDG_.*|DBUS_.*)$/;
const TEST_VARIABLE = /^(SHELL_(CONTROL|DESKTOP|BROWSER_FLAGS)|KORVANE_OPEN_EXTERNAL)$/;

/** The environment for programs with windows. */
export function childEnvironment(env: Environment): Environment {
  const hasLocale = !NO_LOCALE.includes(env.LC_ALL || env.LC_CTYPE || env.LANG || "");
  return {
    ...env,
    // Without these two settings GTK starts daemons that outlive us.
    NO_AT_BRIDGE: "1",
    ...(!hasSessionBus(env) && { DBUS_SESSION_BUS_ADDRESS: NO_BUS }),
    // Without a locale Chromium silently leaves out every dropped or picked file whose name isn't ASCII.
    ...(!hasLocale && { [env.LC_ALL ? "LC_ALL" : "LC_CTYPE"]: "C.UTF-8" }),
  };
}

/** Replaces a locale that isn't installed: with it Chromium kills a page where a file is picked whose name isn't ASCII. */
export function browserLocale(env: Environment): Environment {
  const complaint = spawnSync("locale", { env }).stderr;
  if (!complaint?.length) return env;
  return { ...env, LC_ALL: "C.UTF-8", LANGUAGE: env.LANGUAGE || env.LC_ALL || env.LC_MESSAGES || env.LANG };
}

/** The variables that lead to the user's desktop and, where one may play it, to that test. */
export function desktopEnvironment(env: Environment, isSteerable: boolean): Record<string, string> {
  const desktop: Record<string, string> = {};
  for (const [name, value] of Object.entries(childEnvironment(env))) {
    const isWanted = DESKTOP_VARIABLE.test(name) || (isSteerable && TEST_VARIABLE.test(name));
    if (isWanted && value !== undefined) desktop[name] = value;
  }
  return desktop;
}

export function hasSessionBus({ DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR }: Environment): boolean {
  if (DBUS_SESSION_BUS_ADDRESS) return DBUS_SESSION_BUS_ADDRESS !== NO_BUS;
  return Boolean(XDG_RUNTIME_DIR && existsSync(join(XDG_RUNTIME_DIR, "bus")));
}

export function hasDisplay(env: Environment): boolean {
  return Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}

/** The user's language as a tag: "zh_CN.UTF-8" gives "zh-CN". */
export function localeOf(env: Environment): string {
  const [name = ""] = (env.LC_ALL || env.LC_MESSAGES || env.LANG || "").split(/[.@]/);
  return NO_LOCALE.includes(name) ? "en-US" : name.replace("_", "-");
}
