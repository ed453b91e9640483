import { DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import { expect, test } from "vitest";
import { AgentDownloads } from "./AgentDownloads.ts";

function setUp() {
  const clock = { now: 0 };
  const downloads = new AgentDownloads(() => clock.now);
  return {
    clock,
    downloads,
    act(sessionId: string | undefined, tool: string, params?: object) {
      downloads.activateSession({ kind: "direct", sessionId });
      downloads.markDownloadFromAgentAction({ kind: "direct", sessionId }, tool, params);
    },
    begin: (guid: string) =>
      downloads.handleDownloadBegin(DIRECT_RUNTIME_KEY, { guid, url: "u", suggestedFilename: guid }),
    listed: () =>
      downloads.getDownloads(DIRECT_RUNTIME_KEY).map((entry) => `${entry.suggestedFilename} ${entry.state}`),
  };
}

/** What a session sees that has no download of its own. */
const BOTH = ["first in_progress", "second in_progress"];

test.each([
  ["s1", "browser_click", undefined, 30_000, ["first in_progress"]],
  ["s1", "browser_click", undefined, 30_001, BOTH],
  ["s1", "browser_type", { submit: true }, 0, ["first in_progress"]],
  ["s1", "browser_type", {}, 0, BOTH],
  ["s1", "browser_scroll", undefined, 0, BOTH],
  [undefined, "browser_click", undefined, 0, BOTH],
])("session %s, %s with %j, two downloads %i ms later: %j", (sessionId, tool, params, laterMs, expected) => {
  const { clock, act, begin, listed } = setUp();
  act(sessionId, tool, params);
  clock.now += laterMs;
  begin("first");
  begin("second");
  expect(listed()).toEqual(expected);
});

test("each session keeps its own downloads beyond the browser's end, which fails the unfinished ones", () => {
  const { downloads, act, begin, listed } = setUp();
  for (const [sessionId, guid] of Object.entries({ s1: "done", s2: "cut" })) {
    act(sessionId, "browser_navigate");
    begin(guid);
  }
  downloads.handleDownloadProgress({ guid: "done", state: "completed", filePath: "/done" });
  downloads.handleRuntimeGone(DIRECT_RUNTIME_KEY);
  expect(downloads.getActiveSessionId(DIRECT_RUNTIME_KEY)).toBeNull();
  act("s1", "browser_get_downloads");
  expect(listed()).toEqual(["done completed"]);
  act("s2", "browser_get_downloads");
  expect(listed()).toEqual(["cut failed"]);
});
