/*
 * Drives the inbox through a started test desktop, sending requests as the page would and reading
 * back what the tray, the badges and the notifications show. Most requests name a context, and the
 * tests check that only the current one is accepted and that nothing survives a change. The last
 * group skips the desktop and compares the pixels of the drawn Windows badge as rows of
 * characters.
 */
import { createTestShell } from "@korvane/shell/testing";
import { describe, expect, test, vi } from "vitest";
import { ACME, startDesktop } from "../windows/desktop.fixture.ts";
import { renderWindowsBadge } from "./renderWindowsBadge.ts";

const STALE = "Inbox notification context is stale";
const APP_ITEMS = ["Open Korvane", "separator", "Quit Korvane"];
/**
 * The line break, the tab and the outer spaces must come out as "Stock alert" and "3 ran out". The
 * other title is a lone control character, which leaves nothing, so that label is just "Done"
 * without brackets.
 */
const stock = { messageId: "m1", sessionId: "s1", title: " Stock\r\nalert ", summary: "3 ran\tout", createdAt: 1 };
const untitled = { messageId: "m2", title: "\u0007", summary: "Done", createdAt: 2 };
/**
 * The count may exceed the list: 150 still gives two messages, 1 gives only the older one and 0
 * none.
 */
const snapshotOf = (unreadCount: number) => ({ unreadCount, messages: [stock, untitled].slice(0, unreadCount) });

describe("the tray", () => {
  test.each([
    { unread: 0, toolTip: "Korvane — 0 unread messages", items: ["No unread Inbox messages"], title: "" },
    { unread: 1, toolTip: "Korvane — 1 unread message", items: ["【Stock alert】3 ran out"], title: "1" },
    {
      unread: 150,
      toolTip: "Korvane — 99+ unread messages",
      items: ["Done", "【Stock alert】3 ran out"],
      title: "99+",
    },
  ])("and the dock show $unread unread messages, newest first", async ({ unread, toolTip, items, title }) => {
    const { inbox, shell, recorded } = await startDesktop({ platform: "darwin" });
    await inbox("sync", snapshotOf(unread), ACME);
    expect(await shell.test.tray()).toEqual({ toolTip, menu: [...items, "separator", ...APP_ITEMS] });
    // One call to show records two entries on macOS, first the dock's number and then the tray's
    // title.
    expect((await recorded("badge")).slice(-2)).toMatchObject([{ count: unread }, { text: title }]);

    await shell.test.clickTray("Quit Korvane");
    // Quitting disposes the inbox, which shows zero. The search is for setBadge because the tray
    // title is recorded after it.
    expect((await recorded("badge")).findLast(({ call }) => call === "setBadge")).toMatchObject({ count: 0 });
  });

  test("of Windows has a dot and a short menu, and the count is on the taskbar, in the page's language", async () => {
    const { inbox, shell, recorded, trayManager } = await startDesktop({ platform: "win32" });
    const setImage = vi.fn();
    // Put on the live tray object before the first sync, so that every image set from then on is
    // caught.
    Object.assign(trayManager.getTray() ?? {}, { setImage });
    await inbox("sync", snapshotOf(2), ACME);
    await inbox("setLocale", "zh-CN");
    await inbox("sync", snapshotOf(0), ACME);

    expect(await shell.test.tray()).toEqual({ toolTip: "", menu: ["打开 Korvane", "separator", "退出 Korvane"] });
    // Each request sets an image once: drawn for the sync, drawn again for the new language, and
    // the plain icon itself for zero.
    expect(setImage.mock.calls.map(([image]) => image === trayManager.icon)).toEqual([false, false, true]);
    expect((await recorded("badge")).slice(-3)).toMatchObject([
      { image: { width: 32 }, description: "2 unread Inbox messages" },
      { image: { width: 32 }, description: "2 条未读收件箱消息" },
      { image: null, description: "" },
    ]);
  });

  test("opens a message: the newest click waits until the page acknowledges exactly that one", async () => {
    const { inbox, shell, page, window } = await startDesktop();
    const signals = () => page.heard("systemAPI.inboxNotifications.onOpenTargetAvailable");
    await signals();
    await inbox("sync", snapshotOf(2), ACME);
    // With the page closed, the first click has to bring the window back, which the visibility
    // check below confirms.
    await page.close();
    await shell.test.clickTray("Done");
    const older = await inbox("peekOpenTarget", ACME);
    await shell.test.clickTray("【Stock alert】3 ran out");
    expect([window.isVisible(), (await signals()).length]).toEqual([true, 2]);

    // The older id no longer matches the stored target, so the second click's target must survive
    // this.
    await inbox("ackOpenTarget", older.operationId, ACME);
    const target = await inbox("peekOpenTarget", ACME);
    expect(target).toEqual({ operationId: expect.any(String), messageId: "m1", sessionId: "s1", context: ACME });
    await inbox("ackOpenTarget", target.operationId, ACME);
    expect(await inbox("peekOpenTarget", ACME)).toBeNull();
  });
});

