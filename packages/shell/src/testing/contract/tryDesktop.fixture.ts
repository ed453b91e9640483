/*
 * Tries the desktop services through a table of named attempts and collects, under each name, the
 * awaited result or the error's code. A failing service therefore does not keep the later ones
 * from being tried. The main fixture prints the record as JSON.
 */
import type { MessageBox, Shell } from "../../index.ts";

/** Uses every desktop service once, in turn, and gives each one's answer or the code of its error. */
export async function tryDesktop(shell: Shell): Promise<Record<string, unknown>> {
  const { app, desktop, dialogs, images, secureStorage } = shell;
  const box: MessageBox = { type: "info", title: "Probe", message: "Hello", buttons: ["OK"] };
  // A file that is there but holds no image, for the calls that expect one.
  const noPicture = `${app.path("app")}/package.json`;
  const attempts = {
    tray: () => shell.trays.create(images.fromBitmap(new Uint8Array(4), 1, 1)),
    message: () => dialogs.message(box),
    messageSync: () => dialogs.messageSync(box),
    open: () => dialogs.open(null, { pick: "file" }),
    save: () => dialogs.save(null, { defaultPath: "a.zip" }),
    notifications: () => shell.notifications.isSupported(),
    openExternal: () => desktop.openExternal("https://example.test/"),
    openPath: () => desktop.openPath(app.path("app")),
    showItemInFolder: () => desktop.showItemInFolder(noPicture),
    copyImage: () => desktop.copyImage(noPicture),
    imageIsEmpty: () => images.fromFile(noPicture).isEmpty(),
    thumbnail: () => images.thumbnail(noPicture, 10, 10),
    startBlocker: () => shell.power.startBlocker(),
    secureStorage: () => secureStorage.isAvailable(),
    encrypt: () => secureStorage.encrypt("token"),
    decrypt: () => secureStorage.decrypt(new Uint8Array(40)),
    absent: () => [shell.screen.cursor(), shell.screen.displayAt({ x: 0, y: 0 }), shell.windowsOnly, shell.macOnly],
  };
  const answers: Record<string, unknown> = {};
  for (const [name, attempt] of Object.entries(attempts)) {
    try {
      // Awaiting inside the loop keeps the attempts from overlapping and sends rejections to the
      // same `catch` as thrown errors.
      answers[name] = await attempt();
    } catch (error) {
      // `Object` allows even a thrown null to be read. An error without a code gives undefined,
      // which JSON leaves out.
      answers[name] = Object(error).code;
    }
  }
  return answers;
}
