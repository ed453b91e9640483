import type { TrayEvents } from "@korvane/shell";
import { expect, onTestFinished, test, vi } from "vitest";
import { ACME, startDesktop } from "../../windows/desktop.fixture.ts";
import { placeTrayHoverWindow, trayHoverSize } from "./placeTrayHoverWindow.ts";

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const SCREEN = rect(0, 0, 1600, 1000);
const ON_ICON = { x: 1510, y: 980 };

async function startHovering() {
  const desktop = await startDesktop({ platform: "win32" });
  const { shell, trayManager, inbox } = desktop;
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const cursor = vi.spyOn(shell.screen, "cursor").mockReturnValue(ON_ICON);
  shell.screen.displayAt = () => ({ bounds: SCREEN, workArea: rect(0, 0, 1600, 965) });
  const page = shell.test.page(1);
  const mouse = (event: keyof TrayEvents) => Object(trayManager.getTray()).emit(event);
  const sync = (...titles: string[]) => {
    const messages = titles.map((title) => ({ messageId: title, title, summary: "", createdAt: 0 }));
    return inbox("sync", { unreadCount: titles.length, messages }, ACME);
  };
  await sync("a", "b");
  return {
    ...desktop,
    cursor,
    page,
    mouse,
    sync,
    list: () => shell.windows.all()[1],
    lastUpdate: async () => (await page.heard("trayHover.onUpdate")).at(-1),
    async hover() {
      mouse("mouse-enter");
      await page.heard("trayHover.onUpdate");
      await page.call("trayHover.ready");
    },
  };
}

test("the list shows once its page is ready, above the icon and without the focus, and follows the inbox", async () => {
  const { mouse, page, list, hover, lastUpdate, sync, shell, window } = await startHovering();
  mouse("mouse-enter");
  await page.heard("trayHover.onUpdate");
  expect(list()?.isVisible()).toBe(false);

  await hover();
  expect([list()?.isVisible(), list()?.bounds(), shell.windows.focused()]).toEqual([
    true,
    rect(1138, 851, 462, 112),
    window,
  ]);
  expect(await lastUpdate()).toMatchObject({ messages: ["【a】", "【b】"] });
  await sync();
  expect(list()?.bounds()).toEqual(rect(1138, 894, 462, 69));
  expect(await lastUpdate()).toMatchObject({ messages: [], emptyLabel: "No unread Inbox messages" });
});

test("only a click of its own page on a message of the present list opens anything", async () => {
  const { page, list, hover, lastUpdate, sync, inbox, window } = await startHovering();
  await hover();
  const old = (await lastUpdate()).revision;
  await sync("c", "d");
  const { revision } = await lastUpdate();

  await page.call("trayHover.open", 0, old);
  for (const index of [2, -1, 0.5, "0", "length"]) await page.call("trayHover.open", index, revision);
  await page.raw("tray-hover:open", [0, revision], { isMainFrame: false });
  await page.raw("tray-hover:open", [0, revision], { window });
  await page.call("trayHover.close");
  await page.call("trayHover.open", 0, revision);
  expect(await inbox("peekOpenTarget", ACME)).toBeNull();

  await hover();
  await page.call("trayHover.open", 1, revision);
  expect([list()?.isVisible(), await inbox("peekOpenTarget", ACME)]).toMatchObject([false, { messageId: "d" }]);
});

test("it stays while the cursor is on it or on the icon, and goes half a second after the cursor", async () => {
  const { list, hover, cursor } = await startHovering();
  const isShownAfter = (place: { x: number; y: number }, ms: number) => {
    cursor.mockReturnValue(place);
    vi.advanceTimersByTime(ms);
    return list()?.isVisible();
  };
  const away = { x: 10, y: 10 };
  await hover();
  expect([
    isShownAfter(ON_ICON, 2000),
    isShownAfter(away, 500),
    isShownAfter({ x: 1200, y: 900 }, 2000),
    isShownAfter(away, 500),
    isShownAfter(away, 100),
  ]).toEqual([true, true, true, true, false]);
  expect(vi.getTimerCount()).toBe(0);
});

test.each(["click", "right-click"] as const)("after a %s it stays away until the mouse has left", async (click) => {
  const { list, hover, mouse } = await startHovering();
  await hover();
  mouse(click);
  mouse("mouse-enter");
  expect(list()?.isVisible()).toBe(false);
  mouse("mouse-leave");
  mouse("mouse-enter");
  expect(list()?.isVisible()).toBe(true);
});

test("it stands beside the cursor when the icon isn't where Windows says, and goes with the company", async () => {
  const { list, hover, cursor, switchContext } = await startHovering();
  cursor.mockReturnValue({ x: 800, y: 900 });
  await hover();
  expect(list()?.bounds()).toEqual(rect(784, 772, 462, 112));
  switchContext(null);
  expect(list()?.isVisible()).toBe(false);
});

test("a page that fails to load is made anew at the next hover", async () => {
  const { list, hover, mouse, shell, logged } = await startHovering();
  await shell.test.set({ loadError: "broken" });
  mouse("mouse-enter");
  await shell.test.recorded();
  expect([list(), logged(), vi.getTimerCount()]).toEqual([undefined, ["[tray] failed to load summaries"], 0]);
  await shell.test.set({ loadError: "" });
  await hover();
  expect(list()?.isVisible()).toBe(true);
});

test.each([
  ["at the bottom", rect(0, 0, 1600, 960), rect(900, 965, 24, 24), rect(895, 758, 462, 200)],
  ["at the top", rect(0, 40, 1600, 960), rect(1500, 10, 24, 24), rect(1138, 41, 462, 200)],
  ["at the left", rect(60, 0, 1540, 1000), rect(30, 950, 24, 24), rect(61, 800, 462, 200)],
  ["at the right", rect(0, 0, 1540, 1000), rect(1545, 500, 24, 24), rect(1076, 495, 462, 200)],
  ["hidden, near the icon", SCREEN, rect(900, 4, 24, 24), rect(895, 35, 462, 200)],
  ["at the bottom and little room", rect(0, 0, 1600, 960), rect(900, 107, 24, 24), rect(895, 0, 462, 100)],
  ["at the bottom and no room", rect(0, 0, 1600, 960), rect(900, 50, 24, 24), rect(895, 81, 462, 200)],
])("its place with the taskbar %s", (_where, workArea, icon, expected) => {
  const wanted = { width: 462, height: 200 };
  expect(placeTrayHoverWindow({ mode: "tray", rect: icon }, { bounds: SCREEN, workArea }, wanted)).toEqual(expected);
});

test("a long list is cut to fit the screen", () => {
  expect([trayHoverSize(20, rect(0, 0, 2560, 1400)), trayHoverSize(20, rect(0, 0, 500, 700))]).toEqual([
    { width: 462, height: 707 },
    { width: 450, height: 490 },
  ]);
});
