/*
 * Tests the two tab pages and the path from raw results to the text on screen. The table of cases
 * sends data through `readActionRecords` and `ActionRecordSection` together and compares the
 * visible texts, so it covers parsing, order and wording at once. The page of results is then
 * driven through a fake transport and a real query client, from inactive to loaded, failed and
 * empty. The last test draws an approval without content.
 */
import type { TurnActionExecutions } from "@korvane/protocol";
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { ChatProvider } from "../../chat/runtime/ChatProvider.tsx";
import type { ChatTransport } from "../../chat/runtime/transport/ChatTransport.ts";
import { ActionApprovalTabHost } from "./ActionApprovalTabHost.tsx";
import { ActionRecordSection } from "./ActionRecordSection.tsx";
import { ActionResultsTabHost } from "./ActionResultsTabHost.tsx";
import { readActionRecords } from "./readActionRecords.ts";

type Data = TurnActionExecutions["data"];

/**
 * The key serves as the name too, so the expected texts show which item a value came from. `more`
 * adds details or a sort key.
 */
const item = (itemKey: string, itemValue: string, more = {}) => ({ itemKey, itemName: itemKey, itemValue, ...more });
/**
 * One entry of a `contentList` for each status, without any object, so that nothing but the status
 * shows.
 */
const entries = (...statuses: string[]) => statuses.map((executionStatus) => ({ executionStatus }));
const withItems = (...targetItemList: object[]) => [{ contentList: [{ targetItemList }] }];

/** Each text that the records show, in order. */
function shown(data: Data, executionId?: string): string {
  const records = readActionRecords(data, executionId);
  const { container } = render(
    records.map((record) => <ActionRecordSection key={crypto.randomUUID()} record={record} />),
  );
  // Splitting the markup at its tags keeps the texts of neighbouring elements apart, where
  // `textContent` would run "Flask" and "F1" together. Empty pieces are dropped, so an element
  // without text leaves no trace in the result.
  const texts = container.innerHTML.split(/<[^>]+>/).map((text) => text.trim());
  return texts.filter(Boolean).join("|");
}

// The cases go from statuses over the older forms to items. Some hold broken parts on purpose: the
// 7 among the targets still counts as an object but shows no text, while the 3 among the change
// details is dropped. In the case with "Price" the last "newValue", 8, joins the change, and the
// earlier 7 stays a field of its own. The change stands where "oldValue" stood, before "note".
test.each<[Data, string]>([
  [
    [{ contentList: entries("completed", "completed", "failed") }],
    "3 objects|Partially completed · 2/3|Succeeded|Succeeded|Failed",
  ],
  [[{ contentList: entries("failed") }], "1 object|Failed|Failed"],
  [[{ contentList: entries("processing", "failed") }], "2 objects|In progress|In progress|Failed"],
  [[{ contentList: entries("failed", "stopped") }], "2 objects|Failed|Stopped"],
  [[{ contentList: "broken", executionStatus: "partial_completed" }], "0 objects|Partially completed"],
  [{ records: [{ actionName: "Pause", executionStatus: "queued", failureReason: "Later" }] }, "Pause|queued|Later"],
  [{ records: [{ executionStatus: "completed", targets: [{ name: "A", id: "A" }, 7] }] }, "2 objects|Completed|A"],
  [
    {
      actionList: [
        {
          actionObjectList: [
            {
              businessName: "Flask",
              businessNum: "F1",
              changeDetails: [
                { filedName: "Bid", originValue: null, targetValue: 5 },
                { originValue: {}, targetValue: false },
                3,
              ],
            },
          ],
        },
      ],
    },
    "1 object|Flask|F1|Bid|- →|5|false",
  ],
  [
    [
      {
        targets: [
          {
            actualChanges: [
              { targetObj: { targetObjName: "B" } },
              { targetObj: { targetObjName: "A", targetObjSort: 1 } },
            ],
          },
        ],
      },
    ],
    "1 object|A|B",
  ],
  [[{ targets: [{ actualChanges: { targetObj: { targetObjName: "A" }, unknown: 1 } }] }], "1 object"],
  [
    withItems(
      item("newValue", "7"),
      item("oldValue", " "),
      item("note", "n"),
      item("field", "Price"),
      item("newValue", "8"),
    ),
    "1 object|newValue|7|Price|- →|8|note|n",
  ],
  [
    withItems(item("field", " "), item("oldValue", "9"), item("newValue", "8")),
    "1 object|field|-|oldValue|9|newValue|8",
  ],
  [
    withItems(
      item("tiers", "", { itemValueDetails: [[item("a", "1"), item("a", "2")], [item("b", "3", { itemSort: 0 })]] }),
    ),
    "1 object|tiers|b|a|-|2|3|-",
  ],
])("results are read in each of their forms: %j", (data, expected) => {
  expect(shown(data)).toBe(expected);
});

