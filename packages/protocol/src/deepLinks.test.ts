/*
 * Checks deep links in both directions: how a given link is classified, and whether a built link
 * gives its values back when it is read.
 */
import { expect, test } from "vitest";
import { buildDeepLink, classifyDeepLink, deepLinkForLog } from "./deepLinks.ts";

// "%20s1" is decoded and trimmed to "s1", and a lone "%20" counts as no id. When both are given,
// `companyId` wins over `workspaceId`.
test.each([
  ["korvane://auth/callback?sessionId=%20s1&workspaceId=c2", { sessionId: "s1", companyId: "c2", accountId: null }],
  [
    "korvane://workspace/switch?sessionId=s&companyId=c&workspaceId=w",
    { routeKind: "workspace-switch", companyId: "c" },
  ],
  ["korvane://auth/callback?sessionId=%20", { kind: "invalid-session-deep-link", reason: "missing-session-id" }],
  ["korvane-dev://auth/callback?sessionId=s1", { kind: "renderer-deep-link" }],
  ["korvane://inbox?messageId=1", { kind: "renderer-deep-link" }],
  ["no link", { kind: "renderer-deep-link" }],
])("classifies %s", (url, expected) => {
  expect(classifyDeepLink(url, "korvane")).toMatchObject({ url, ...expected });
});

test("a built link carries its values, and the log gets none of them", () => {
  // The "&" must be escaped, or the id would end at "a".
  const link = buildDeepLink("korvane", "auth/callback", { sessionId: "a&b c", source: null });
  expect(classifyDeepLink(link, "korvane")).toMatchObject({ sessionId: "a&b c", source: null });
  expect(deepLinkForLog(link)).toBe("auth/callback");
});
