/** What the sites see of a store: the road that its requests take, and the computer that they seem to come from. */
export interface StoreAppearance {
  localProxyPort: number;
  fingerprint: { seed: number; platform: string; timezone: string; locale: string };
  exitIp?: string | null;
}

const COMMON_LAUNCH_FLAGS = ["--hide-crash-restore-bubble", "--no-default-browser-check", "--no-first-run"];
const DISABLE_FEATURES = "--disable-features";

export function storeLaunchFlags(profileDir: string, store: StoreAppearance, extensionDirs: string[]): string[] {
  const { seed, platform, timezone, locale } = store.fingerprint;
  return [
    `--user-data-dir=${profileDir}`,
    `--proxy-server=http://127.0.0.1:${store.localProxyPort}`,
    // What comes through a proxy on this computer would else count as a part of it, and could look through its ports.
    `--ip-address-space-overrides=127.0.0.1:${store.localProxyPort}=public`,
    "--proxy-bypass-list=127.0.0.1;localhost",
    `--fingerprint=${seed}`,
    `--fingerprint-platform=${platform}`,
    ...(timezone ? [`--fingerprint-timezone=${timezone}`] : []),
    ...(locale ? [`--lang=${locale}`, `--accept-lang=${locale},${locale.split("-")[0]}`] : []),
    ...(store.exitIp ? [`--fingerprint-webrtc-ip=${store.exitIp}`] : []),
    "--disable-quic",
    // A page's calls would otherwise go around the proxy, and tell the site this computer's own address.
    "--webrtc-ip-handling-policy=disable_non_proxied_udp",
    // The proxy looks names up. This computer's own name server would otherwise be asked for those of a call's servers.
    // What has no dot, such as "localhost" and "::1", is this computer itself.
    "--host-resolver-rules=MAP *.* ~NOTFOUND, EXCLUDE *.localhost, EXCLUDE 127.*",
    ...sharedFlags(extensionDirs),
  ];
}

/** The direct browser gets no proxy, fingerprint or language. */
export function directLaunchFlags(profileDir: string, extensionDirs: string[]): string[] {
  return [`--user-data-dir=${profileDir}`, ...sharedFlags(extensionDirs)];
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

function sharedFlags(extensionDirs: string[]): string[] {
  const extensions = extensionDirs.join(",");
  return [
    "--disable-background-mode",
    ...COMMON_LAUNCH_FLAGS,
    // Unlike a port, nobody else on this computer can reach it, neither a page nor an extension in the browser itself.
    "--remote-debugging-pipe",
    "--ignore-gpu-blocklist",
    `${DISABLE_FEATURES}=ExtensionDisableUnsupportedDeveloper`,
    ...(extensions ? [`--load-extension=${extensions}`, `--disable-extensions-except=${extensions}`] : []),
  ];
}

function nameOf(flag: string): string {
  return flag.replace(/=.*/s, "");
}

function joinDisabledFeatures(flags: string[]): string {
  const features = flags.flatMap((flag) => flag.slice(DISABLE_FEATURES.length + 1).split(",")).filter(Boolean);
  return `${DISABLE_FEATURES}=${[...new Set(features)].join(",")}`;
}
