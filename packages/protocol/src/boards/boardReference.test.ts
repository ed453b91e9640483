import { expect, test } from "vitest";
import { ChatMessagePart } from "../chat/messageParts.ts";
import { BOARD_URL, makeBoardReference, makeBoardSnapshot } from "../testing/builders.ts";
import { failingPathsOf, issuesOf } from "../testing/issuesOf.ts";
import { BiHandoffMessage } from "./boardHandoff.ts";
import { BiDashboardReference } from "./boardReference.ts";
import { BoardUrl } from "./boardSnapshot.ts";

const snapshot = makeBoardSnapshot();
const withContext = (fields: object) => ({ ...makeBoardReference(), context: { ...snapshot, ...fields } });
const selecting = (moduleIds: string[], mode: string) =>
  withContext({ scope: "selection", selection: { moduleIds, mode } });
const metric = { scope: "metric", version: 1, board: snapshot.board, filters: { clauses: [], entries: [] } };
const nodeReference = makeBoardReference({ locatorType: "nodeId", context: undefined });

test.each([
  `${BOARD_URL}?`,
  `${BOARD_URL}#top`,
  `${BOARD_URL}/more`,
  `${BOARD_URL}/`,
  "https://me@a.example/bi/a/b",
  "https://a.example/bi/a/b%2Fc",
  "https://a.example/bi//b",
  "https://a.example/xx/a/b",
  "HTTPS://a.example/bi/a/b",
  "https://a.example:443/bi/a/b",
  "ftp://a.example/bi/a/b",
])("%s is no canonical board address", (url) => {
  expect(issuesOf(BoardUrl, url)).toEqual([
    ": A canonical HTTP(S) /bi/{owner}/{file} URL without credentials or query parameters is required",
  ]);
});

test.each<[object, string[]]>([
  [makeBoardReference(), []],
  [nodeReference, []],
  [selecting(["orders"], "single"), []],
  [{ ...nodeReference, locatorType: "metricId", context: metric }, []],
  [{ ...nodeReference, context: metric }, ["locatorType: Metric references must use the active metric ID"]],
  [makeBoardReference({ context: undefined }), ["context: The source board context is required"]],
  [makeBoardReference({ locator: "other" }), ["locator: The URL identity must match the source board URL"]],
  [
    withContext({ board: { url: "sales", reportPath: "/bi/a/b" } }),
    ["context.board.url: The source board URL is invalid"],
  ],
  [
    withContext({ board: { url: BOARD_URL, reportPath: "/bi/a/b" } }),
    ["context.board.reportPath: reportPath must be the same /bi/{owner}/{file} pathname as the source URL"],
  ],
  [
    withContext({ modules: [...snapshot.modules, ...snapshot.modules] }),
    ["context.modules: Module snapshots must remain separate and unique"],
  ],
  [
    withContext({
      modules: snapshot.modules.map((module) => ({ ...module, snapshot: { ...module.snapshot, status: "empty" } })),
    }),
    ["context.modules.0.snapshot.values: An empty module must not contain placeholder values"],
  ],
  [selecting(["refunds"], "single"), ["context.selection: Selection IDs must match the captured modules"]],
  [selecting(["orders"], "multiple"), ["context.selection.mode: Selection mode must agree with the number of modules"]],
])("a board reference, alone and as a message part (%#)", (reference, issues) => {
  expect(issuesOf(BiDashboardReference, reference)).toEqual(issues);
  expect(issuesOf(ChatMessagePart, { ...reference, type: "bi-dashboard-ref", partId: "p" })).toEqual(issues);
});

test("a frame hands over a card with its context, or a known failure", () => {
  const result = { type: "KORVANE_BI_BOARD_CARD_RESULT", version: 2, requestId: "r" };
  const card = (biDashboard: object) => ({ ...result, ok: true, registrationId: "g", biDashboard });
  expect(issuesOf(BiHandoffMessage, card(makeBoardReference()))).toEqual([]);
  expect(issuesOf(BiHandoffMessage, card(nodeReference))).toEqual([
    "biDashboard.context: New BI references require a source board URL and scope",
  ]);
  expect(issuesOf(BiHandoffMessage, { ...result, ok: false, code: "timeout" })).toEqual([]);
  expect(failingPathsOf(BiHandoffMessage, { ...result, ok: false, code: "expired" })).toEqual(["code"]);
});
