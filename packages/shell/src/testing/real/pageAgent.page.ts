import type { Point } from "../../api/control.ts";
import { decode, encode } from "../../messaging/codec.ts";
import { invokeMember } from "../invokeMember.ts";
import type { HeardPayloads } from "./HeardPayloads.ts";

const heardPayloads = new Map<string, unknown[]>();
const DOCUMENT = Math.random();

function invoke(member: string, args: unknown[]): unknown {
  return invokeMember(window, member, args);
}

/** Only what the test doesn't have yet: with every look at a long list, all of it would keep the page from its work. */
function heard(member: string, known?: Omit<HeardPayloads, "payloads">): HeardPayloads {
  const from = known?.document === DOCUMENT ? known.from : 0;
  return { document: DOCUMENT, from, payloads: listen(member).slice(from) };
}

function listen(member: string): unknown[] {
  const known = heardPayloads.get(member);
  if (known) return known;
  const payloads: unknown[] = [];
  invoke(member, [(payload: unknown) => payloads.push(payload)]);
  heardPayloads.set(member, payloads);
  return payloads;
}

const PATIENCE_MS = 1000;
const INTERVAL_MS = 20;

/** Looks until there is an answer, for a while: waiting here costs a fraction of being asked again and again. */
async function lookFor<T>(look: () => T | undefined): Promise<T | undefined> {
  for (const deadline = performance.now() + PATIENCE_MS; ; ) {
    const found = look();
    if (found !== undefined || performance.now() > deadline) return found;
    await new Promise((resolve) => setTimeout(resolve, INTERVAL_MS));
  }
}

async function appears(selector: string): Promise<boolean> {
  return (await lookFor(() => document.querySelector(selector) ?? undefined)) !== undefined;
}

/** Where to press on the first visible match once it is at rest, or what has kept that from being done. */
async function aim(selector: string): Promise<Point | string> {
  let last: Point | string = "";
  const target = await lookFor(() => {
    const before = last;
    last = findPoint(selector);
    return typeof last === "object" && JSON.stringify(last) === JSON.stringify(before) ? last : undefined;
  });
  return target ?? (typeof last === "string" ? last : "it keeps moving");
}

function findPoint(selector: string): Point | string {
  const element = [...document.querySelectorAll(selector)].find((match) => match.getClientRects().length > 0);
  if (!element) return "nothing visible matches";
  if (isArriving(element)) return "it is still coming into view";
  element.scrollIntoView({ block: "nearest", inline: "nearest", behavior: "instant" });
  const { left, top, right, bottom } = element.getBoundingClientRect();
  const x = (Math.max(left, 0) + Math.min(right, innerWidth)) / 2;
  const y = (Math.max(top, 0) + Math.min(bottom, innerHeight)) / 2;
  const hit = document.elementFromPoint(x, y);
  // What lets the pointer through, like an icon in a button, is hit by way of its parent.
  if (hit && (element.contains(hit) || (hit.contains(element) && hit !== document.documentElement))) return { x, y };
  return `it is covered by ${hit?.outerHTML.slice(0, 200)}`;
}

/** On a busy machine no frame may lie between two looks, and a popup that has yet to zoom in would seem at rest. */
function isArriving(element: Element): boolean {
  const carriesIt = ({ effect, playState }: Animation) =>
    playState === "running" &&
    effect instanceof KeyframeEffect &&
    effect.target?.contains(element) &&
    effect.getComputedTiming().endTime !== Infinity;
  return element.closest("[data-starting-style]") !== null || document.getAnimations().some(carriesIt);
}

/** Runs a test's step in the page. Arguments, results and errors are copied as messages are. */
async function run(step: (...args: unknown[]) => unknown, args: string): Promise<string> {
  try {
    const result = await step(...(decode(args) as unknown[]));
    // A subscription answers with the function that ends it, which can't leave the page.
    return encode({ result: typeof result === "function" ? undefined : result });
  } catch (error) {
    return encode({ error: error instanceof Error ? error : new Error(String(error)) });
  }
}

export default { run, invoke, heard, appears, aim };
