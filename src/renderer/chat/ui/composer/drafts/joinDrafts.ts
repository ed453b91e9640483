/*
 * Merges drafts for one key into a single payload, the first in front. Lists are strung together,
 * while the dashboard and the modes come from the first draft that has one.
 */
import { uniqBy } from "es-toolkit";
import type { ChatSendPayload, ComposerContentPart } from "../../../runtime/requests/ChatSendPayload.ts";

const GAP = "\n\n";

/** One draft with the words, chips and files of all, in their order. Only a composer's restoring reads it. */
export function joinDrafts(drafts: readonly ChatSendPayload[]): ChatSendPayload {
  // Empty drafts go before the gaps are placed, so none stands at the start or doubles up.
  const written = drafts.map(partsOf).filter((parts) => parts.length > 0);
  // A file attached in two drafts is kept once, told apart by its path, or by its name without
  // one.
  const files = drafts.flatMap(({ data }) => data.context?.files ?? []);
  return {
    text: drafts.flatMap(({ text }) => text || []).join(GAP),
    isPasted: drafts.some(({ isPasted }) => isPasted),
    contentParts: written.flatMap((parts, index) => (index === 0 ? parts : [{ type: "text", content: GAP }, ...parts])),
    data: { context: { files: uniqBy(files, ({ path, name }) => path ?? name) } },
    references: drafts.flatMap(({ references }) => references ?? []),
    requestedSkills: drafts.flatMap(({ requestedSkills }) => requestedSkills ?? []),
    biDashboard: drafts.find(({ biDashboard }) => biDashboard)?.biDashboard,
    requestedMode: drafts.find(({ requestedMode }) => requestedMode)?.requestedMode,
    sessionMode: drafts.find(({ sessionMode }) => sessionMode)?.sessionMode,
  };
}

function partsOf({ text, contentParts = [] }: ChatSendPayload): ComposerContentPart[] {
  // A draft of plain text becomes one text part, so it isn't lost beside another's chips.
  if (contentParts.length > 0) return contentParts;
  return text ? [{ type: "text", content: text }] : [];
}
