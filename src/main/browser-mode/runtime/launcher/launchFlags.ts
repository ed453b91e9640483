const COMMON_LAUNCH_FLAGS = ["--hide-crash-restore-bubble", "--no-default-browser-check", "--no-first-run"];
const DISABLE_FEATURES = "--disable-features";

/** The direct browser gets no proxy, fingerprint or language. */
export function directLaunchFlags(profileDir: string, extensionDir: string | undefined): string[] {
  return [
    `--user-data-dir=${profileDir}`,
    "--disable-background-mode",
    ...COMMON_LAUNCH_FLAGS,
    "--remote-debugging-address=127.0.0.1",
    "--remote-debugging-port=0",
    "--ignore-gpu-blocklist",
    `${DISABLE_FEATURES}=ExtensionDisableUnsupportedDeveloper`,
    ...(extensionDir ? [`--load-extension=${extensionDir}`, `--disable-extensions-except=${extensionDir}`] : []),
  ];
}

/** A launch flag replaces the default of its name in place, except that disabled features add up. */
export function mergeChromiumFlags(defaults: readonly string[], launchFlags: readonly string[]): string[] {
  const flags = new Map(defaults.map((flag) => [nameOf(flag), flag]));
  for (const flag of launchFlags) {
    const name = nameOf(flag);
    flags.set(name, name === DISABLE_FEATURES ? joinDisabledFeatures([flags.get(name) ?? "", flag]) : flag);
  }
  flags.delete("--no-sandbox");
  return [...flags.values()];
}

function nameOf(flag: string): string {
  return flag.replace(/=.*/s, "");
}

function joinDisabledFeatures(flags: string[]): string {
  const features = flags.flatMap((flag) => flag.slice(DISABLE_FEATURES.length + 1).split(",")).filter(Boolean);
  return `${DISABLE_FEATURES}=${[...new Set(features)].join(",")}`;
}
