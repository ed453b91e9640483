/*
 * Builds the application that the contract tests drive. It subscribes to shell events, opens a
 * window and then answers "run" requests, each naming a member of `steps` or, by a dotted path, of
 * the shell or window. What the shell reports gathers in `events`, which the page reads back
 * through the same channel, while `vetoes` holds the names of events to prevent once.
 */
import { join } from "node:path";
import type { HelperProcess, Preventable, Shell } from "../../index.ts";

/** A small application that does what its page asks and notes what the shell tells it. It runs on either shell. */
export async function runProgram(shell: Shell, folder: string): Promise<void> {
  const { app, channels, processes } = shell;
  // A second instance ends here, before it subscribes to anything or opens a window.
  if (!app.requestSingleInstanceLock()) return app.quit();
  const events: unknown[][] = [];
  const vetoes = new Set<string>();
  const note =
    (name: string) =>
    (...details: unknown[]) =>
      void events.push([name, ...details]);
  const noteOrVeto = (name: string) => (event: Preventable) => {
    events.push([name]);
    // `delete` is true only for a name that was armed, so one `vetoOnce` stops one event and the
    // next passes.
    if (vetoes.delete(name)) event.preventDefault();
  };
  app.on("before-quit", noteOrVeto("before-quit"));
  app.on("second-instance", note("second-instance"));
  app.on("child-gone", note("child-gone"));
  // Drops the window, so that the entry is just the name and the reason.
  app.on("page-gone", (_window, { reason }) => note("page-gone")(reason));
  // What a quit did can be read after the end.
  app.on("will-quit", () => shell.notifications.show({ title: "will-quit", body: events.join(" ") }));
  shell.power.on("resume", note("resume"));
  channels.on("note", (_sender, ...details) => note("note")(...details));

  await app.whenReady();
  const openWindow = () =>
    shell.windows.create({ page: "index.html", bridge: join(folder, "bridge.js"), width: 800, height: 600 });
  // Only this first window is watched; those that the `openWindow` step adds note nothing.
  const window = openWindow();
  window.on("close", noteOrVeto("close"));
  window.on("closed", note("closed"));
  window.on("hide", note("hide"));
  window.on("show", note("show"));

  let helper: HelperProcess | undefined;
  const steps = {
    shell,
    window,
    events: () => events,
    vetoOnce: (name: string) => void vetoes.add(name),
    openWindow: () => void openWindow(),
    windowCount: () => shell.windows.all().length,
    echo: (...args: unknown[]) => args,
    fail: () => Promise.reject(Object.assign(new Error("No such store"), { code: "STORE_UNKNOWN" })),
    giveFunction: () => ({ call() {} }),
    // Replies first and acts 50 ms later, so that a step which ends the program does not take its
    // own reply with it.
    soon: (member: string, ...args: unknown[]) => void setTimeout(() => run(member, args), 50),
    startHelper() {
      helper = processes.fork(join(folder, "helper.js"), { serviceName: "echo", env: {}, output: "pipe" });
      helper.on("message", note("helper-message"));
      helper.on("exit", note("helper-exit"));
      return helper.pid;
    },
    postToHelper: (data: unknown) => helper?.postMessage(data),
    killHelper: () => helper?.kill(),
    connectHelper() {
      const [forPage, forHelper] = processes.createChannel();
      // Posted while both ends are still here, so the channel has to hold it until the page's end
      // listens.
      forHelper.postMessage("sent before either end had arrived");
      helper?.postMessage("port", forHelper);
      window.sendPort("port", null, forPage);
    },
    notify: (title: string) => shell.notifications.show({ title, body: "" }).on("click", note(`clicked ${title}`)),
    async showTray() {
      const tray = await shell.trays.create(shell.images.fromBitmap(new Uint8Array(4), 1, 1));
      tray?.setToolTip("2 unread");
      tray?.setMenu([{ label: "Open", click: note("open") }, "separator", { label: "Busy", enabled: false }]);
      return tray !== null;
    },
  };

  function run(member: string, args: unknown[]): unknown {
    const keys = member.split(".");
    // Stops one key short, so that the member is called on its owner and keeps its `this`:
    // "shell.app.quit" finds `steps.shell.app` and calls `quit` on it, while "events" has `steps`
    // itself as owner.
    const owner = keys.slice(0, -1).reduce((value, key) => Object(value)[key], Object(steps));
    return owner[String(keys.at(-1))](...args);
  }

  // Nothing is awaited between opening the window and this line, so no request from its page can
  // be handled before the handler exists.
  channels.handle("run", (_sender, member: string, ...args) => run(member, args));
  channels.handle("sender", ({ window: from, ...rest }) => ({ windowId: from?.id, ...rest }));
}
