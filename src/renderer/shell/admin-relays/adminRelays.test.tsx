import { BI_REQUIRED_CAPABILITIES } from "@korvane/protocol";
import { expect, onTestFinished, test, vi } from "vitest";
import { ACME, beSignedIn, CONSOLE, pass, scriptPage } from "../scriptedPage.fixture.tsx";
import { useShellSlots } from "../slots/shellSlots.ts";
import type { AssistantPanel } from "../slots/WorkbenchSlots.ts";
import { stopAll } from "../stopAll.ts";
import { registerBoardFrame } from "./boardFrames.ts";
import { captureBoardCard } from "./captureBoardCard.ts";
import { startAdminChatRelay } from "./startAdminChatRelay.ts";
import { startAdminMenuRelay } from "./startAdminMenuRelay.ts";

const boardUrl = `${CONSOLE}/bi/u1/sales.md`;
const CARD = {
  placeholderId: "p1",
  title: "Sales",
  locatorType: "url",
  locator: boardUrl,
  context: {
    version: 1,
    scope: "board",
    board: { url: boardUrl },
    capturedAt: "2025-06-02T08:00:00.000Z",
    dataRevision: 1,
    filterEntries: [],
    modules: [
      {
        moduleId: "m1",
        title: "Revenue",
        type: "metric",
        snapshot: { status: "ready", summary: "12 USD", values: [{ label: "Revenue", value: "12" }] },
      },
    ],
  },
};
const CAPABLE = {
  type: "KORVANE_BI_CAPABILITIES",
  version: 2,
  requestId: "r0",
  boardUrl,
  registrationId: "g1",
  capabilities: BI_REQUIRED_CAPABILITIES,
};
const HANDOFF = {
  type: "KORVANE_ADMIN_OPEN_CHAT",
  version: 2,
  requestId: "r1",
  registrationId: "g1",
  biDashboard: CARD,
};
const PROMPT = {
  type: "KORVANE_ADMIN_OPEN_CHAT",
  version: 1,
  requestId: "r2",
  skillId: "bi-dashboard",
  prompt: "Why?",
};
const ANALYSIS = {
  version: 2,
  analysisSkill: { id: "bi-dashboard-analysis", version: 1 },
  board: { title: "Sales", url: boardUrl, revision: 1 },
  filters: [],
  modules: [{ id: "m1", title: "Revenue" }],
};

const TARGET = { type: "KORVANE_BI_OPEN_ADMIN_TARGET", url: `${CONSOLE}/data-assets?targetPath=%2Fmetrics%2Fm1` };

function showConsoleFrame(src = `${CONSOLE}/desktop/handoff`) {
  scriptPage();
  vi.useFakeTimers();
  const slots = { openChat: vi.fn(), openWorkspaceTarget: vi.fn(), openBiCardInCurrentChat: vi.fn(async () => true) };
  useShellSlots.setState(slots);
  const frame = document.body.appendChild(Object.assign(document.createElement("iframe"), { src }));
  const source = frame.contentWindow as Window;
  const posted = vi.spyOn(source, "postMessage").mockImplementation(() => {});
  registerBoardFrame(frame, { nodeId: "node-1" });
  onTestFinished(stopAll(startAdminChatRelay(), startAdminMenuRelay(), () => frame.remove()));
  vi.stubGlobal("navigator", Object.assign(Object.create(navigator), { userActivation: { isActive: true } }));
  async function send(data: unknown, origin = CONSOLE, isPressed = true) {
    if (isPressed) frame.dispatchEvent(new Event("press-inside", { bubbles: true }));
    dispatchEvent(new MessageEvent("message", { data, origin, source }));
    await pass();
  }
  return { ...slots, frame, send, posted: () => posted.mock.calls.map(([message]) => message) };
}

test("a registered board's card reaches the chat once, as its tree node; any other is refused with the reason", async () => {
  const { send, posted, openBiCardInCurrentChat } = showConsoleFrame();
  await send(HANDOFF);
  await send(CAPABLE);
  await send(HANDOFF);
  await send(HANDOFF);
  await send({ ...HANDOFF, biDashboard: { ...CARD, title: "Other" } });
  await send({ ...HANDOFF, biDashboard: {} });
  await send({ ...CAPABLE, capabilities: ["card-v2"] });
  await send(HANDOFF);

  expect(posted().map(({ ok, code }) => code ?? ok)).toEqual([
    "stale_board",
    true,
    true,
    "invalid_card",
    "invalid_card",
    "stale_board",
  ]);
  expect(openBiCardInCurrentChat.mock.calls).toEqual([
    [{ ...CARD, locatorType: "nodeId", locator: "node-1" }, expect.any(Function)],
  ]);
});

test("capturing a card asks twice, and fails when the board stays silent or loads anew in between", async () => {
  const { frame, send, posted } = showConsoleFrame();
  const capture = () =>
    captureBoardCard({ frame, iframeUrl: frame.src, boardUrl, isCurrent: () => true }).then(
      ({ card }) => card,
      ({ code }) => code,
    );
  const answer = (message: object) => send({ ...message, requestId: posted().at(-1).requestId });
  const result = { ...HANDOFF, type: "KORVANE_BI_BOARD_CARD_RESULT", ok: true };

  const outcomes = [capture()];
  await answer(CAPABLE);
  await answer(result);
  outcomes.push(capture());
  await answer(CAPABLE);
  await send({ ...CAPABLE, registrationId: "g2" });
  await answer(result);
  outcomes.push(capture());
  await pass(10_000);
  expect(await Promise.all(outcomes)).toEqual([CARD, "stale_board", "unsupported"]);
});