describe("notifications", () => {
  test("show each message once and open it, also without a tray", async () => {
    // With no tray, the summary has nowhere to go, but notifications and their clicks must still
    // work.
    const { inbox, shell, recorded } = await startDesktop({ prepare: ({ shell }) => shell.test.set({ tray: false }) });
    await inbox("announce", stock, ACME);
    await inbox("announce", stock, ACME);
    expect(await recorded("notification")).toEqual([{ title: "Stock alert", body: "3 ran out" }]);
    await shell.test.notification(0, "click");
    expect(await inbox("peekOpenTarget", ACME)).toMatchObject({ messageId: "m1" });
  });

  test("that were off aren't made up for; turning them on says so, once", async () => {
    const { inbox, shell, recorded, logged } = await startDesktop();
    await inbox("setLocale", "zh-CN");
    await inbox("setEnabled", false);
    // Not shown, but its id is remembered, so the same message stays silent after notifications
    // are back on.
    await inbox("announce", stock, ACME);
    await inbox("setEnabled", true);
    await inbox("setEnabled", true);
    await inbox("announce", stock, ACME);
    await shell.test.notification(0, "failed");
    // From here on the system supports no notifications. The untitled message is new, yet it is
    // neither shown nor logged as a failure.
    await shell.test.set({ notifications: false });
    await inbox("announce", untitled, ACME);

    expect(await recorded("notification")).toEqual([{ title: "Korvane", body: "已开启系统消息通知" }]);
    expect(logged()).toEqual(["[inbox-notifications] explanatory notification failed"]);
  });
});

describe("the context", () => {
  test("when it changes, nothing of the old one shows or opens, even back in the same company", async () => {
    const { inbox, shell, page, switchContext, recorded } = await startDesktop();
    const changes = () => page.heard("systemAPI.inboxNotifications.onContextChanged");
    // The spy still calls through; it is there to get hold of the notification object, so that a
    // close listener can be added.
    const show = vi.spyOn(shell.notifications, "show");
    const closed = vi.fn();
    await changes();
    await inbox("sync", snapshotOf(2), ACME);
    await inbox("announce", stock, ACME);
    show.mock.results[0]?.value.on("close", closed);
    await shell.test.clickTray("Done");

    // Same account and company with only another revision, which must count as a different
    // context.
    const again = { ...ACME, revision: 3 };
    switchContext(null);
    await expect(inbox("peekOpenTarget", ACME)).rejects.toThrow(STALE);
    switchContext(again);
    // Clicks the notification that the switch has already closed. Its opener still holds the old
    // context, so no target may appear.
    await shell.test.notification(0, "click");

    expect([await changes(), await inbox("getContext")]).toEqual([[null, again], again]);
    expect(await inbox("peekOpenTarget", again)).toBeNull();
    expect((await shell.test.tray())?.menu[0]).toBe("No unread Inbox messages");
    expect(closed).toHaveBeenCalledOnce();
    // The announced ids were cleared with the old context, so the same message is shown a second
    // time.
    await inbox("announce", stock, again);
    expect(await recorded("notification")).toHaveLength(2);
  });

  // Each row differs from the current context in a single field, or names none at all.
  test.each([[{ ...ACME, revision: 0 }], [{ ...ACME, companyId: "c2" }], [{ ...ACME, accountId: "a2" }], [null]])(
    "%j is refused on every channel that names one",
    async (context) => {
      const { inbox, shell, recorded } = await startDesktop();
      await expect(inbox("sync", snapshotOf(1), context)).rejects.toThrow(STALE);
      await expect(inbox("announce", stock, context)).rejects.toThrow(STALE);
      await expect(inbox("peekOpenTarget", context)).rejects.toThrow(STALE);
      await expect(inbox("ackOpenTarget", "id", context)).rejects.toThrow(STALE);
      // The refused requests must also leave no trace in the tray or among the notifications.
      expect([(await shell.test.tray())?.menu[0], await recorded("notification")]).toEqual([
        "No unread Inbox messages",
        [],
      ]);
    },
  );
});

