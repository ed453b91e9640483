/*
 * Builds the expressions that are evaluated in a page, and the schemas that their answers have to
 * fit. `scriptCall` joins a script with its arguments, and `onceThereIsContent` can delay the
 * result until the document has a root.
 */
import { openRecord, z } from "@korvane/protocol";
import { scriptCall } from "../connection/scriptCall.ts";
import snapshotClickableElements from "./clickableElements.page.ts?script";
import pageActions from "./pageActions.page.ts?script";
import type { PageActions } from "./pageScriptTerms.ts";

export const CLICKABLE_ELEMENTS_SCRIPT = onceThereIsContent(scriptCall(snapshotClickableElements));

/**
 * `Name` ties the arguments to the chosen action, so a wrong one already fails the type check.
 */
export function pageActionScript<Name extends keyof PageActions>(name: Name, ...args: Parameters<PageActions[Name]>) {
  return scriptCall(`${pageActions}.${name}`, ...args);
}

/** For a look at the page: until the first of a document has come, it has no root, and nothing can be seen. */
export function onceThereIsContent(expression: string): string {
  const begun = "new Promise((resolve) => new MutationObserver(resolve).observe(document, { childList: true }))";
  // The expression stands behind the await and is evaluated only once there is a root. The result
  // is a promise even where no wait was needed.
  return `(async () => { if (!document.documentElement) await ${begun}; return ${expression}; })()`;
}

// The scripts run among the page's own, which can change what they answer.
const FileFieldAnswer = openRecord({ takesFile: z.literal(true) });
export const PointAnswer = openRecord({ x: z.number(), y: z.number() });
export const FieldContentAnswer = openRecord({ isExpected: z.boolean(), value: z.string().optional() });

export const EndedInputAnswer = openRecord({ refusal: z.string().optional() });

export const PreparedFieldAnswer = openRecord({
  expected: z.string(),
  isFilled: z.boolean(),
  isUnchanged: z.boolean().optional(),
});

/**
 * An answer without `takesFile: true` has to fit the second shape, with both `name` and `beside`.
 */
export const SeenThingAnswer = z.union([
  FileFieldAnswer,
  openRecord({ name: z.string(), beside: z.string(), isFrame: z.boolean().optional() }),
]);

const ClickableElementAnswer = openRecord({
  index: z.int(),
  role: z.string(),
  name: z.string(),
  label: z.string().optional(),
  state: z.string().optional(),
  value: z.string().optional(),
  ...PointAnswer.shape,
  row: z.string().optional(),
  form: z.string().optional(),
  submits: z.string().optional(),
});
/**
 * One malformed control empties the whole `elements` list, while address, title and text survive.
 * The two optional fields have no such fallback: a wrong type there fails the whole answer.
 */
export const SnapshotAnswer = openRecord({
  url: z.string().catch(""),
  title: z.string().catch(""),
  text: z.string().catch(""),
  elements: z.array(ClickableElementAnswer).catch([]),
  screensBelow: z.number().optional(),
  shownMeanwhile: z.string().optional(),
});