test.each([
  { why: "another origin", message: PROMPT, origin: "https://evil.example" },
  { why: "a frame that we didn't point at the console", message: PROMPT, src: "https://evil.example/" },
  { why: "too long a prompt", message: { ...PROMPT, prompt: "x".repeat(2001) } },
  {
    why: "too large a context",
    message: {
      ...PROMPT,
      analysisContext: { ...ANALYSIS, modules: [{ id: "m", title: "M", rows: "x".repeat(16_000) }] },
    },
  },
  {
    why: "a target on another host",
    message: { type: "KORVANE_BI_OPEN_ADMIN_TARGET", url: "https://evil.example/data-assets?targetPath=/metrics/m" },
  },
  {
    why: "a target with a second parameter",
    message: { type: "KORVANE_BI_OPEN_ADMIN_TARGET", url: `${CONSOLE}/data-assets?targetPath=/metrics/m&x=1` },
  },
  {
    why: "a menu that the user lacks",
    message: { type: "KORVANE_ADMIN_OPEN_MENU", version: 1, requestId: "r", routingPath: "/erp/a/b" },
  },
  { why: "a page in which nobody has pressed anything", message: PROMPT, isPressed: false },
  { why: "a target that nobody has pressed for", message: TARGET, isPressed: false },
])("$why opens nothing", async ({ message, origin, src, isPressed }) => {
  const { send, posted, openChat, openWorkspaceTarget } = showConsoleFrame(src);
  await send(message, origin, isPressed);
  expect([openChat.mock.calls, openWorkspaceTarget.mock.calls, posted()]).toEqual([[], [], []]);
});

test("a board's next prompt joins its pending session only while the panel still shows that", async () => {
  const { send, openChat } = showConsoleFrame();
  const analysisSessionKey = `bi-dashboard:${boardUrl}`;
  const panel: AssistantPanel = {
    selectedSessionId: null,
    resolvedNewSessionId: null,
    pendingAnalysisSessionKey: null,
    pendingInput: null,
    getAnalysisSessionId: () => null,
    markPendingAnalysisSession: (key) => Object.assign(panel, { pendingAnalysisSessionKey: key }),
    resetForNewContext: () => {},
  };
  useShellSlots.setState({ useAssistantPanelStore: { getState: () => panel } });
  for (const selectedSessionId of [null, null, "unrelated"]) {
    panel.selectedSessionId = selectedSessionId;
    await send({ ...PROMPT, analysisContext: ANALYSIS });
  }
  expect(openChat.mock.calls.map(([options]) => options.newSession && options.analysisSessionKey)).toEqual([
    analysisSessionKey,
    undefined,
    analysisSessionKey,
  ]);
});

test("a two-phase prompt gets the board's background, and each dataset is named once", async () => {
  const { send, openChat } = showConsoleFrame();
  const urn = `urn:${"orders".repeat(20)}`;
  const analysisBackground = { businessGoal: "Grow", decisionQuestions: ["Where?"], constraints: ["No ads"] };
  const modules = ["m1", "m2"].map((id) => ({ id, title: id, datasetUrns: [urn] }));
  const analysisContext = { ...ANALYSIS, board: { ...ANALYSIS.board, analysisBackground }, modules };
  await send({ ...PROMPT, prompt: "【BI 看板两阶段分析】\nGo\n\n【模型生成的 BI 数据概览】\nUp 3%", analysisContext });

  const [head, background, overview, _help, context] = openChat.mock.lastCall?.[0].content[1].value.split("\n\n") ?? [];
  expect([head, background, overview]).toEqual([
    "【BI 看板两阶段分析】\nGo",
    "【BI dashboard background】\nBusiness goal: Grow\nDecision questions:\n1. Where?\nConstraints:\n- No ads",
    "【Current data overview (generated by model API)】\nUp 3%",
  ]);
  expect(JSON.parse(context.split("\n")[1])).toMatchObject({
    datasetCatalog: [urn],
    modules: Array(2).fill({ datasetRefs: [0] }),
  });
});

test("a granted menu and a data asset open as tabs", async () => {
  const { send, openWorkspaceTarget } = showConsoleFrame();
  const orders = { id: "r2", code: "orders", name: "Orders", routingPath: "erp/release/orders/list" };
  const resourceTree = [{ id: "r1", code: "root", name: "Root", icon: "cart", routingPath: null, children: [orders] }];
  beSignedIn(ACME, { businessApps: [{ code: "shop", name: "Shop", resourceTree }] });
  await send({
    type: "KORVANE_ADMIN_OPEN_MENU",
    version: 1,
    requestId: "r",
    routingPath: "/erp/release/orders/list?page=2",
  });
  await send(TARGET);

  expect(openWorkspaceTarget.mock.calls).toMatchObject([
    [
      {
        params: {
          url: "erp/release/orders/list?page=2",
          businessAccess: { appCode: "shop", menuIcon: "cart", resourceId: "r2" },
        },
      },
    ],
    [{ params: { url: "/data-assets?targetPath=/metrics/m1", name: "Metric details" } }, { reuse: "navigate" }],
  ]);
});
