import type { App } from "./app.ts";
import type { Channels } from "./channels.ts";
import type { Desktop, Notifications, Power, Previews, Screen, SecureStorage } from "./desktop.ts";
import type { Dialogs } from "./dialogs.ts";
import type { Images } from "./images.ts";
import type { Platform } from "./platform.ts";
import type { MacOnly, WindowsOnly } from "./platformOnly.ts";
import type { Processes } from "./processes.ts";
import type { Trays } from "./trays.ts";
import type { Windows } from "./windows.ts";

/** The last three are read only after the lock is taken, so their getters may look into the user-data folder. */
export interface ShellConfig {
  /** The application folder; its package.json gives the version. */
  appPath: string;
  /** Settles the first user-data folder, <appData>/<appName>. */
  appName: string;
  /** A PNG that stands beside its notifications. */
  iconPath?: string;
  /** Its folder "icons" has what the desktop's theme may lack. */
  dataDir?: string;
  /** The folder of the built pages, which is served as the page origin. */
  pagesDir: string;
  /** The content policy of the pages; "preview:" stands for the preview origin. */
  contentPolicy: string;
  /** Service addresses, which each page finds in <script type="application/json" id="settings">. */
  pageData: object;
  /** The cloud origins whose answers the pages may read. */
  apiOrigins: string[] | Promise<string[]>;
}

export interface Shell {
  /** The only source of the platform name. */
  platform: Platform;
  app: App;
  windows: Windows;
  channels: Channels;
  processes: Processes;
  trays: Trays;
  dialogs: Dialogs;
  notifications: Notifications;
  desktop: Desktop;
  images: Images;
  screen: Screen;
  power: Power;
  secureStorage: SecureStorage;
  previews: Previews;
  /** Null on any platform but Windows. */
  windowsOnly: WindowsOnly | null;
  /** Null on any platform but macOS. */
  macOnly: MacOnly | null;
}
