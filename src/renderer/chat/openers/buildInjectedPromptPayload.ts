/*
 * Builds the plain text, the content parts and the requested skills in one pass, so that all three
 * keep the content's order.
 */
import type { RequestedSkill } from "@korvane/protocol";
import type { ChatSendPayload, ComposerContentPart } from "../runtime/requests/ChatSendPayload.ts";
import type { InputContent } from "./PendingInput.ts";

/** The message that the composer would have made of this content. */
export function buildInjectedPromptPayload({ content, sessionMode, biDashboard }: InputContent): ChatSendPayload {
  let text = "";
  const contentParts: ComposerContentPart[] = [];
  const requestedSkills: RequestedSkill[] = [];
  for (const item of content) {
    if (item.type === "text") {
      text += item.value;
      // An empty text adds no part.
      if (item.value) contentParts.push({ type: "text", content: item.value });
      continue;
    }
    const { skillId, slug = skillId, source } = item;
    // Counts from 1 and makes the id unique: skill "pdf" chosen twice gives "pdf-1" and "pdf-2".
    // The same id links the content part to its request.
    const order = requestedSkills.length + 1;
    const id = `${skillId}-${order}`;
    text += `/${slug} `;
    contentParts.push({ type: "skill", id, skillId, slug });
    requestedSkills.push({ id, skillId, order, ...(source && { source }) });
  }
  return {
    text: text.trim(),
    data: {},
    contentParts,
    ...(requestedSkills.length > 0 && { requestedSkills }),
    ...(sessionMode && { sessionMode }),
    ...(biDashboard && { biDashboard }),
  };
}
