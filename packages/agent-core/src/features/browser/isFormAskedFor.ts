import type { ToolScope } from "../../conversation/tools/Tool.ts";
import type { SeenPage } from "./lastSnapshot.ts";

/** A long form. The choice of fields and words could tell the website something, too. */
const MOST_STEPS = 20;

/**
 * Whether a step fills in a form as the user has asked: on a website that they have typed, with words that they have typed,
 * and then a button. No page can have the agent tell anything in this way.
 */
export function isFormAskedFor(
  name: string,
  { elementIndex, text }: Record<string, unknown>,
  { url, elements }: SeenPage,
  { run, sources }: ToolScope,
): boolean {
  const steps = run.transcript.partsOf("tool-call").filter(({ toolName }) => /^bm_(click|type)/.test(toolName));
  const website = URL.parse(url);
  if (!website || steps.length > MOST_STEPS || !sources.hasUserTypedHost(website)) return false;
  if (name === "bm_type") return sources.hasUserTyped(String(text));
  const role = elements.find(({ index }) => index === elementIndex)?.role;
  return name === "bm_click" && role === "button" && steps.some(({ toolName }) => toolName === "bm_type");
}
