import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ReleaseChannel } from "@korvane/protocol";
import type { ServiceSettings } from "@korvane/settings";

/** Each channel has a folder of its own in the feed. */
export function feedUrlFor(channel: ReleaseChannel, { updateFeed }: Pick<ServiceSettings, "updateFeed">): string {
  return `${updateFeed.url}/${channel}/`;
}

/** The folder in the user's cache that holds a download until it is installed. */
export function updaterCacheDirName(channel: ReleaseChannel): string {
  return `korvane-${channel}-updater`;
}

/** For whoever examines an installation, here or in a copied profile: which feed it followed. */
export function noteFeed(userDataDir: string, feedUrl: string, channel: ReleaseChannel): void {
  const lines = ["provider: generic", `url: ${feedUrl}`, `updaterCacheDirName: ${updaterCacheDirName(channel)}`];
  try {
    writeFileSync(join(userDataDir, "app-update.yml"), `${lines.join("\n")}\n`);
  } catch {
    // The updater itself doesn't read it.
  }
}
