import { spawn } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import type { MessageBox } from "../api/dialogs.ts";
import { childEnvironment } from "../app/environment.ts";
import { startDisplay } from "../chromium/checks/display.fixture.ts";
import { buildProgram } from "../testing/contract/buildProgram.fixture.ts";
import { processFamily } from "../testing/real/processFamily.ts";
import { waitUntil } from "../testing/real/waitUntil.ts";
import { Bitmap } from "./Bitmap.ts";
import { Programs } from "./Programs.ts";
import { systemDesktop } from "./systemDesktop.ts";

const program = buildProgram();
const home = mkdtempSync(join(tmpdir(), "shell-yad-"));
let display: Awaited<ReturnType<typeof startDisplay>>;

beforeAll(async () => {
  display = await startDisplay();
});
afterAll(async () => {
  await display.stop();
  rmSync(home, { recursive: true, maxRetries: 5 });
});

const environment = () => childEnvironment({ HOME: home, PATH: process.env.PATH, DISPLAY: display.name });
const desktop = () => systemDesktop(new Programs(environment()), { appName: "Probe" }, vi.fn(), vi.fn());
const xdotool = (...args: unknown[]) => display.run("xdotool", ...args.map(String));
/** Of the window that gets the keys. The window manager calls one active a moment before. */
const focusedTitle = () => xdotool("getwindowfocus", "getwindowname");
const untilShown = (title: string) => waitUntil(`the dialog "${title}"`, () => focusedTitle() === title);

async function startPanel(): Promise<void> {
  const panel = spawn("tint2", { env: environment(), stdio: ["ignore", "ignore", "pipe"] });
  onTestFinished(async () => void (panel.kill("SIGKILL") && (await once(panel, "exit"))));
  let log = "";
  panel.stderr.on("data", (text) => {
    log += text;
  });
  await waitUntil("the tray", () => log.includes("systray started"));
}

const box: MessageBox = {
  type: "warning",
  title: "关闭 Korvane",
  message: "Stores are still running. 仍有店铺在运行。",
  detail: `C:\\new <b>not bold</b> & ${"a long sentence that must wrap, ".repeat(8)}`,
  buttons: ["Hide: to_tray!", "退出", "Cancel"],
  defaultId: 1,
  cancelId: 2,
};

test.each([
  { what: "Enter presses the default button", keys: ["Return"], answer: { button: 1, checked: false } },
  { what: "another button keeps its index", keys: ["Tab", "space"], answer: { button: 0, checked: false } },
  { what: "closing it is cancelling", keys: ["Escape"], answer: { button: 2, checked: false } },
  {
    what: "the check box is read",
    checkbox: "Don't ask_me: 记住",
    keys: ["space", "Tab", "Tab", "space"],
    answer: { button: 0, checked: true },
  },
])("a message box: $what", async ({ checkbox, keys, answer }) => {
  const asking = desktop().dialogs.message({ ...box, checkbox });
  await untilShown(box.title);
  xdotool("key", ...keys);
  expect(await asking).toEqual(answer);
});

test("the blocking box answers too, and a display that is gone is no answer", () => {
  const isFocused = `[ "$(xdotool getwindowfocus getwindowname)" = Fatal ]`;
  const press = `until ${isFocused}; do sleep 0.1; done; while ${isFocused}; do xdotool key Return; sleep 1; done`;
  // This thread stands still until the box is gone, so no time limit of the test could end it.
  spawn("sh", ["-c", `timeout 60 sh -c '${press}' || wmctrl -c Fatal`], { env: environment(), stdio: "ignore" });
  expect(desktop().dialogs.messageSync({ ...box, type: "error", title: "Fatal" })).toBe(1);
  const lost = systemDesktop(
    new Programs({ ...environment(), DISPLAY: ":4999" }),
    { appName: "Probe" },
    vi.fn(),
    vi.fn(),
  );
  expect(() => lost.dialogs.messageSync(box)).toThrow("cannot open display");
});

test("pickers give a path, ask before overwriting, and can be cancelled", async () => {
  const path = join(home, "backup|店.zip");
  writeFileSync(path, "");
  const filters = [{ name: "Backup", extensions: ["zip"] }];
  const save = () => desktop().dialogs.save(null, { title: "Export", defaultPath: path, filters });
  const saving = save();
  for (const answer of ["alt+n", "alt+y"]) {
    await untilShown("Export");
    await pressUntilLeft("Export", "Return");
    await untilShown(basename(path));
    await pressUntilLeft(basename(path), answer);
  }
  expect(await saving).toBe(path);
  const cancelled = save();
  await untilShown("Export");
  await pressUntilLeft("Export", "alt+c");
  expect(await cancelled).toBeNull();

  // The first file of the folder is selected from the start.
  const inTwoLines = join(home, "backup\n店.zip");
  renameSync(path, inTwoLines);
  for (const [key, paths] of [
    ["alt+o", [inTwoLines]],
    ["alt+c", []],
  ] as const) {
    const opening = desktop().dialogs.open(null, { title: key, pick: "files", filters });
    await untilShown(key);
    await pressUntilLeft(key, key);
    expect(await opening).toEqual(paths);
  }
});

/** A picker is on screen before it has read its folder. */
async function pressUntilLeft(title: string, key: string): Promise<void> {
  await waitUntil(`"${title}" to take ${key}`, async () => {
    await setTimeout(1_000);
    if (focusedTitle() !== title) return true;
    xdotool("key", key);
  });
}

