import { join } from "node:path";
import type { Shell, ShellImage } from "@korvane/shell";

const MENU_BAR_ICON_SIZE = 16;

/** Empty when the file can't be read. */
export function loadTrayIcon(shell: Shell): ShellImage {
  if (shell.windowsOnly) return loadIcon(shell, "korvane-icon-win.png");
  const icon = loadIcon(shell, "korvane-trayTemplate.png");
  return shell.macOnly ? asTemplate(icon) : icon;
}

/** Stands before each message in the menu of macOS. */
export function loadInboxSummaryIcon(shell: Shell): ShellImage {
  return asTemplate(loadIcon(shell, "inbox-summaryTemplate.png"));
}

function loadIcon({ app, images }: Shell, fileName: string): ShellImage {
  return images.fromFile(join(app.path("resources"), "icons", fileName));
}

/** Unlike other trays, macOS draws an image at its own size. */
function asTemplate(large: ShellImage): ShellImage {
  const icon = large.resize(MENU_BAR_ICON_SIZE, MENU_BAR_ICON_SIZE);
  icon.addScale(2, large.resize(2 * MENU_BAR_ICON_SIZE, 2 * MENU_BAR_ICON_SIZE).toPng());
  icon.markTemplate();
  return icon;
}
