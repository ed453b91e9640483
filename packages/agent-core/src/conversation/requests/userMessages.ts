/*
 * Turns a chat request into the parts and metadata of a user message, and reads the picked skills,
 * a headline and the input files back out of such messages. The ids of the parts are built from
 * the message's id. Where a skill is from goes into the metadata under its part's id, and is
 * looked up there again later, so that id mustn't change in between. Nothing here keeps state or
 * writes to a store; a turn's id and time are added by the caller.
 */
import {
  type ChatAttachment,
  type ChatInputFile,
  type ChatMessage,
  type ChatMessagePart,
  type ChatReference,
  type ChatRequestMessage,
  check,
  ModelSwitchNotice,
  type PickedSkill,
  ReferenceRefPart,
  userMessageIdOf,
  z,
} from "@korvane/protocol";
import { isEqual, pick, uniqWith } from "es-toolkit";

/** `metadata.skill_sources`: where each picked skill is from, by the id of its part, which has no field for that. */
const SkillSources = z.record(z.string(), z.string());

/** Whether others may have written some of the message. Earlier versions kept the pieces themselves, as `handed_in`. */
export const isPasted = ({ metadata }: Pick<ChatMessage, "metadata">) =>
  metadata?.is_pasted === true || Object(metadata?.handed_in).length > 0;

/** A user's message before it has a turn. */
export type UserMessage = Pick<ChatMessage, "messageId" | "parts" | "metadata">;

export function plainUserMessage(messageId: string, text: string): UserMessage {
  return { messageId, parts: [{ type: "text", partId: `${messageId}:text`, text }] };
}

/**
 * The parts come in a fixed order: text, references, skills, board. The headline takes the first
 * part with a name, so typed words win over a file's title.
 */
export function userMessageOf(request: ChatRequestMessage): UserMessage {
  const { input, references, requestedSkills, biDashboard, data } = request;
  const messageId = request.clientMessageId ?? userMessageIdOf(request.requestId);
  // Attached files are numbered on after the references: with two references and one file, the
  // file's part ends in ":reference:3".
  const attached = [...(references ?? []), ...(data.context?.files ?? []).map(referenceToFile)];
  // The order number becomes part of the id, so two skills of one request need different ones to
  // keep their sources apart.
  const skills = (requestedSkills ?? [])
    .toSorted((a, b) => a.order - b.order)
    .map((skill) => ({ ...skill, partId: `${messageId}:skill:${skill.order}` }));
  const parts: ChatMessagePart[] = [
    ...(input ? plainUserMessage(messageId, input).parts : []),
    ...attached.map((reference, index) => referencePartOf(reference, `${messageId}:reference:${index + 1}`)),
    ...skills.map(({ partId, skillId }) => ({ type: "skill-ref" as const, partId, skillId })),
    ...(biDashboard ? [{ type: "bi-dashboard-ref" as const, partId: `${messageId}:board`, ...biDashboard }] : []),
  ];
  // A notice that fails the check is left out, and the message is built without it.
  const modelSwitch = check(ModelSwitchNotice, data.modelSwitch);
  const sources = skills.flatMap(({ partId, source }) => (source ? [[partId, source] as const] : []));
  const metadata = {
    ...(request.isPasted && { is_pasted: true }),
    ...(modelSwitch.ok && { model_switch: modelSwitch.value }),
    ...(sources.length > 0 && { skill_sources: Object.fromEntries(sources) }),
  };
  // Without any entry the key itself is missing, rather than holding an empty object.
  return { messageId, parts, ...(Object.keys(metadata).length > 0 && { metadata }) };
}

/** The skills that hold after these messages of a session, as far as they are there. */
export function pickedSkillsOf(messages: UserMessage[]): PickedSkill[] {
  // Skill and source are compared together: the same skill picked twice from one source is listed
  // once, but from two sources twice. The first pick sets the place in the list.
  return uniqWith(messages.flatMap(requestedSkillsOf), isEqual);
}

export function requestedSkillsOf({ parts, metadata }: UserMessage): PickedSkill[] {
  // Metadata that is missing or malformed costs only the sources; the skills are still returned.
  const sources = check(SkillSources, metadata?.skill_sources);
  return parts.flatMap((part) => {
    if (part.type !== "skill-ref") return [];
    const source = sources.ok ? sources.value[part.partId] : undefined;
    return { skillId: part.skillId, ...(source && { source }) };
  });
}

/** What names a message that may have no text. */
export function headlineOf({ parts }: UserMessage): string {
  const names = parts.map((part) => {
    if (part.type === "text") return part.text;
    return part.type === "skill-ref" ? part.skillId : "title" in part ? part.title : "";
  });
  // Blank names are skipped, and the one found is returned untrimmed. With no name at all the
  // headline is empty.
  return names.find((name) => name.trim()) ?? "";
}

export function inputFilesOf({ parts, turnId, createdAt }: ChatMessage): ChatInputFile[] {
  return parts.flatMap((part) => {
    // References of another kind, such as artifacts, give no input file.
    if (part.type !== "reference-ref" || part.kind !== "input_file") return [];
    // A blank name counts as none, hence "||" here, where "??" would keep the empty string.
    const fileName = part.fileName?.trim() || part.title;
    const mimeType = part.mimeType ?? null;
    return {
      // A file of an earlier turn, referred to again, is still one file.
      inputFileId: part.locatorType === "inputFileId" ? part.locator : part.partId,
      turnId,
      fileName,
      mimeType,
      sizeBytes: part.sizeBytes ?? null,
      fileType: fileTypeOf(fileName, mimeType),
      filePath: part.filePath ?? (part.locatorType === "filePath" ? part.locator : null),
      downloadUrl: null,
      previewUrl: part.previewUrl ?? null,
      createdAt,
    };
  });
}

function fileTypeOf(fileName: string, mimeType: string | null): NonNullable<ChatAttachment["fileType"]> {
  // The MIME type goes before the name: "scan.pdf" sent as "image/png" is an image. Without a
  // type, "Prices.XLSX" gives "xlsx" and "photo.png" gives "other".
  if (mimeType?.startsWith("image/")) return "image";
  const named = (["pdf", "csv", "xlsx", "docx", "txt"] as const).find((type) =>
    fileName.toLowerCase().endsWith(`.${type}`),
  );
  return named ?? "other";
}

function referenceToFile({ name, path, mimeType, sizeBytes }: ChatAttachment): ChatReference {
  const file = { fileName: name, filePath: path, mimeType, sizeBytes };
  return { id: null, kind: "input_file", title: name, locatorType: "filePath", locator: path ?? name, ...file };
}

/** A reference keeps keys that the part, being strict, would fail on. */
function referencePartOf(reference: ChatReference, partId: string): ReferenceRefPart {
  const { kind, title, locatorType, locator } = reference;
  // Spread first in the result, so that the fields set below win over keys of the same name in the
  // reference.
  const known = pick(reference, Object.keys(ReferenceRefPart.shape));
  return {
    ...known,
    type: "reference-ref",
    partId,
    state: null,
    referenceId: reference.id ?? null,
    kind,
    title,
    locatorType,
    locator,
  };
}
