import { join } from "node:path";
import { replaceFile } from "@korvane/files";
import {
  BROWSER_TOOLS,
  type BrowserParams,
  type BrowserResult,
  type BrowserToolName,
  browserCalls,
  type Check,
  checked,
  DownloadEntry,
  isAgentBrowsableUrl,
  nonBlankText,
  nonEmptyText,
  nonNegativeInteger,
  openRecord,
  positiveInteger,
  z,
} from "@korvane/protocol";
import { completeAddress } from "../../conversation/tools/completeAddress.ts";
import { noteReadable } from "../../conversation/tools/leave.ts";
import type { PastCall } from "../../conversation/tools/pastCalls.ts";
import { pieceOf } from "../../conversation/tools/pieceOf.ts";
import { defineTool, type Tool, type ToolScope, type WorkResult } from "../../conversation/tools/Tool.ts";
import { localTimeOf } from "../../ground/localTime.ts";
import { asSeenNow } from "./asSeenNow.ts";
import { awaitedDownloads } from "./awaitedDownloads.ts";
import type { AskBrowser } from "./BrowserLine.ts";
import type { Browsers } from "./Browsers.ts";
import { addressMeantBy, type Deed, requireOpenable } from "./browserApprovals.ts";
import { browserOf } from "./lastPage.ts";
import { loadedPage } from "./loadedPage.ts";
import { onPageInReach } from "./onPageInReach.ts";

/** The tool "bm_X" hands its arguments to the main process's "browser_X". */
interface BrowserTool<Name extends BrowserToolName> {
  tool: Name;
  description: string;
  args?: { [Param in keyof BrowserParams<Name>]?: Check<BrowserParams<Name>[Param]> };
  /** These don't go there. */
  ownArgs?: z.ZodRawShape;
  /** It can submit a form or lose what the user typed. Looking around is left to plan mode, as `web_fetch` is. */
  writes?: Deed | "by closing";
  asks?: Partial<BrowserParams<Name>>;
  /** Shapes the answer as the pages' views read it. Without it the data are an empty record, which shows as done. */
  present?(answer: BrowserResult<Name>, call: CallInProgress): Presented | Promise<Presented>;
}

type Presented = Pick<WorkResult, "files"> & { data: object };
type CallInProgress = ToolScope & { ask: AskBrowser; params: Record<string, unknown> };

/** What a page gives goes along with every further question of the turn. */
const USUAL_TEXT = 5_000;
const MOST_TEXT = 100_000;
const LONGEST_VALUE = 20_000;
/** Read to know how much there is. */
const LONGEST_PAGE = 2_000_000;

const DownloadList = z.array(DownloadEntry).catch([]);
const TextPiece = openRecord({ offset: z.number().optional(), maxLength: z.number().optional() });

const url = nonBlankText
  .transform(completeAddress)
  .refine(isAgentBrowsableUrl, "Only http and https addresses can be opened");
const elementIndex = nonNegativeInteger.describe("From the latest bm_snapshot of this page.");
const beside = nonBlankText
  .optional()
  .describe(
    "For one of several with the same name: a text of its own row or card that none of the others has, such as the order's number rather than the customer. Then all else may have changed there meanwhile. Without, its row still has to say what bm_snapshot told.",
  );
/** Each request carries the descriptions, so once is enough. */
const asForClick = nonBlankText.optional().describe("As for bm_click.");
const tabIndex = nonNegativeInteger.describe("From bm_tabs.");
const awaitsNew = z
  .boolean()
  .optional()
  .describe(
    "Waits up to 20 seconds for a file that you haven't been told of. For just after a click, and to wait for a report " +
      "that a page is still preparing.",
  );
const storeId = nonBlankText.optional();