// A record with a `contentList` is matched by its entries, another one by its own id.
test("one execution keeps its own records and entries, unless the answer has no ids at all", () => {
  const mixed = [
    { actionName: "A", contentList: [{ executionId: "e1" }, { executionId: "e2" }] },
    { actionName: "B", contentList: [{ executionId: "e2" }] },
    { actionName: "C", executionId: "e1" },
    { actionName: "D" },
  ];
  // A keeps one of its two entries, hence "1 object". B has an entry of e2 alone and goes, C
  // matches by its own id, and D has no id to match.
  expect(shown({ actionList: mixed }, "e1")).toBe("A|1 object|C");
  // Nothing in this `actionList` carries an id, so the filter can't tell the records apart and
  // keeps them all.
  expect(shown({ actionList: [{ actionName: "D" }] }, "e1")).toBe("D");
  // The same record in a bare array is filtered out: the exception holds only for the form with an
  // `actionList`.
  expect(shown([{ actionName: "D" }], "e1")).toBe("");
});

test("the results are fetched only while their tab is active, and a failed refresh takes the list's place", async () => {
  const turn = { sessionId: "s1", turnId: "t1" };
  const answer = { ...turn, summary: { totalCount: 0 }, data: [{ actionName: "Pause" }] };
  const getTurnActionExecutions = vi.fn(async () => answer);
  const transport = { getTurnActionExecutions } as unknown as ChatTransport;
  // A client of its own, so that no answer cached elsewhere can stand in for a fetch.
  const queryClient = new QueryClient();
  const page = (isActive: boolean) => (
    <QueryClientProvider client={queryClient}>
      <ChatProvider transport={transport} revealLocalFile={() => {}}>
        <ActionResultsTabHost {...turn} isActive={isActive} />
      </ChatProvider>
    </QueryClientProvider>
  );
  // The same tree is rendered again with another `isActive`, so the fetch that follows is due to
  // that change alone.
  const { rerender } = render(page(false));
  expect(getTurnActionExecutions).not.toHaveBeenCalled();
  rerender(page(true));
  await screen.findByText("Pause");

  // The call itself succeeds here, but an answer that names another turn must count as a failed
  // load. The old data is still in the cache at that point, which is why the test also checks that
  // "Pause" is gone.
  getTurnActionExecutions.mockResolvedValueOnce({ ...answer, turnId: "other" });
  fireEvent.click(screen.getByRole("button", { name: "Refresh" }));
  await screen.findByText("Could not load operation results.");
  expect(screen.queryByText("Pause")).toBeNull();

  // An answer with no records leads from the error to the empty state, not back to the list loaded
  // earlier.
  getTurnActionExecutions.mockResolvedValueOnce({ ...answer, data: [] });
  fireEvent.click(screen.getByRole("button", { name: "Retry" }));
  await screen.findByText("No operations recorded.");
});

test("an approval without content shows its question alone", () => {
  const card = { sessionId: "s1", waitingId: "w1", cardId: "c1", title: "Prices", question: "Go on?" };
  const { container } = render(<ActionApprovalTabHost {...card} caption={null} description={null} content={[]} />);
  // A section with a label has the role "region", so null proves that the preview is absent and
  // not merely empty.
  expect([container.textContent, screen.queryByRole("region")]).toEqual(["Go on?", null]);
});
