import { join } from "node:path";
import { type ServiceSettings, toPageSettings } from "@korvane/settings";
import { loadServiceSettings } from "@korvane/settings/node";
import { createShell, type Shell } from "@korvane/shell";
import { once } from "es-toolkit";
import { RELEASE_CHANNEL } from "#shared/release.ts";
import { getAppProfile } from "../main/app/appProfile.ts";
import { apiOriginsFor, contentPolicyFor } from "../main/app/contentPolicy.ts";
import { readTestTag } from "../main/app/testTag.ts";
import { resolveUserDataPaths } from "../main/app/userDataPaths.ts";
import { builtFiles } from "./builtFiles.ts";

/** The settings lie in the user-data folder, which only the shell can name. So they are read when first needed. */
export function createAppShell(): { shell: Shell; getSettings(): ServiceSettings } {
  const getSettings = once(() =>
    loadServiceSettings({
      env: process.env,
      userDataDir: primaryUserDataDir,
      isPackaged: shell.app.isPackaged,
      localServicesDir: join(builtFiles.applicationDir, ".local-services"),
    }),
  );
  const shell: Shell = createShell({
    appPath: builtFiles.applicationDir,
    appName: getAppProfile(RELEASE_CHANNEL).appName,
    iconPath: join(builtFiles.applicationDir, "resources/icons/korvane-notification.png"),
    pagesDir: builtFiles.pagesDir,
    get contentPolicy() {
      return contentPolicyFor(getSettings());
    },
    get pageData() {
      return toPageSettings(getSettings(), {
        homeDir: shell.app.path("home"),
        isDevelopment: !shell.app.isPackaged,
        testTag: readTestTag(resolveUserDataPaths(shell.app.path("userData")).testTagPath),
      });
    },
    get apiOrigins() {
      return apiOriginsFor(getSettings());
    },
  });
  // Taken before a profile is chosen: the recovery profile talks to the same services.
  const primaryUserDataDir = shell.app.path("userData");
  return { shell, getSettings };
}
