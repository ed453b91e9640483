import { openRecord } from "@korvane/protocol";
import * as z from "zod";
import type { ToolScope } from "../../conversation/tools/Tool.ts";
import { resultsOf } from "../../conversation/turn/resultsOf.ts";

/** A long form. The choice of fields and words could tell the website something, too. */
const MOST_STEPS = 20;

const Seen = openRecord({
  snapshot: openRecord({ url: z.url(), elements: z.array(openRecord({ index: z.number(), role: z.string() })) }),
});

/**
 * Whether a step fills in a form as the user has asked: on a website that they have typed, with words that they have typed,
 * and then a button. No page can have the agent tell anything in this way.
 */
export function isFormAskedFor(name: string, args: Record<string, unknown>, { run, sources }: ToolScope): boolean {
  const page = resultsOf(run.transcript, "bm_snapshot", Seen).at(-1)?.snapshot;
  const steps = run.transcript.partsOf("tool-call").filter(({ toolName }) => /^bm_(click|type)/.test(toolName));
  if (!page || args.storeId || steps.length > MOST_STEPS || !sources.hasUserTypedHost(new URL(page.url))) return false;
  if (name === "bm_type") return sources.hasUserTyped(String(args.text));
  const role = page.elements.find(({ index }) => index === args.elementIndex)?.role;
  return name === "bm_click" && role === "button" && steps.some(({ toolName }) => toolName === "bm_type");
}
