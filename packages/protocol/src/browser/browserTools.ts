import { type Check, openRecord } from "../checkKit.ts";
import * as z from "../z.ts";
import { RuntimeTarget } from "./runtimeTarget.ts";

/** The tools' names on the port between agent and main process. */
export const BROWSER_TOOLS = {
  RUNTIME_OPEN: "runtime:open",
  RUNTIME_CLOSE: "runtime:close",
  NAVIGATE: "browser_navigate",
  SNAPSHOT: "browser_snapshot",
  GET_TEXT: "browser_get_text",
  GET_CLICKABLE_ELEMENTS: "browser_get_clickable_elements",
  CLICK: "browser_click",
  CLICK_BY_COORDINATES: "browser_click_by_coordinates",
  TYPE: "browser_type",
  SCROLL: "browser_scroll",
  WAIT: "browser_wait",
  SCREENSHOT: "browser_screenshot",
  TABS: "browser_tabs",
  GET_PAGE_CONTENT: "browser_get_page_content",
  NEW_TAB: "browser_new_tab",
  SWITCH_TAB: "browser_switch_tab",
  CLOSE_TAB: "browser_close_tab",
  EVALUATE: "browser_evaluate",
  SHOW_OVERLAY: "browser_show_overlay",
  HIDE_OVERLAY: "browser_hide_overlay",
  GET_DOWNLOADS: "browser_get_downloads",
  GET_SESSION_ID: "browser_get_session_id",
} as const;

/** On the same port, but about no browser: the member's stores, as their list shows them. */
export const LIST_STORES = "stores:list";
/** Also on that port, but no tool: in these pages, the fields that the agent has filled in are left. */
export const LEAVE_FIELDS = "fields:leave";

export type BrowserToolName = (typeof BROWSER_TOOLS)[keyof typeof BROWSER_TOOLS];

export const PageInfo = openRecord({
  pageId: z.string(),
  index: z.number(),
  url: z.string(),
  title: z.string(),
  /** The one that the person has in front. */
  active: z.boolean(),
  /** The one in which the caller works. */
  isYours: z.boolean().optional(),
});
export type PageInfo = z.infer<typeof PageInfo>;

export const PageContent = PageInfo.omit({ index: true, active: true, isYours: true }).extend({ text: z.string() });
export type PageContent = z.infer<typeof PageContent>;

/** The point is the element's centre. The index holds until the next snapshot of its page. */
export const ClickableElement = openRecord({
  index: z.int(),
  role: z.string(),
  name: z.string(),
  /** Such as "checked, disabled". */
  state: z.string().optional(),
  /** What a field holds, unless that is a password, and of a choice the option that is chosen. */
  value: z.string().optional(),
  x: z.number(),
  y: z.number(),
  /** What else stands in its row. Only where other elements have the same name. */
  row: z.string().optional(),
  /**
   * Of this field: the name of the button that sends its form, which may stand far below. Without one, the form's place
   * among those of the page.
   */
  form: z.string().optional(),
  /** That of the form which this button submits, as Enter would. */
  submits: z.string().optional(),
});
export type ClickableElement = z.infer<typeof ClickableElement>;
export type ElementState = Pick<ClickableElement, "state" | "value">;

/** No page has so many controls of its own. The numbers above are of those in its frames. */
export const NUMBERS_OF_PAGE = 1000;

export const PageSnapshot = openRecord({
  url: z.string().catch(""),
  title: z.string().catch(""),
  /** What a person reads there, with the elements as "@[index text]". */
  text: z.string().catch(""),
  elements: z.array(ClickableElement).catch([]),
  /** How far the page goes on below what is on screen. */
  screensBelow: z.number().optional(),
  /** What has come and gone since the last one, such as a message. */
  shownMeanwhile: z.string().optional(),
  /** More may follow of its text. */
  stillLoading: z.literal(true).optional(),
});
export type PageSnapshot = z.infer<typeof PageSnapshot>;

