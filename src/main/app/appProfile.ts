import { join } from "node:path";
import type { ReleaseChannel } from "@korvane/protocol";

const NAME_SUFFIXES: Record<ReleaseChannel, string> = { prod: "", test: " Test", dev: " Dev" };

/** The names that tell one channel's installation from another's. */
export function getAppProfile(channel: ReleaseChannel) {
  return {
    /** Also the name of the user-data folder. */
    appName: `Korvane${NAME_SUFFIXES[channel]}`,
    legacyAppName: `Quorell${NAME_SUFFIXES[channel]}`,
    windowsAppId: `com.korvane.desktop.win.${channel}`,
  };
}

/** Where the earlier product kept its data, and where we keep ours. */
export function legacyProfilePaths({ channel, appDataDir }: { channel: ReleaseChannel; appDataDir: string }) {
  const { appName, legacyAppName } = getAppProfile(channel);
  return { sourceUserDataDir: join(appDataDir, legacyAppName), targetUserDataDir: join(appDataDir, appName) };
}