const TOOLS = [
  browserTool({
    tool: BROWSER_TOOLS.NAVIGATE,
    description:
      "Opens an address in your tab and waits for it. Go through a list's pages by clicking, since each address that you put together may ask the user. Starts the browser when needed. Your tab lies behind the one that the user has in front, and stays open for them. With `storeId`, a store's name or id, this and the other bm_ tools act in that store's browser; give it with each call. Without, they act in the session's own.",
    args: { url },
    // Somebody may have come to our tab, and written something there.
    asks: { sparesTypedText: true },
    present: openedPage,
  }),
  browserTool({
    tool: BROWSER_TOOLS.NEW_TAB,
    description:
      "Opens one more tab, in which you then go on. Only for when the present page is still needed, such as a form that the user is to check while you fill in the next.",
    args: { url: url.optional() },
    asks: { isBehind: true },
    present: openedPage,
  }),
  browserTool({
    tool: BROWSER_TOOLS.SNAPSHOT,
    description:
      "Reads what is on screen. In its `text`, each link, button and field stands in its place as @[index text]; other tools take that index. Brackets without @ are the page's own words, lines that begin with > another website's in a frame. `elements` tells more of them, such as `row`: what the card of one says whose name others have, too. Long texts are cut; bm_get_text has them whole.",
    present: seenPage,
  }),
  browserTool({
    tool: BROWSER_TOOLS.GET_TEXT,
    description: `Reads the current page's visible text, ${USUAL_TEXT} characters from the offset on unless more are asked for. It has what is written in fields, and all options of a choice, the chosen one with ✓; what is ticked, bm_snapshot tells.`,
    ownArgs: { offset: nonNegativeInteger.optional(), maxLength: positiveInteger.max(MOST_TEXT).optional() },
    asks: { maxLength: LONGEST_PAGE },
    present: textInPieces,
  }),
  browserTool({
    tool: BROWSER_TOOLS.SCREENSHOT,
    description: "Takes a picture of the current page for you. The user gets it only with `forUser`.",
    args: { fullPage: z.boolean().optional().describe("For reading only: no point of it can be clicked.") },
    ownArgs: { forUser: z.boolean().optional().describe("It then lies under your answer.") },
    present: savedScreenshot,
  }),
  browserTool({
    tool: BROWSER_TOOLS.CLICK,
    description: "Clicks an element.",
    args: {
      elementIndex,
      beside,
      button: z.enum(["left", "middle", "right"]).optional(),
      clickCount: positiveInteger.max(3).optional(),
    },
    writes: "by touch",
    present: toldAct,
  }),
  browserTool({
    tool: BROWSER_TOOLS.CLICK_BY_COORDINATES,
    description: "Clicks a point of the last bm_screenshot, for what bm_snapshot doesn't list.",
    args: { x: z.number(), y: z.number(), beside: asForClick },
    writes: "by touch",
    present: toldAct,
  }),
  browserTool({
    tool: BROWSER_TOOLS.TYPE,
    description:
      "Replaces what a field holds. A select takes an option's text, a date field 2025-12-31, a number field 1234.5. With `submit` it presses Enter afterwards.",
    args: { elementIndex, text: nonEmptyText, submit: z.boolean().optional(), beside: asForClick },
    writes: "by touch",
    present: toldAct,
  }),
  browserTool({
    tool: BROWSER_TOOLS.SCROLL,
    description:
      "Scrolls by one screen, or brings an element into view and the pointer onto it: many rows only then show all that can be done with them.",
    // No distance: each could stand for a letter, and so tell a page what the agent has read.
    args: { direction: z.enum(["down", "up"]).default("down"), elementIndex: elementIndex.optional() },
    present: (moved) => ({ data: moved === false ? { moved } : {} }),
  }),
  browserTool({
    tool: BROWSER_TOOLS.WAIT,
    description: "Waits until an element is in the page, for at most 10 seconds.",
    // No time, which could stand for a letter, too: a page can measure it between two scrolls.
    args: { elementIndex },
  }),
  browserTool({
    tool: BROWSER_TOOLS.EVALUATE,
    description: "Evaluates a JavaScript expression in the current page, for at most 5 seconds, and gives its value.",
    args: { expression: nonBlankText },
    writes: "by script",
    present: scriptValue,
  }),
  browserTool({
    tool: BROWSER_TOOLS.TABS,
    description:
      "Lists the open tabs: `active` is the one that the user has in front, `isYours` the one in which you work.",
    present: listedTabs,
  }),
  browserTool({
    tool: BROWSER_TOOLS.SWITCH_TAB,
    description:
      "Goes on in another tab. Without an index it is the one that the user has in front: only when they mean that very page, such as what they have begun to write there.",
    args: { index: tabIndex.optional() },
    asks: { isBehind: true },
  }),
  browserTool({
    tool: BROWSER_TOOLS.CLOSE_TAB,
    description: "Closes a tab.",
    args: { index: tabIndex },
    writes: "by closing",
  }),
  browserTool({
    tool: BROWSER_TOOLS.GET_DOWNLOADS,
    description: "Lists the files that this session downloaded in the browser.",
    ownArgs: { awaitsNew },
    present: listedDownloads,
  }),
];

export const browserTools = (browsers: Browsers): Tool[] => TOOLS.map((toolIn) => toolIn(browsers));