const icon = (red: number) =>
  Bitmap.fromBgra(
    new Uint8Array(32 * 32 * 4).map((_, at) => [200, 90, red, 255][at % 4] ?? 0),
    32,
    32,
  );

test("a notification carries the application's name, through the desktop's service or in a window of its own", async () => {
  const hear = (env: NodeJS.ProcessEnv) => {
    const shown = systemDesktop(new Programs({ ...environment(), ...env }), { appName: "Probe" }, vi.fn(), vi.fn());
    const notification = shown.notifications.show({ title: "Order <1>", body: "店铺 & Co" });
    const events: string[] = [];
    for (const event of ["click", "close", "failed"] as const) notification.on(event, () => events.push(event));
    return { notification, events };
  };
  // This stands in for bus and service: it notes what is asked for, and tells of a click and of the end.
  const calls = join(home, "calls");
  const message = (type: number, name = "", ...body: number[]) => {
    const fields = Buffer.from(name && `${name}\0`.padEnd(Math.ceil((name.length + 1) / 8) * 8));
    return Buffer.concat([
      Buffer.from([108, type, 0, 1, body.length, ...Array(7).fill(0), fields.length, 0, 0, 0]),
      fields,
      Buffer.from(body),
    ]);
  };
  const bus = createServer((client) => {
    client.on("data", (sent) => {
      if (sent.includes("AUTH")) return void client.write("OK 1\r\n");
      appendFileSync(calls, sent);
      if (sent.includes("CloseNotification")) return void client.write(message(4, "NotificationClosed", 7, 0, 0, 0));
      client.write(
        Buffer.concat([message(2), message(2), message(2, "", 7, 0, 0, 0), message(4, "ActionInvoked", 7, 0, 0, 0)]),
      );
    });
  });
  await once(bus.listen(join(home, "bus")), "listening");
  onTestFinished(() => void bus.close());
  const address = `unix:path=${join(home, "bus")},guid=1`;
  const byService = hear({ DBUS_SESSION_BUS_ADDRESS: address });
  await expect.poll(() => byService.events).toEqual(["click"]);
  expect(readFileSync(calls, "utf8")).toMatch(/Notify.*Probe\0.*Order <1>\0.*店铺 &amp; Co\0.*default\0.*Open\0/s);
  byService.notification.close();
  await expect.poll(() => byService.events).toEqual(["click", "close"]);

  const alone = hear({});
  await expect.poll(() => display.run("wmctrl", "-l")).toContain("Probe");
  const commandLines = processFamily(home).map((pid) => readFileSync(`/proc/${pid}/cmdline`, "utf8"));
  expect(commandLines.join()).not.toContain("Order");
  alone.notification.close();
  await expect.poll(() => alone.events).toEqual(["close"]);
});

test("a notification's window is never larger than its place, however long the text is", async () => {
  const body = "销售额近七天上涨，见 https://shop.example/an/address/that/is/longer/than/a/line".repeat(9);
  const notification = desktop().notifications.show({ title: "任务已完成", body });
  onTestFinished(() => notification.close());
  await expect.poll(() => display.run("wmctrl", "-lG")).toMatch(/ 400 +150 .*Probe/);
});

test("without a tray there is no icon and no process", async () => {
  expect(await desktop().trays.create(icon(0))).toBeNull();
  await expect.poll(() => processFamily(home)).toEqual([]);
});

test("a left click opens the tray's menu, and no label can smuggle in a command", async () => {
  await startPanel();
  const tray = await desktop().trays.create(icon(0));
  if (!tray) throw new Error("No tray icon appeared.");
  onTestFinished(() => tray.destroy());
  const clicks: string[] = [];
  const attack = `touch ${home}/attacked`;
  tray.setImage(icon(255));
  tray.setToolTip("Korvane <2>\n未读_消息");
  tray.setMenu([
    { label: `新消息 a_b|c!d\x1f${attack}\naction:${attack}`, click: () => clicks.push("message") },
    "separator",
    { label: "Disabled", enabled: false, click: () => clicks.push("disabled") },
    { label: "Quit", click: () => clicks.push("quit") },
  ]);
  // The long label makes the menu much wider than icon and tool tip.
  const isMenuOpen = () =>
    /WIDTH=[3-9]\d\d/.test(xdotool("search", "--onlyvisible", "--class", "yad", "getwindowgeometry", "--shell", "%@"));
  for (const [round, key] of ["Home", "End"].entries()) {
    await expect.poll(isMenuOpen).toBe(false);
    const { x, y, width, height } = tray.bounds();
    xdotool("mousemove", x + width / 2, y + height / 2);
    xdotool("click", 1);
    await expect.poll(isMenuOpen).toBe(true);
    xdotool("key", key, "Return");
    await expect.poll(() => clicks).toHaveLength(round + 1);
  }
  expect(clicks).toEqual(["message", "quit"]);
  expect(existsSync(join(home, "attacked"))).toBe(false);
});

test("an open dialog and the tray icon end with a killed application", async () => {
  await startPanel();
  const app = await program.launch({ args: ["--try-desktop"], display: display.name, env: { SHELL_CONTROL: "" } });
  await untilShown("Probe");
  const family = () => processFamily(app.home);
  expect(family().length).toBeGreaterThanOrEqual(3);
  app.process.kill("SIGKILL");
  await expect.poll(family, { timeout: 2_000 }).toEqual([]);
});
