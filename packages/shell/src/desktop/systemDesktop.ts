import type { Shell } from "../api/shell.ts";
import { KeyedStorage } from "./KeyedStorage.ts";
import { Programs } from "./Programs.ts";
import { type Opener, SystemOpener } from "./SystemOpener.ts";
import { SystemPower } from "./SystemPower.ts";
import { systemKeyring } from "./systemKeyring.ts";
import { YadDialogs } from "./YadDialogs.ts";
import { yadTrays } from "./YadTray.ts";
import { yadEnvironment } from "./yadText.ts";

/** The services that the user's desktop gives, and a test's scripted one in its place. */
export interface DesktopServices extends Pick<Shell, "dialogs" | "trays" | "power" | "secureStorage"> {
  opener: Opener;
}

export function systemDesktop(programs: Programs, appName: string, log: (message: string) => void): DesktopServices {
  const yad = new Programs(yadEnvironment(programs.env));
  return {
    dialogs: new YadDialogs(yad),
    trays: yadTrays(yad, log),
    power: new SystemPower(programs, appName),
    secureStorage: new KeyedStorage(systemKeyring(programs, appName, log)),
    opener: new SystemOpener(programs, log),
  };
}