function browserTool<Name extends BrowserToolName>(described: BrowserTool<Name>): (browsers: Browsers) => Tool {
  const { tool, args, ownArgs, asks, present, writes, description } = described;
  const deed = writes === "by closing" ? undefined : writes;
  return (browsers) =>
    defineTool({
      name: tool.replace("browser_", "bm_"),
      description,
      writes: writes !== undefined,
      resultOrigin: "found",
      args: openRecord({ ...args, ...ownArgs, storeId }),
      prepare: (given: { storeId?: string; url?: unknown }, scope) => ({
        operation: asSeenNow(deed, given, scope, browsers),
        async work() {
          const requireInReach = (url: unknown) => requireOpenable(url, given, scope);
          await requireInReach(given.url);
          const seenUrl = addressMeantBy(deed, given, scope.run);
          const seen: BrowserParams<"browser_snapshot"> = { seenUrl };
          const params = { ...checked(browserCalls[tool].params, given), ...asks, ...seen };
          return browsers.use(scope, { storeId: given.storeId, seenUrl }, async (ask, noteOf) => {
            const answer = await onPageInReach(tool, deed, ask, requireInReach, () => ask(tool, params));
            const shown = await present?.(answer, { ...scope, ask, params: given });
            return { ok: true, ...shown, data: { ...(await noteOf()), ...shown?.data } };
          });
        },
      }),
    });
}

async function openedPage(answer: BrowserResult<"browser_navigate">, call: CallInProgress): Promise<Presented> {
  const { ask, params, run } = call;
  // The tab still shows what it showed.
  if (answer && "isDownload" in answer) return { data: { url: params.url, isDownload: true } };
  const page = await loadedPage(ask, run.say, checked(url.optional(), params.url));
  // It may have sent the tab on. What it reached is then taken away before any tool can read it.
  await requireOpenable(page.url, params, call).catch(async (refusal) => {
    await ask(BROWSER_TOOLS.NAVIGATE, { url: "about:blank" });
    throw refusal;
  });
  return { data: page };
}

async function savedScreenshot(
  { screenshotData }: BrowserResult<"browser_screenshot">,
  { run, outputFolder, params }: CallInProgress,
): Promise<Presented> {
  const { now, newId } = run.services.surroundings;
  const time = localTimeOf(now()).replace(/[-:]/g, "").replace(" ", "-");
  const screenshotPath = join(outputFolder, `screenshot-${time}-${newId().slice(-4)}.jpg`);
  await replaceFile(screenshotPath, Buffer.from(screenshotData, "base64"));
  return { data: { screenshotPath }, files: params.forUser === true ? [screenshotPath] : [] };
}

async function listedDownloads(
  answer: BrowserResult<"browser_get_downloads">,
  { ask, params, run, past }: CallInProgress,
): Promise<Presented> {
  const isSame = ({ toolName, input }: PastCall) =>
    toolName === "bm_get_downloads" && browserOf(input, run) === browserOf(params, run);
  const told = past.ownCalls.findLast((call) => call.ok && isSame(call))?.data.downloads;
  const data = params.awaitsNew === true ? await awaitedDownloads(DownloadList.parse(told), ask, run.signal) : answer;
  // It may read what it has downloaded.
  for (const { savePath } of data.downloads) if (savePath) noteReadable(savePath, run);
  return { data };
}

/** What a field holds by now, unless that is a password, or the address to which a click leads. */
function toldAct(data: BrowserResult<"browser_click"> = {}): Presented {
  return { data };
}

/** Without the pages' ids: whoever knows one can frame the browser's debugger for that tab, and open files with it. */
function listedTabs(tabs: BrowserResult<"browser_tabs">): Presented {
  return { data: { tabs: tabs.map(({ pageId, ...tab }) => tab) } };
}

/**
 * A control is named by its index. Three hundred places would only fill the model's window. Later, of a long result only
 * the start is left, so what the page says comes before the details of its controls.
 */
function seenPage(answer: BrowserResult<"browser_snapshot">): Presented {
  if (!("elements" in answer)) return { data: answer };
  const { text, elements, ...page } = answer;
  return { data: { snapshot: { ...page, text, elements: elements.map(({ x, y, ...element }) => element) } } };
}

function textInPieces(text: string, { params }: CallInProgress): Presented {
  const { offset, maxLength = USUAL_TEXT } = checked(TextPiece, params);
  return { data: { text: pieceOf(text, { offset, length: maxLength }) } };
}

/** Under a key of its own, so that a page can't pass its value off as the path of a picture. */
function scriptValue(value: unknown = null): Presented {
  const json = JSON.stringify(value);
  if (json.length <= LONGEST_VALUE) return { data: { value } };
  return { data: { value: pieceOf(json, { length: LONGEST_VALUE }, () => "Ask for less at once."), truncated: true } };
}
