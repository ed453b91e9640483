import { DIRECT_RUNTIME_KEY, type DownloadReport } from "@korvane/protocol";
import { expect, test } from "vitest";
import { AgentDownloads } from "./AgentDownloads.ts";

function setUp() {
  const downloads = new AgentDownloads();
  return {
    downloads,
    act(sessionId: string | undefined, tool: string, params?: object, pageId = "tab") {
      downloads.activateSession({ kind: "direct", sessionId });
      downloads.markDownloadFromAgentAction({ kind: "direct", sessionId, pageId }, tool, params);
    },
    begin: (guid: string, ...origins: string[]) =>
      downloads.handleDownloadBegin(DIRECT_RUNTIME_KEY, {
        guid,
        url: "u",
        suggestedFilename: guid,
        origins: origins.length > 0 ? origins : ["tab"],
      }),
    report(id: number, state: DownloadReport["state"], changes?: Partial<DownloadReport>) {
      const filename = state === "complete" ? `/saved/${id}` : "";
      downloads.handleExtensionDownloadEvent({
        storeId: DIRECT_RUNTIME_KEY,
        id,
        url: "u",
        filename,
        state,
        ...changes,
      });
    },
    listed: () =>
      downloads.getDownloads(DIRECT_RUNTIME_KEY).map((entry) => `${entry.suggestedFilename} ${entry.state}`),
  };
}

test.each([
  ["s1", "browser_click", undefined, ["first in_progress"]],
  ["s1", "browser_type", { submit: true }, ["first in_progress"]],
  ["s1", "browser_type", {}, []],
  ["s1", "browser_scroll", undefined, []],
  ["s1", "browser_evaluate", { isLook: true }, []],
  [undefined, "browser_click", undefined, ["invoice in_progress", "first in_progress"]],
])("session %s, %s with %j: of the downloads in two tabs it has %j", (sessionId, tool, params, expected) => {
  const { act, begin, listed } = setUp();
  act(sessionId, tool, params);
  begin("invoice", "the person's tab");
  begin("first", "frame", "tab");
  expect(listed()).toEqual(expected);
});

test("a late download finds its session, also from a tab that the session's tab has opened", () => {
  const { act, begin, listed } = setUp();
  act("s1", "browser_click");
  act("s2", "browser_click", {}, "other tab");
  begin("report", "new tab", "tab");
  expect(listed()).toEqual([]);
  act("s1", "browser_get_downloads");
  expect(listed()).toEqual(["report in_progress"]);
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
  act("s3", "browser_get_downloads");
  expect(listed()).toEqual([]);
});

const WHOLE = { state: "completed", savePath: "/saved/1" };
const BROKEN = { state: "failed", failureReason: "NETWORK_FAILED" };

test.each([
  ["begin in_progress completed complete", WHOLE],
  ["in_progress begin complete completed", WHOLE],
  ["begin completed in_progress complete", WHOLE],
  ["begin in_progress canceled interrupted", BROKEN],
  ["begin interrupted canceled", BROKEN],
  ["begin in_progress interrupted canceled in_progress complete", WHOLE],
  ["begin in_progress complete", WHOLE],
])("told as %s, a download is listed once and stays its session's", (story, outcome) => {
  const { downloads, act, begin, report } = setUp();
  act("s1", "browser_click");
  for (const step of story.split(" ")) {
    if (step === "begin") begin("guid");
    else if (step !== "completed" && step !== "canceled") report(1, step as "complete", { error: "NETWORK_FAILED" });
    else downloads.handleDownloadProgress({ guid: "guid", state: step, filePath: "/saved/1" });
  }
  downloads.handleDownloadBegin(DIRECT_RUNTIME_KEY, {
    guid: "unclaimed",
    url: "other",
    suggestedFilename: "other",
    origins: [],
  });
  downloads.handleRuntimeGone(DIRECT_RUNTIME_KEY);
  expect(downloads.getDownloads(DIRECT_RUNTIME_KEY)).toMatchObject([outcome, { url: "other" }]);
  act("s1", "browser_get_downloads");
  expect(downloads.getDownloads(DIRECT_RUNTIME_KEY)).toMatchObject([outcome]);
});

test("two downloads of one address stay two, and the next account sees neither", () => {
  const { downloads, begin, report, listed } = setUp();
  begin("first");
  begin("second");
  report(1, "in_progress");
  report(2, "in_progress");
  report(2, "interrupted");
  report(1, "complete");
  expect(listed()).toEqual(["first completed", "second failed"]);
  downloads.clear();
  expect(listed()).toEqual([]);
});
