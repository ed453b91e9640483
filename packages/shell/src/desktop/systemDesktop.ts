import type { MissingSoftware } from "../api/app.ts";
import type { Shell, ShellConfig } from "../api/shell.ts";
import { KeyedStorage } from "./KeyedStorage.ts";
import { installCommandFor, type ProgramName, Programs } from "./Programs.ts";
import { SystemNotifications } from "./SystemNotifications.ts";
import { type Opener, SystemOpener } from "./SystemOpener.ts";
import { SystemPower } from "./SystemPower.ts";
import { systemKeyring } from "./systemKeyring.ts";
import { YadDialogs } from "./YadDialogs.ts";
import { yadTrays } from "./YadTray.ts";
import { yadEnvironment } from "./yadText.ts";

/** The services that the user's desktop gives, and a test's scripted one in its place. */
export interface DesktopServices
  extends Pick<Shell, "dialogs" | "trays" | "notifications" | "power" | "secureStorage"> {
  opener: Opener;
}

export function systemDesktop(
  programs: Programs,
  { appName, iconPath = "", dataDir }: Pick<ShellConfig, "appName" | "iconPath" | "dataDir">,
  log: (message: string) => void,
  onMissing: (missing: MissingSoftware) => void,
): DesktopServices {
  /** For a feature that has no way around this one program. */
  const needing = (needed: ProgramName, feature: MissingSoftware["feature"], env = programs.env) =>
    new Programs(env, (name) => {
      if (name === needed) onMissing({ feature, installCommand: installCommandFor(name) });
    });
  const yadEnv = yadEnvironment(programs.env, dataDir);
  const onNoKeyring = (installCommand: string) => onMissing({ feature: "keyring", installCommand });
  return {
    dialogs: new YadDialogs(needing("yad", "dialogs", yadEnv), iconPath),
    trays: yadTrays(new Programs(yadEnv), log),
    notifications: new SystemNotifications(new Programs(yadEnv), appName, iconPath),
    power: new SystemPower(programs, appName),
    secureStorage: new KeyedStorage(systemKeyring(programs, appName, log, onNoKeyring)),
    opener: new SystemOpener(needing("xdg-open", "opening"), log),
  };
}
