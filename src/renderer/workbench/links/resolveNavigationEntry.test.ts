/*
 * Checks how entries of each source are read: deep links, internal links, notifications and
 * navigation intents. Each row pairs an entry with the exact route or error expected, and the
 * small builders below keep the rows short. Nothing is opened and no access is checked, so the
 * rows show the reading alone.
 */
import { buildDeepLink } from "@korvane/protocol";
import { expect, test } from "vitest";
import { type NavigationEntry, resolveNavigationEntry } from "./resolveNavigationEntry.ts";

const deep = (url: string): NavigationEntry => ({ source: "deeplink", url });
/**
 * Uses the protocol's own builder, so these rows also show that a path given to it is read back
 * correctly, as with `/tmp/50% off.csv`.
 */
const file = (path: string) => deep(buildDeepLink("korvane", "file-preview", { path }));
const internal = (href: string): NavigationEntry => ({ source: "internal-link", href });
/**
 * The notification's own `appCode` goes before the one in its link: "a" wins over "b", but a blank
 * " " gives way to "b".
 */
const notified = (url: string, appCode?: string): NavigationEntry => ({ source: "notification", url, appCode });

/**
 * `more` is spread into the target, not beside it, since the parameters and the origin belong to
 * the target.
 */
const page = (kind: string, more?: object) => ({ channel: "workspace", target: { kind, ...more } });
/**
 * For deep links without an `appCode`. Rows whose workspace link carries one use `page` and spell
 * out the origin, because the code is part of it.
 */
const linked = (kind: string, more?: object) => page(kind, { workspaceOrigin: { type: "deeplink" }, ...more });
const chat = (target: object) => ({ channel: "assistant", target });
const missing = (name: string) => ({ kind: "missing-param", name });
const INVALID_TARGET = { kind: "invalid-target" };

// Some rows guard one step of the reading. The title `a%2520b+c` becomes `a%20b c` when the query
// is parsed and `a b c` after the second decoding. An empty parameter is reported as missing where
// the page needs it, but an empty settings section is just left out of a deep link's route. Chat
// targets carry no origin, even when the link or the notification has an `appCode`.
test.each<[NavigationEntry, object]>([
  [deep("korvane://skills/"), linked("skills")],
  [deep("korvane://plugins?appCode="), page("appstore", { workspaceOrigin: { type: "deeplink", appCode: "" } })],
  [
    deep("korvane://appstore-detail?appCode=x&appCode=abc"),
    page("appstore-detail", { params: { appCode: "abc" }, workspaceOrigin: { type: "deeplink", appCode: "abc" } }),
  ],
  [deep("korvane://settings?section="), linked("settings")],
  [deep("korvane://settings?section=memory"), linked("settings", { params: { section: "memory" } })],
  [deep("korvane://starred?resourceId=r"), linked("starred", { resourceId: "r" })],
  [
    deep("korvane://agent-tools-replay?sessionId=s&toolCallId=c&sessionTitle=a%2520b+c"),
    linked("agent-tools-replay", { params: { sessionId: "s", toolCallId: "c", sessionTitle: "a b c" } }),
  ],
  [deep("korvane://conversation?sessionId=s&appCode=x"), chat({ kind: "conversation", sessionId: "s" })],
  [deep("korvane://new-session"), chat({ kind: "new-session" })],
  [file("/tmp/50% off.csv"), linked("file-preview", { params: { path: "/tmp/50% off.csv" } })],
  [file("C%3A%5C%E6%8A%A5.csv"), linked("file-preview", { params: { path: "C:\\报.csv" } })],
  [file("//host/share/a.pdf"), INVALID_TARGET],
  [file("\\\\host\\share"), INVALID_TARGET],
  [file("/%5Chost/share"), INVALID_TARGET],
  [file(""), missing("path")],
  [deep("korvane://appstore-detail?appCode="), missing("appCode")],
  [deep("korvane://conversation"), missing("sessionId")],
  [deep("korvane://inbox/x"), INVALID_TARGET],
  [deep("korvane:inbox"), INVALID_TARGET],
  [deep("korvane://browser"), INVALID_TARGET],
  [deep("korvane-test://inbox"), { kind: "invalid-scheme" }],
  [deep("inbox"), { kind: "invalid-deeplink" }],

  [internal("app://workspace/skill"), page("skills")],
  [internal("app://workspace//plugin"), page("appstore")],
  [internal("app://workspace/appstore/app/a/b"), page("appstore-detail", { params: { appCode: "a/b" } })],
  [internal("app://workspace/workhub/finance-management"), page("workhub/finance-management")],
  [internal("app://workspace/settings"), page("settings", { params: {} })],
  [internal("app://assistant/conversation?sessionId=s"), chat({ kind: "conversation", sessionId: "s" })],
  [internal("app://workspace/appstore/app/"), missing("appCode")],
  [internal("app://workspace/starred?resourceId="), missing("resourceId")],
  [internal("app://workspace/skills"), INVALID_TARGET],
  [internal("app://workspace/inbox/"), INVALID_TARGET],
  [internal("app://inbox"), { kind: "invalid-module" }],
  [internal("korvane://inbox"), { kind: "invalid-scheme" }],
  [internal("/inbox"), { kind: "invalid-href" }],

  [
    notified("korvane://inbox?appCode=b", "a"),
    page("inbox", { workspaceOrigin: { type: "notification", appCode: "a" } }),
  ],
  [
    notified("korvane://inbox?appCode=b", " "),
    page("inbox", { workspaceOrigin: { type: "notification", appCode: "b" } }),
  ],
  [notified("korvane://new-session", "a"), chat({ kind: "new-session" })],
  [{ source: "navigation", intent: { kind: "settings", params: { section: "memory" } } }, page("settings")],
])("%j is read as %j", (entry, expected) => {
  // `toEqual` ignores keys whose value is undefined. That is why the internal settings link is
  // expected with empty `params`, although the parser sets `section` to undefined there.
  expect(resolveNavigationEntry(entry)).toEqual(expected);
});