// The error code shows that the argument was refused while being parsed. The index in the title
// tells apart rows that share a method.
test.each([
  ["sync", { unreadCount: 21, messages: Array(21).fill(stock) }],
  ["sync", { unreadCount: -1, messages: [] }],
  ["announce", { ...stock, title: "  " }],
  ["announce", { ...stock, summary: "x".repeat(501) }],
  ["setLocale", "de"],
])("%s refuses what doesn't fit its record (%#)", async (member, argument) => {
  const { inbox } = await startDesktop();
  await expect(inbox(member, argument, ACME)).rejects.toMatchObject({ code: "SCHEMA_PARSE_FAILED" });
});

describe("the badge of Windows", () => {
  const { images } = createTestShell();
  // Bitmaps hold blue, green, red and alpha in that order, so this single pixel is blue. Resizing
  // makes it a plain icon of full size.
  const blue = images.fromBitmap(Uint8Array.of(255, 0, 0, 255), 1, 1);
  const MARKS: Record<string, string> = { "68,68,239,255": ".", "255,255,255,255": "#", "255,0,0,255": "b" };
  // Reads one row of a 32-pixel-wide bitmap, four bytes a pixel: x 2 in row 10 starts at byte (320
  // + 2) * 4 = 1288. Colours without a mark, such as transparent, become spaces.
  const rowOf = (bitmap: Uint8Array, y: number) =>
    Array.from(
      { length: 32 },
      (_, x) =>
        MARKS[
          bitmap
            .slice((y * 32 + x) * 4)
            .slice(0, 4)
            .join()
        ] ?? " ",
    ).join("");

  test("is white digits in the middle of a red disc, and a dot in the icon's corner", () => {
    const { tray, overlay } = renderWindowsBadge(images, blue, "99+");
    // Five glyph rows of 2 pixels each, centred on 16, fill rows 11 to 20, so rows 10 and 21 show
    // the bare disc. Three characters are 3 * 4 - 1 = 11 font pixels wide, which is 22 pixels from
    // column 5 on.
    expect([0, 10, 11, 13, 15, 17, 20, 21].map((y) => rowOf(overlay.toBitmap(), y))).toEqual([
      "                                ",
      "  ............................  ",
      "  ...######..######...........  ",
      " ....##..##..##..##....##...... ",
      " ....######..######..######.... ",
      " ........##......##....##...... ",
      "  ...######..######...........  ",
      "  ............................  ",
    ]);
    // Only the last ten columns, around the dot at (28, 4) with radius 4. Row 0 lies 3.5 above its
    // centre, leaving four pixels; row 8 lies 4.5 below and is outside.
    expect([0, 4, 8].map((y) => rowOf(tray.toBitmap(), y).slice(22))).toEqual([
      "bbbb....bb",
      "bb........",
      "bbbbbbbbbb",
    ]);
  });

  // Accepted are 1 to 99 without a leading zero, and "99+". InboxBadges doesn't ask for a badge
  // when the count is zero, so an empty text is an error here.
  test.each(["", "0", "100", "9+"])("can't say %j", (text) => {
    expect(() => renderWindowsBadge(images, blue, text)).toThrow("Invalid Windows badge count");
  });
});