/** No page can tell whose browser it is in, nor what becomes of a tab that it opens. */
export const BrowserSnapshot = PageSnapshot.extend({
  storeName: z.string().optional(),
  /** Since the last one. It lies beside this tab. */
  openedTab: z.literal(true).optional(),
});

/** What a click or a text would reach, as the user is told before allowing it. */
export const SeenThing = openRecord({
  name: z.string(),
  /** Its row, or the headings above it. */
  beside: z.string(),
  /** The address of the page within the page in which it stands. */
  frameUrl: z.string().optional(),
  /** It says of itself that it only opens a part of the page or another one, or is for searching there. */
  shows: z.enum(["part", "page", "search"]).optional(),
  /** Of a link. */
  url: z.string().optional(),
  /** It is ticked, or something is chosen there. */
  isChoice: z.boolean().optional(),
});
export type SeenThing = z.infer<typeof SeenThing>;

export const DownloadEntry = openRecord({
  url: z.string(),
  suggestedFilename: z.string(),
  state: z.enum(["in_progress", "completed", "failed"]),
  savePath: z.string().optional(),
  failureReason: z.string().optional(),
});
export type DownloadEntry = z.infer<typeof DownloadEntry>;

/** What has come of a click or a text. */
export const DoneInPage = openRecord({
  /** To which a click leads. */
  url: z.string().optional(),
  /** What a field then holds, unless that is a secret. */
  value: z.string().optional(),
  note: z.string().optional(),
  /** Why no Enter was pressed, though it was asked for. */
  notSubmitted: z.string().optional(),
});
export type DoneInPage = z.infer<typeof DoneInPage>;

// A parameter of the wrong type counts as absent: "3" is no number.
const text = z.string().optional().catch(undefined);
const number = z.number().optional().catch(undefined);
const flag = z.boolean().optional().catch(undefined);
const texts = z.array(z.string()).optional().catch(undefined);
// Told behind the parameter's name.
const REQUIRED = "is required";
const neededText = z.string(REQUIRED).min(1, REQUIRED);
const neededNumber = z.number(REQUIRED);
const button = text.pipe(z.enum(["left", "middle", "right"], "must be left, middle or right").optional());
const direction = z.enum(["down", "up"]).optional().catch(undefined);

/** What the agent has seen there: the page's address, and a text beside what it means. */
const asSeen = { seenUrl: text, beside: text };
/** A tab can be chosen by its id, which holds. Its place in the list may be another's by now. */
const tabChoice = { pageId: text, index: number };
export const ChosenTab = openRecord({
  pageId: z.string(),
  /** When its page was loaded, if that is gone on with as it was left. 0 while it can't tell. */
  standsSince: z.number().optional(),
  /** The other pages in which the chat has filled something in before. */
  earlier: z.string().optional(),
});
export type ChosenTab = z.infer<typeof ChosenTab>;
/** A download leaves no tab behind. */
const OpenedTab = z.union([ChosenTab, openRecord({ isDownload: z.literal(true) })]);

const done = DoneInPage.optional();
const nothing = z.unknown();
const call = <Params extends z.ZodRawShape, Result extends z.ZodType>(params: Params, result: Result) => ({
  params: openRecord(params),
  result,
});

