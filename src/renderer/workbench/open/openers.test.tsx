/*
 * Tests the ways to open a page, from a target or a file request to the resulting tabs, with a
 * scripted bridge in place of the desktop one. `startPage` signs in and empties the tab store, and
 * the tests then compare what `sketchOf` writes: the group after #, the titles in order, and *
 * behind the active one. The last test checks only file icons and needs no page.
 */
import { range } from "es-toolkit";
import { expect, test, vi } from "vitest";
import { ACME, BETA, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import type { WorkspaceTarget } from "../../shell/state/ShellRoute.ts";
import { fileIconKey } from "../registry/fileIconKey.ts";
import { sketchOf } from "../tabs/model/tabsState.fixture.ts";
import { workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { openFilePreview } from "./openFilePreview.ts";
import { openTab } from "./openTab.ts";
import { openWorkspaceTarget } from "./openWorkspaceTarget.ts";

const BY_LINK = { type: "deeplink", appCode: "ads" } as const;

/**
 * Comes first in a test that opens tabs: the tab store outlives a test, so tabs of the one before
 * could otherwise remain.
 */
function startPage() {
  const page = scriptPage();
  vi.stubGlobal("filePreviewAPI", { stat: page.bridge("stat") });
  beSignedIn(ACME);
  workspaceTabs().reset({ hydrated: true });
  return page;
}

/**
 * By default a file that a tab can show; "external" makes it one for the system. Name and
 * extension are cut from the path, so "/b.txt" gives "b.txt" and "txt".
 */
function statOf(path: string, openDisposition = "tab") {
  const fileName = path.split("/").at(-1);
  return { status: "ready", resolvedPath: path, fileName, ext: path.split(".").at(-1), openDisposition };
}

/**
 * The resource is the same at each call, so two calls stand for one menu item at different
 * addresses. The link's origin is there to lose against that of the app.
 */
function menuItem(name: string, url: string): WorkspaceTarget {
  const app = { appCode: "erp", appName: "ERP", appIcon: null, menuIcon: null };
  const businessAccess = { ...app, resourceId: "r1", resourceCode: "orders", routingPath: "/erp/orders" };
  return { kind: "erp", params: { name, url, businessAccess }, workspaceOrigin: BY_LINK };
}

// Plugins are built as the app store, so the first pair makes one tab. Home leaves Inbox open but
// not active, hence no star, and notifications add nothing. The last pair shares a tab, which
// takes the later title.
test.each<[WorkspaceTarget[], string]>([
  [[{ kind: "plugins" }, { kind: "appstore" }], "#ai App Store*"],
  [[{ kind: "inbox" }, { kind: "home" }, { kind: "notifications" }], "#ai Inbox"],
  [[{ kind: "appstore-detail", params: { appCode: "ads" }, workspaceOrigin: BY_LINK }], "#ads ads*"],
  [[{ kind: "settings", workspaceOrigin: BY_LINK }], "#ai Settings*"],
  [[{ kind: "analysis-board", params: { nodeId: "n1", url: "/bi" } }], "#ai Dashboard*"],
  [[menuItem("Orders", "/erp/orders"), menuItem("Open orders", "/erp/orders?open")], "#erp Open orders*"],
])("the targets %j open %j", (targets, tabs) => {
  startPage();
  for (const target of targets) openWorkspaceTarget(target);
  expect(sketchOf(workspaceTabs())).toBe(tabs);
});

test("a replay that is asked for the same call again gets a new request to focus it", () => {
  startPage();
  const payloads = range(2).map(() => {
    openWorkspaceTarget({
      kind: "agent-tools-replay",
      params: { sessionId: "s1", toolCallId: "t1", sessionTitle: "Bids" },
    });
    return workspaceTabs().tabs[0]?.payload;
  });
  expect(sketchOf(workspaceTabs())).toBe("#ai Replay · Bids*");
  expect(payloads[1]).toMatchObject({ focusToolCallId: "t1" });
  // Session, title and call are equal both times, so only the request id can make the difference.
  expect(payloads[1]).not.toEqual(payloads[0]);
});

test("the 257th tab is refused with a word to the user", async () => {
  const { toasts } = startPage();
  // The numbered names make 256 distinct tabs, from index 0 to 255, which fills the limit exactly.
  for (const index of range(256)) await openTab({ kind: "skill-detail", params: { skillName: `ad-report_${index}` } });
  expect(openWorkspaceTarget({ kind: "inbox" })).toEqual({ ok: false, reason: "bridge-rejected" });
  expect(toasts).toEqual(["Tab limit reached (256). Close some tabs before opening a new page."]);
  expect(workspaceTabs().tabs[0]?.title).toBe("Ad Report 0");
});

test("of files that are asked for at once the last is in front, unless somebody has gone on, and each is looked at once", async () => {
  const { bridge } = startPage();
  const slow = Promise.withResolvers();
  bridge("stat").mockReturnValueOnce(slow.promise).mockResolvedValueOnce(statOf("/b.txt"));
  // Both spellings become one path with forward slashes and share the request still under way.
  // Together with "/b.txt" that makes three openings but two calls.
  const first = ["C:\\reports\\q1.csv", "C:/reports/q1.csv"].map((path) => openFilePreview({ path }));
  await openFilePreview({ path: "/b.txt" });
  // The slow answer comes only now, when a later request has already shown its file, so this one
  // opens behind it.
  slow.resolve(statOf("C:/reports/q1.csv"));
  await Promise.all(first);
  expect([sketchOf(workspaceTabs()), bridge("stat").mock.calls.length]).toEqual(["#ai b.txt* q1.csv", 2]);
  expect(workspaceTabs().tabs[1]).toMatchObject({ resourceKey: "file:C:/reports/q1.csv", icon: "file-table" });

  bridge("stat").mockResolvedValue(statOf("/late.txt"));
  const late = openFilePreview({ path: "/late.txt" });
  // "/late.txt" is the latest file asked for, so only the change of the active tab during the wait
  // keeps it in the background.
  openWorkspaceTarget({ kind: "inbox" });
  await late;
  expect(sketchOf(workspaceTabs())).toBe("#ai b.txt q1.csv Inbox* late.txt");
});

test("a file that was asked for in one company doesn't open in the next", async () => {
  startPage().bridge("stat").mockResolvedValue(statOf("/a.txt"));
  const opening = openFilePreview({ path: "/a.txt" });
  // The session was noted before the wait began, so signing in to another company now makes the
  // answer stale.
  beSignedIn(BETA);
  await opening;
  expect(workspaceTabs().tabs).toEqual([]);
});

test("a file without a viewer goes to the system, whose refusal is told; by a link it is only shown in its folder", async () => {
  const { bridge, toasts } = startPage();
  const params = { path: "/run.desktop" };
  bridge("stat").mockResolvedValue(statOf(params.path, "external"));
  bridge("openFile").mockResolvedValue("No application knows this file");
  openWorkspaceTarget({ kind: "file-preview", params, workspaceOrigin: BY_LINK });
  // Polled, because the target is answered before the file has been looked at.
  await expect.poll(() => bridge("showItemInFolder").mock.calls).toEqual([[params.path]]);
  expect(bridge("openFile")).not.toHaveBeenCalled();

  // Called directly, the opener rejects and leaves the telling to its caller. Through the target,
  // the same refusal becomes the one toast.
  await expect(openFilePreview(params)).rejects.toThrow("No application knows this file");
  openWorkspaceTarget({ kind: "file-preview", params });
  await expect.poll(() => toasts).toEqual(["File preview failed"]);
  expect(workspaceTabs().tabs).toEqual([]);
});

// The first two rows show that the order of the keys decides: both types also fit "file-code", but
// image and text come earlier. A name without a dot, or with nothing after the last one, has no
// extension to go by.
test.each([
  [{ fileName: "Logo.SVG ", mimeType: "text/xml" }, "file-image"],
  [{ fileName: "notes.txt", mimeType: "text/plain" }, "file-text"],
  [{ fileName: "notes.md" }, "file-code"],
  [{ fileName: "pdf" }, "file-fallback"],
  [{ fileName: "a.pdf." }, "file-fallback"],
  [{ fileName: "LICENSE", renderStrategy: "text-viewer" }, "file-code"],
])("%j has the icon %s", (file, icon) => {
  expect(fileIconKey(file)).toBe(icon);
});
