import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { makeRuntimeFolder } from "../app/systemPaths.ts";

const THEME = "EnterSaves";
const SETTINGS = `[Settings]\ngtk-key-theme-name=${THEME}\n`;
/** From the name, which is the first place for the keys, one step back leads round to the last: the Save button. */
const KEYS = `
@binding-set LeaveEnter { unbind "Return"; unbind "KP_Enter"; }
@binding-set PressLast {
  bind "Return" { "move-focus" (tab-backward) "activate-focus" () };
  bind "KP_Enter" { "move-focus" (tab-backward) "activate-focus" () };
}
filechooser grid > entry { -gtk-key-bindings: LeaveEnter; }
popover entry { -gtk-key-bindings: none; }
window { -gtk-key-bindings: PressLast; }
`;

/**
 * yad's Save dialog has no default button, so Enter does nothing there. GTK reads these keys beside the user's own
 * settings; where those name other keys, Enter goes on doing nothing.
 */
export function enterSaves(env: NodeJS.ProcessEnv) {
  const folder = makeRuntimeFolder(env);
  const write = (path: string, name: string, text: string) => {
    mkdirSync(join(folder, path), { recursive: true });
    writeFileSync(join(folder, path, name), text);
  };
  try {
    write("gtk-3.0", "settings.ini", SETTINGS);
    write(`themes/${THEME}/gtk-3.0`, "gtk-keys.css", KEYS);
  } catch {
    // The disk is full, and the dialog works without them.
  }
  return {
    env: {
      XDG_CONFIG_DIRS: `${folder}:${env.XDG_CONFIG_DIRS || "/etc/xdg"}`,
      XDG_DATA_DIRS: `${folder}:${env.XDG_DATA_DIRS || "/usr/local/share:/usr/share"}`,
    },
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}