const calls = {
  [LIST_STORES]: call({}, openRecord({ stores: z.array(openRecord({ storeId: z.string(), storeName: z.string() })) })),
  [LEAVE_FIELDS]: call({ pageIds: z.array(z.string()) }, nothing),
  [BROWSER_TOOLS.RUNTIME_OPEN]: { params: RuntimeTarget, result: nothing },
  [BROWSER_TOOLS.RUNTIME_CLOSE]: call({}, nothing),
  // Where typed text is to be spared, the address opens in a new tab beside it.
  [BROWSER_TOOLS.NAVIGATE]: call({ url: neededText, sparesTypedText: flag }, OpenedTab.optional()),
  // With an element or a point it only tells what a press or a text would reach there.
  [BROWSER_TOOLS.SNAPSHOT]: call(
    { elementIndex: number, x: number, y: number, isPress: flag, ...asSeen },
    z.union([SeenThing, BrowserSnapshot]),
  ),
  [BROWSER_TOOLS.GET_TEXT]: call({ maxLength: number }, z.string()),
  [BROWSER_TOOLS.GET_CLICKABLE_ELEMENTS]: call({}, z.array(ClickableElement)),
  [BROWSER_TOOLS.CLICK]: call({ elementIndex: neededNumber, button, clickCount: number, ...asSeen }, done),
  [BROWSER_TOOLS.CLICK_BY_COORDINATES]: call({ x: neededNumber, y: neededNumber, ...asSeen }, done),
  [BROWSER_TOOLS.TYPE]: call({ elementIndex: neededNumber, text: neededText, submit: flag, ...asSeen }, done),
  // By one screen in a direction, else by pixels. Tells whether a screen has moved.
  [BROWSER_TOOLS.SCROLL]: call(
    { direction, deltaX: number, deltaY: number, elementIndex: number },
    z.boolean().optional(),
  ),
  [BROWSER_TOOLS.WAIT]: call({ elementIndex: neededNumber, timeoutMs: number }, nothing),
  [BROWSER_TOOLS.SCREENSHOT]: call({ fullPage: flag }, openRecord({ screenshotData: z.string().min(1) })),
  [BROWSER_TOOLS.TABS]: call({}, z.array(PageInfo)),
  [BROWSER_TOOLS.GET_PAGE_CONTENT]: call({ pageId: neededText, maxLength: number }, PageContent),
  // An answer begins in an empty one, or where its chat has left off: in that tab, at the address, or else like the one in front.
  // A task's run begins at the store's start page, or, where there is none, like the one in front.
  [BROWSER_TOOLS.NEW_TAB]: call(
    { url: text, isBehind: flag, begins: z.enum(["empty", "whereLeft", "atStart"]).optional().catch(undefined) },
    OpenedTab,
  ),
  [BROWSER_TOOLS.SWITCH_TAB]: call({ ...tabChoice, isBehind: flag }, ChosenTab),
  // Tidying up names all tabs of a piece of work. Where the person has been in one they stay. So do the newest of that kind of
  // work in which something is filled in.
  [BROWSER_TOOLS.CLOSE_TAB]: call({ ...tabChoice, ofWork: texts, ofKind: texts }, nothing),
  // A look is no act of the session's: it waits for nothing, and what the page downloads isn't the session's.
  [BROWSER_TOOLS.EVALUATE]: call({ expression: neededText, isLook: flag, seenUrl: text }, z.unknown()),
  [BROWSER_TOOLS.SHOW_OVERLAY]: call({}, nothing),
  [BROWSER_TOOLS.HIDE_OVERLAY]: call({}, nothing),
  [BROWSER_TOOLS.GET_DOWNLOADS]: call(
    {},
    openRecord({ downloads: z.array(DownloadEntry), downloadDir: z.string().nullable() }),
  ),
  [BROWSER_TOOLS.GET_SESSION_ID]: call({}, openRecord({ sessionId: z.string().nullable() })),
};

export type BrowserCallName = keyof typeof calls;
export type BrowserParams<Name extends BrowserCallName> = z.output<(typeof calls)[Name]["params"]>;
export type BrowserResult<Name extends BrowserCallName> = z.output<(typeof calls)[Name]["result"]>;

/** Each call on that port, with the record of its parameters and that of its result. */
export const browserCalls: {
  [Name in BrowserCallName]: { params: Check<BrowserParams<Name>>; result: Check<BrowserResult<Name>> };
} = calls;

/** Any other kind of address would let the agent read local files, or work the browser's own settings, unasked. */
export function isAgentBrowsableUrl(url: string): boolean {
  return url === "about:blank" || (/^https?:\/\//i.test(url) && URL.canParse(url));
}

/** As an approval names it, and what a yes holds for. A page without a host, such as a "blob:", is known by its address. */
export const websiteOf = (url: string) => URL.parse(url)?.host || url;
