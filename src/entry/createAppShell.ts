import { join } from "node:path";
import { type ServiceSettings, toPageSettings } from "@korvane/settings";
import { loadServiceSettings } from "@korvane/settings/node";
import { createShell, type Shell } from "@korvane/shell";
import { RELEASE_CHANNEL } from "#shared/release.ts";
import { getAppProfile } from "../main/app/appProfile.ts";
import { apiOriginsFor, contentPolicyFor } from "../main/app/contentPolicy.ts";
import { readTestTag } from "../main/app/testTag.ts";
import { resolveUserDataPaths } from "../main/app/userDataPaths.ts";
import { builtFiles } from "./builtFiles.ts";

/** Gives their port. Without one there are no local services in this launch. */
type StartLocalServices = (wanted: ServiceSettings["localServices"]) => Promise<number | undefined>;

interface AppShell {
  shell: Shell;
  /** To be called once, in the very step that takes the lock: the shell's pages wait for them. */
  loadSettings(startLocalServices: StartLocalServices): Promise<ServiceSettings>;
}

/** The settings lie in the user-data folder, which only the shell can name. */
export function createAppShell(): AppShell {
  let loading: Promise<ServiceSettings>;
  let settings: ServiceSettings;
  let lacksLocalServices = false;
  const shell: Shell = createShell({
    appPath: builtFiles.applicationDir,
    appName: getAppProfile(RELEASE_CHANNEL).appName,
    iconPath: join(builtFiles.applicationDir, "resources/icons/korvane-notification.png"),
    dataDir: join(builtFiles.applicationDir, "resources"),
    pagesDir: builtFiles.pagesDir,
    get contentPolicy() {
      return contentPolicyFor(settings);
    },
    get pageData() {
      return toPageSettings(settings, {
        homeDir: shell.app.path("home"),
        isDevelopment: !shell.app.isPackaged,
        lacksLocalServices,
        testTag: readTestTag(resolveUserDataPaths(shell.app.path("userData")).testTagPath),
      });
    },
    get apiOrigins() {
      return loading.then(apiOriginsFor);
    },
  });
  // Taken before a profile is chosen: the recovery profile talks to the same services.
  const primaryUserDataDir = shell.app.path("userData");

  async function readSettings(startLocalServices: StartLocalServices): Promise<ServiceSettings> {
    const readWith = (changes: Record<string, string>) =>
      loadServiceSettings({
        env: { ...process.env, ...changes },
        userDataDir: primaryUserDataDir,
        isPackaged: shell.app.isPackaged,
        localServicesDir: join(builtFiles.applicationDir, ".local-services"),
      });
    const wanted = readWith({});
    if (!wanted.local) return wanted;
    const port = await startLocalServices(wanted.localServices);
    lacksLocalServices = port === undefined;
    return readWith(port ? { KORVANE_LOCAL_SERVICES_PORT: String(port) } : { KORVANE_LOCAL_SERVICES: "off" });
  }

  return {
    shell,
    async loadSettings(startLocalServices) {
      loading = readSettings(startLocalServices);
      settings = await loading;
      return settings;
    },
  };
}
