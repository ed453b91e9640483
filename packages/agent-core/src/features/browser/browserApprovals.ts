import { type ActionApprovalPart, DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import { openingOf, requireReachable, requireReachableByName } from "../../conversation/tools/addressReach.ts";
import { type Operation, operationOn, type ToolRun, type ToolScope } from "../../conversation/tools/Tool.ts";
import { isFormAskedFor } from "./isFormAskedFor.ts";
import { browserOf, lastSnapshot, lookFirst, type SeenPage } from "./lastSnapshot.ts";

/** They act on what the last snapshot saw. */
export const TOUCHING_TOOLS = ["bm_click", "bm_click_by_coordinates", "bm_type"];

const WEBSITE = "website";
const MAX_NAME_LENGTH = 80;

type Args = Record<string, unknown>;

/** What the user has to allow before this call, if anything. Throws for an address that is out of bounds. */
export function approvalOf(name: string, args: Args, scope: ToolScope): Operation | undefined {
  const { run, sources } = scope;
  const address = addressIn(args.url);
  if (address) {
    requireReachable(address, scope);
    return openingOf(address, scope);
  }
  const browser = browserOf(args, run);
  const page = lastSnapshot(browser, run);
  if (name === "bm_evaluate") {
    return sources.holdsOutsideText ? scriptIn(browser, page, args, run) : undefined;
  }
  if (!TOUCHING_TOOLS.includes(name)) return undefined;
  if (!page) throw new Error(lookFirst(run.say));
  const operation = touchOn(browser, page, args, run);
  if (!sources.holdsOutsideText || mayTouch(browser, websiteOf(page), run)) return undefined;
  return { ...operation, mayRunUnasked: isFormAskedFor(name, args, page, scope) };
}

/** A store's names are looked up on the store's own road, never from here. */
export async function requireOpenable(url: unknown, args: Args, scope: ToolScope): Promise<void> {
  const address = addressIn(url);
  if (!address) return;
  if (browserOf(args, scope.run) === DIRECT_RUNTIME_KEY) await requireReachableByName(address, scope);
  else requireReachable(address, scope);
}

/** One yes holds for the website, until the turn ends. */
function touchOn(browser: string, page: SeenPage, args: Args, run: ToolRun): Operation {
  const { say } = run;
  const { elementIndex, text, submit, x, y } = args;
  const element = page.elements.find(({ index }) => index === elementIndex);
  if (elementIndex !== undefined && !element) throw new Error(lookFirst(say));
  const name = (element?.name || element?.role || "").slice(0, MAX_NAME_LENGTH);
  const point = say(`Click at ${x}, ${y}`, `点击位置 ${x}, ${y}`);
  const touch =
    text === undefined ? say(`Click “${name}”`, `点击“${name}”`) : say(`Fill in “${name}”`, `填写“${name}”`);
  const grant = say("Clicks and typing on this website until the turn ends", "本轮对话中在该网站上点击和输入");
  return {
    ...operationOn(element ? touch : point, browserNameOf(browser, page, run), [
      [WEBSITE, say("Website", "网站"), websiteOf(page)],
      ...(element?.row ? [named("row", say("Beside it", "所在行"), element.row)] : []),
      ...(typeof text === "string" ? [named("text", say("Text", "内容"), text)] : []),
      ...(submit === true ? [named("submit", say("Then", "然后"), say("Press Enter", "按回车键"))] : []),
      named("grant", say("You allow", "授权范围"), grant),
    ]),
    allowLabel: say("Allow on this website", "允许在此网站操作"),
  };
}

const named = (key: string, name: string, value: string): [string, string, string] => [key, name, value];

function scriptIn(browser: string, page: SeenPage | undefined, { expression }: Args, run: ToolRun): Operation {
  const { say } = run;
  return operationOn(say("Run a script in the page", "在页面中运行脚本"), browserNameOf(browser, page, run), [
    ...(page ? [named(WEBSITE, say("Website", "网站"), websiteOf(page))] : []),
    named("expression", say("Script", "脚本"), String(expression)),
  ]);
}

function browserNameOf(browser: string, page: SeenPage | undefined, { say }: ToolRun): string {
  return browser === DIRECT_RUNTIME_KEY ? say("The plain browser", "直连浏览器") : (page?.storeName ?? browser);
}

const websiteOf = ({ url }: SeenPage) => (URL.canParse(url) && new URL(url).host) || url;

function mayTouch(browser: string, website: string, run: ToolRun): boolean {
  const calls = run.transcript
    .partsOf("tool-call")
    .filter(({ toolName, input }) => TOUCHING_TOOLS.includes(toolName) && browserOf(input, run) === browser);
  return run.transcript
    .partsOf("action-approval")
    .filter(({ authorizationStatus }) => authorizationStatus === "allowed")
    .some((it) => websiteIn(it) === website && calls.some(({ toolCallId }) => toolCallId === it.toolCallId));
}

function websiteIn({ preview }: ActionApprovalPart): string | undefined {
  const items = preview.content?.flatMap(({ targetItemList }) => targetItemList ?? []);
  return items?.find(({ itemKey }) => itemKey === WEBSITE)?.itemValue;
}

const addressIn = (url: unknown) => (typeof url === "string" && /^https?:/i.test(url) ? new URL(url) : undefined);
