/*
 * Translates between the payload a composer sends and the record stored for its draft. Encoding
 * writes version 2 and leaves out optional fields that hold nothing; decoding takes version 1 as
 * well. A version 1 draft that can't be restored whole is put in a weak set by object identity,
 * and encoding that same object turns the membership into a stored flag.
 */
import type { ChatReference, RequestedSkill } from "@korvane/protocol";
import { pick, pickBy } from "es-toolkit";
import type { ChatComposerDraft } from "#shared/localData/chatComposerDraft.ts";
import type { ChatSendPayload, ComposerContentPart } from "../../../runtime/requests/ChatSendPayload.ts";

export type ComposerDraftCodec = typeof composerDraftCodec;

export const composerDraftCodec = { encode: encodeComposerDraft, decode: decodeComposerDraft, hasContent };

/** Drafts from a version that stored no references: the files and boards that their text names are lost. */
export const legacyIncompleteDrafts = new WeakSet<ChatSendPayload>();

/** Only what was written is stored: no model, project, approval preference or plan mode. */
export function encodeComposerDraft(draft: ChatSendPayload): ChatComposerDraft {
  // A file without a path is dropped, and an empty mimeType is left out rather than stored.
  const attachments = (draft.data.context?.files ?? []).flatMap(({ name, path, mimeType }) =>
    path ? { name, path, ...(mimeType && { mimeType }) } : [],
  );
  const references = (draft.references ?? []).filter(({ id }) => id).map(encodeReference);
  const referenceIds = new Set(references.map(({ id }) => id));
  const parts = (draft.contentParts ?? []).map(
    (part): ComposerContentPart =>
      part.type === "fileRef" && !referenceIds.has(part.referenceId)
        ? { type: "text", content: `@${part.referenceId}` }
        : part,
  );
  const requestedSkills = (draft.requestedSkills ?? []).map(encodeSkill);
  // The payload's text is trimmed for sending. What is typed on behind a draft needs the space at its end.
  const texts = parts.flatMap((part) => (part.type === "text" ? part.content : []));
  // Parts that aren't text are missing from texts, so two texts out of three parts mean one chip.
  // Without chips the joined text says everything, and the parts aren't stored.
  const hasChips = texts.length < parts.length;
  return {
    version: 2,
    text: hasChips || texts.length === 0 ? draft.text : texts.join(""),
    ...(draft.isPasted && { isPasted: true }),
    ...(attachments.length > 0 && { attachments }),
    ...(hasChips && { contentParts: parts }),
    ...(references.length > 0 && { references }),
    ...(requestedSkills.length > 0 && { requestedSkills }),
    ...(draft.biDashboard && { biDashboard: draft.biDashboard }),
    ...(legacyIncompleteDrafts.has(draft) && { legacyContentIncomplete: true }),
    ...(draft.sessionMode && { sessionMode: draft.sessionMode }),
  };
}

export function decodeComposerDraft(record: ChatComposerDraft): ChatSendPayload {
  const { text, attachments, contentParts = [], requestedSkills, sessionMode } = record;
  const partsFallShort = record.version === 1 && textOf(contentParts) !== text.trim();
  const draft: ChatSendPayload = {
    text,
    isPasted: record.version === 2 && (record.isPasted === true || record.handedIn !== undefined),
    data: attachments?.length ? { context: { files: attachments } } : {},
    ...(contentParts.length > 0 && !partsFallShort && { contentParts }),
    ...(record.version === 2 && !!record.references?.length && { references: record.references }),
    ...(record.version === 2 && record.biDashboard && { biDashboard: record.biDashboard }),
    ...(requestedSkills && { requestedSkills }),
    ...(sessionMode && { sessionMode }),
  };
  // A version 2 record brings the flag that encoding wrote, so the mark outlasts a reload.
  const isIncomplete = record.version === 1 ? partsFallShort && text.trim() !== "" : record.legacyContentIncomplete;
  if (isIncomplete) legacyIncompleteDrafts.add(draft);
  return draft;
}

/**
 * A dashboard or a reference alone doesn't count as content.
 */
function hasContent({ text, attachments, contentParts, requestedSkills }: ChatComposerDraft): boolean {
  return text.trim() !== "" || [attachments, contentParts, requestedSkills].some((list) => list?.length);
}

function encodeReference(reference: ChatReference) {
  const file = pickBy(pick(reference, ["fileName", "filePath", "mimeType"]), (value) => Boolean(value));
  return { ...pick(reference, ["id", "kind", "title", "locatorType", "locator"]), ...file };
}

function encodeSkill({ id, skillId, source, order, args }: RequestedSkill) {
  // The filter is what makes the cast true. Arguments that all fall away leave an empty object,
  // while absent ones stay out.
  const texts = args && (pickBy(args, (value) => typeof value === "string") as Record<string, string>);
  return { id, skillId, ...(source && { source }), order, ...(texts !== undefined && { args: texts }) };
}

function textOf(parts: ComposerContentPart[]): string {
  const texts = parts.map((part) =>
    part.type === "text" ? part.content : part.type === "skill" ? `/${part.slug}` : "",
  );
  return texts.join("").trim();
}
