/*
 * Registers the tests that both shells have to pass, each on a program freshly started by the
 * given launcher. A test acts through `Control` or through steps, which travel from the page's
 * `probe.ask` to the program's "run" handler. The program's list of events comes back by the same
 * route and is compared whole or in part. Messages and endings arrive later than the call that
 * caused them, so such expectations poll.
 */
import { expect, test } from "vitest";
import type { Control } from "../index.ts";

export interface RunningProgram {
  test: Control;
  /** Settles with the exit code. */
  ended(): Promise<number | null>;
}

/** Has the program take one of its steps, or call a member of its shell or window. */
export function stepsOf(control: Control) {
  // Looks the page up anew on every call, so that steps still find one after the first window has
  // closed.
  return (member: string, ...args: unknown[]) => control.page().call("probe.ask", "run", member, ...args);
}

/** What every shell does alike, seen from a page and from `Control`. */
export function shellContract(launch: () => Promise<RunningProgram>): void {
  async function start() {
    const { test: control, ended } = await launch();
    const run = stepsOf(control);
    return { control, ended, run, page: control.page(), events: () => run("events") };
  }

  test("requests carry copies both ways, name their sender, and reject with message and code", async () => {
    const { run, page } = await start();
    // JSON would lose, change or refuse all of these but the text, whose last character takes two
    // UTF-16 units.
    const values = [undefined, 5n, new Date(7), new Map([["a", new Set([1])]]), new Uint8Array([0, 255]), "店😀"];
    expect(await run("echo", ...values)).toEqual(values);
    expect(await page.call("probe.platform")).toBe("linux");
    expect(await page.call("probe.ask", "sender")).toEqual({
      windowId: 1,
      isMainFrame: true,
      url: "https://app.invalid/index.html",
    });
    await expect(run("fail")).rejects.toMatchObject({ message: "No such store", code: "STORE_UNKNOWN" });
    // The handler itself succeeds here; it is the reply that fails, because a function cannot be
    // copied.
    await expect(run("giveFunction")).rejects.toMatchObject({ code: "MESSAGE_NOT_COPYABLE" });
    await run("shell.channels.removeHandler", "sender");
    await expect(page.call("probe.ask", "sender")).rejects.toThrow("No handler registered for 'sender'");
  });

  test("one-way messages arrive in order and only at their window; one can be lost", async () => {
    const { control, run, page, events } = await start();
    await run("openWindow");
    // Both pages start listening before anything is sent. Without that, the empty list expected of
    // the second page at the end would prove nothing.
    await page.heard("probe.onNews");
    await control.page(1).heard("probe.onNews");
    // Swallows a single message: of the three sent next, the last two still arrive.
    await control.loseNext("news");
    for (const news of ["lost", "first", "second"]) await run("window.send", "news", news);
    await control.page(1).call("probe.tell", "note", 1, 2);
    await expect.poll(() => page.heard("probe.onNews")).toEqual(["first", "second"]);
    await expect.poll(events).toEqual([["note", 1, 2]]);
    // Checked after the other two lists have filled, which gives a stray message time to show up.
    expect(await control.page(1).heard("probe.onNews")).toEqual([]);
  });

  test("a window hides and shows, outlives a crash of its page, and closes unless prevented", async () => {
    const { run, page, events } = await start();
    await run("window.hide");
    expect(await run("window.isVisible")).toBe(false);
    await run("window.show");
    await page.crash();
    await page.reload();
    // The second window keeps a page available for steps once the first has closed.
    await run("openWindow");
    await run("vetoOnce", "close");
    await page.close();
    // The armed veto used up this close, so both windows are still there; the next close goes
    // through.
    expect(await run("windowCount")).toBe(2);
    await page.close();
    await expect.poll(() => run("windowCount")).toBe(1);
    // Two "close" entries but one "closed", since the first attempt was prevented. The reload
    // after the crash adds no entry.
    expect(await events()).toEqual([["hide"], ["show"], ["page-gone", "crashed"], ["close"], ["close"], ["closed"]]);
    // The program still holds its closed window, and sending through that must fail rather than
    // vanish.
    await expect(run("window.send", "news")).rejects.toThrow(/destroyed/);
  });

  test("a helper gets what was posted before it listened, and its end is told once", async () => {
    const { control, run, events } = await start();
    await run("startHelper");
    // Sent straight after the fork, without waiting for a sign that the helper is listening.
    await run("postToHelper", new Date(1));
    await expect.poll(events).toEqual([["helper-message", { echo: new Date(1) }]]);
    await control.exitHelper("echo", 3);
    // Neither posting to an ended helper nor killing it may throw or add an event; the list below
    // holds one ending.
    await run("postToHelper", "to the dead");
    await run("killHelper");
    expect((await events()).slice(1)).toEqual([
      ["child-gone", { type: "helper", serviceName: "echo", reason: "crashed", exitCode: 3 }],
      ["helper-exit", 3],
    ]);
  });

  test("10,000 messages and one of 20 MB pass from a helper to a page in order; a kill closes the port", async () => {
    const { run, page, events } = await start();
    const outline = () => page.call("probe.port.outline");
    await run("startHelper");
    await run("connectHelper");
    await page.call("probe.port.post", "flood");
    // The flood's last number is awaited first, so the kill cannot cut the stream short.
    await expect.poll(async () => (await outline()).at(-1)).toBe(9_999);
    await run("killHelper");
    // 143 is 128 plus 15, the number of SIGTERM.
    await expect.poll(events).toContainEqual(["helper-exit", 143]);
    await expect.poll(async () => (await outline()).at(-1)).toBe("closed");
    const numbers: unknown[] = Array.from({ length: 10_000 }, (_, count) => count);
    // The long text has 1,000,000 + 19,000,000 characters and is outlined as the string
    // "20000000". The helper posts it just before the number 5,000, hence the insertion at that
    // index.
    expect(await outline()).toEqual([
      "sent before either end had arrived",
      ...numbers.toSpliced(5_000, 0, "20000000"),
      "closed",
    ]);
  });

  test("the helper's end of a port closes when the page closes it, reloads or crashes", async () => {
    const { run, page, events } = await start();
    const crashAndReload = () => page.crash().then(() => page.reload());
    // Counts over the whole run, because the rounds share one helper and one list of events.
    const closings = async () => (await events()).filter(([, data]: unknown[]) => data === "port closed").length;
    await run("startHelper");
    for (const [round, end] of [() => page.call("probe.port.close"), () => page.reload(), crashAndReload].entries()) {
      await run("connectHelper");
      await page.call("probe.port.post", round);
      // The echo proves that the port works in both directions before it is ended. Other entries
      // may precede it, such as the greeting sent by `connectHelper`.
      await expect.poll(() => page.call("probe.port.outline")).toContainEqual({ echo: round });
      await end();
      // Each way of ending adds exactly one closing, so the total goes 1, 2, 3.
      await expect.poll(closings).toBe(round + 1);
    }
  });

  test("dialogs, links and notifications are answered and recorded", async () => {
    const { control, run, events } = await start();
    const box = { type: "info", title: "Close?", message: "", buttons: ["Hide", "Quit"], checkbox: "Remember" };
    // Answers are queued before the dialogs open and used in order: this one goes to `message`,
    // the plain 0 to `messageSync`, which returns the button alone.
    await control.answer("message", { button: 1, checked: true });
    await control.answer("message", 0);
    await control.answer("save", null);
    expect(await run("shell.dialogs.message", box)).toEqual({ button: 1, checked: true });
    expect(await run("shell.dialogs.messageSync", box)).toBe(0);
    expect(await run("shell.dialogs.save", null, { defaultPath: "/a.zip" })).toBeNull();
    // No answer is queued for "open", so it rejects, yet the dialog is recorded before the error
    // is thrown and appears in the list below.
    await expect(run("shell.dialogs.open", null, { pick: "file" })).rejects.toThrow("no answer");
    await run("shell.desktop.openExternal", "https://example.test/");
    await expect(run("shell.desktop.openExternal", "file:///etc/passwd")).rejects.toThrow("http");
    await run("notify", "Order");
    await control.notification(0, "click");
    expect(await events()).toEqual([["clicked Order"]]);
    // Skips the two message boxes. The refused file link has left no entry.
    expect((await control.recorded()).slice(2)).toEqual([
      { kind: "dialog", data: { dialog: "save", defaultPath: "/a.zip" } },
      { kind: "dialog", data: { dialog: "open", pick: "file" } },
      { kind: "opened", data: { url: "https://example.test/" } },
      { kind: "notification", data: { title: "Order", body: "" } },
    ]);
  });

  test("the test plays tray, keyring and system, and can take them away", async () => {
    const { control, run, events } = await start();
    await run("showTray");
    expect(await control.tray()).toEqual({ toolTip: "2 unread", menu: ["Open", "separator", "Busy"] });
    await control.clickTray("Open");
    // A disabled item is listed in the menu but cannot be clicked.
    await expect(control.clickTray("Busy")).rejects.toThrow("no enabled item");
    await control.emit("second-instance", ["app", "probe://link"]);
    await control.emit("resume");
    expect(await events()).toEqual([["open"], ["second-instance", ["app", "probe://link"]], ["resume"]]);
    const sealed = await run("shell.secureStorage.encrypt", "token");
    expect(await run("shell.secureStorage.decrypt", sealed)).toBe("token");

    await control.set({ tray: false, secureStorage: false, notifications: false, online: false });
    await control.set({ locale: "zh-CN", openError: "No program" });
    const members = ["secureStorage.isAvailable", "notifications.isSupported", "app.isOnline"];
    // The member's name is passed as the message, so that a failure tells which one it was.
    for (const member of members) expect(await run(`shell.${member}`), member).toBe(false);
    expect(await run("showTray")).toBe(false);
    expect(await run("shell.app.systemLocale")).toBe("zh-CN");
    expect(await run("shell.desktop.openPath", "/tmp")).toBe("No program");
    // These bytes could be decrypted a moment ago; only the availability has changed.
    await expect(run("shell.secureStorage.decrypt", sealed)).rejects.toMatchObject({ code: "SHELL_UNAVAILABLE" });
  });

  test("a quit can be vetoed by the application and by a window, and otherwise takes its steps in order", async () => {
    const { control, run, ended } = await start();
    for (const veto of ["before-quit", "close"]) {
      await run("vetoOnce", veto);
      await run("shell.app.quit");
    }
    // A direct call would have to be answered by a program that is quitting.
    await run("soon", "shell.app.quit");
    expect(await ended()).toBe(0);
    // The first quit stops at "before-quit". The second gets past it and stops at "close". The
    // third runs through "before-quit", "close" and "closed", which makes six words in all.
    const body = "before-quit before-quit close before-quit close closed";
    expect(await control.recorded()).toEqual([{ kind: "notification", data: { title: "will-quit", body } }]);
  });
}
