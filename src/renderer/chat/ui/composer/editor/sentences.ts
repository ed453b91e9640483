/*
 * Turns stored message items or a sent payload back into a flat run of strings and chips, and such
 * a run into ProseMirror paragraphs. sentenceOfItems and sentenceOfPayload both produce the shape
 * that paragraphsOf takes, so either source can refill the editor.
 */
import type { JSONContent } from "@tiptap/core";
import { Fragment, type Schema } from "@tiptap/pm/model";
import type { ChatContentItem } from "../../../../shell/slots/ChatSlots.ts";
import type { ChatSendPayload, ComposerContentPart } from "../../../runtime/requests/ChatSendPayload.ts";
import type { ComposerSkill } from "../pickers/skillSources.ts";
import { boardChip, type Chip, skillChip } from "./chips.ts";

/** Texts and chips in their order. */
export type Sentence = (string | Chip)[];

export function sentenceOfItems(items: readonly ChatContentItem[]): Sentence {
  return items.flatMap((item): Sentence => {
    if (item.type === "text") return [item.value];
    // The defaults apply to undefined only: an item with nothing but skillId "a" gets "a" as its
    // name and slug too.
    const { skillId: id, name = id, slug = id, source } = item;
    // The space keeps the text that follows off the chip.
    return [skillChip({ id, name, slug, source }), " "];
  });
}

export function sentenceOfPayload(
  payload: ChatSendPayload,
  findSkill: (id: string) => ComposerSkill | undefined,
): Sentence {
  const { text, contentParts } = payload;
  // An empty list of parts counts like a missing one, so the plain text is then the only part.
  const parts: ComposerContentPart[] = contentParts?.length ? contentParts : [{ type: "text", content: text }];

  function restoreChip(part: Exclude<ComposerContentPart, { type: "text" }>): string | Chip {
    if (part.type === "skill") {
      const listed = findSkill(part.skillId);
      // The payload's own record is matched by part.id, the listed skill by part.skillId. The
      // payload's source wins.
      const source = payload.requestedSkills?.find(({ id }) => id === part.id)?.source ?? listed?.source;
      return skillChip({ id: part.skillId, name: listed?.name ?? part.slug, slug: part.slug, source });
    }
    if (part.type === "bi-dashboard-ref") {
      // The payload carries a single dashboard, so its context may fill in only the part with the
      // same placeholder.
      const first = payload.biDashboard?.placeholderId === part.placeholderId ? payload.biDashboard : undefined;
      return boardChip({ ...part, context: part.context ?? first?.context });
    }
    const reference = payload.references?.find(({ id }) => id === part.referenceId);
    // A chip can't be built without its reference. The empty string keeps the part's place, and
    // paragraphsOf adds no node for it.
    if (!reference) return "";
    const { title, kind, locatorType, locator, mimeType = null } = reference;
    return { type: "fileRef", attrs: { referenceId: part.referenceId, title, kind, locatorType, locator, mimeType } };
  }
  return parts.map((part) => (part.type === "text" ? part.content : restoreChip(part)));
}

/** Each line is a paragraph, an empty one too. */
export function paragraphsOf(sentence: Sentence, schema: Schema): Fragment {
  const lines: JSONContent[][] = [[]];
  for (const piece of sentence) {
    if (typeof piece !== "string") {
      lines.at(-1)?.push(piece);
      continue;
    }
    for (const [index, text] of piece.split(/\r\n?|\n/).entries()) {
      // "a\n\nb" splits into "a", "" and "b". The first continues the current line, and each later
      // one starts a new line, which gives three paragraphs.
      if (index > 0) lines.push([]);
      // ProseMirror throws on an empty text node, so an empty line stays without children.
      if (text) lines.at(-1)?.push({ type: "text", text });
    }
  }
  const paragraph = (line: JSONContent[]) => schema.node("paragraph", null, line.map(schema.nodeFromJSON));
  return Fragment.from(lines.map(paragraph));
}
