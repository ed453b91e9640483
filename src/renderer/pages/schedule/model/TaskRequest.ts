import {
  ChatAttachment,
  ChatReference,
  type CronTaskBindingData,
  ifValid,
  LegacyCronPayload,
  nonBlankText,
  type ProjectBinding,
  type RequestedSkill,
} from "@korvane/protocol";
import { escapeRegExp, sortBy } from "es-toolkit";
import { asList, asRecord, firstNumber, firstText, type LooseRecord, recordsIn } from "#shared/looseRecords.ts";
import type { ChatSendPayload, ComposerContentPart } from "../../../chat/runtime/requests/ChatSendPayload.ts";
import { fileNameFromPath } from "../../../files/fileNames.ts";

/** What a task asks the agent for at each run. */
export interface TaskRequest {
  input: string;
  requestedSkills: RequestedSkill[];
  references: (string | ChatReference)[];
  data: CronTaskBindingData;
}

export const EMPTY_REQUEST: TaskRequest = { input: "", requestedSkills: [], references: [], data: {} };

/** Reads a stored template, which may be of another version: what no longer has a meaning is left out. */
export function readTaskRequest(template: unknown): TaskRequest {
  const { input, requestedSkills, references, data } = asRecord(template);
  const { project, context, __legacyCron } = asRecord(data);
  const binding = projectOf(asRecord(project));
  const files = recordsIn(asRecord(context).files).flatMap((file) => ifValid(ChatAttachment, file) ?? []);
  return {
    input: typeof input === "string" ? input : "",
    requestedSkills: asList(requestedSkills).flatMap(readSkill),
    references: asList(references).flatMap(
      (it) => (typeof it === "string" ? ifValid(nonBlankText, it) : ifValid(ChatReference, it)) ?? [],
    ),
    data: {
      ...(binding && { project: binding }),
      ...(files.length > 0 && { context: { files } }),
      ...(__legacyCron !== undefined && { __legacyCron: ifValid(LegacyCronPayload, __legacyCron) }),
    },
  };
}

export function hasRequestContent({ input, requestedSkills, references, data }: TaskRequest): boolean {
  const files = data.context?.files ?? [];
  return input.trim() !== "" || requestedSkills.length + references.length + files.length > 0;
}

/** As the composer shows it. It has no place for references, and none for a file without a path. */
export function toComposerPayload({ input, requestedSkills, data }: TaskRequest): ChatSendPayload {
  let sentence: (string | RequestedSkill)[] = [input];
  for (const skill of sortBy(requestedSkills, ["order"])) {
    const marker = new RegExp(`/${escapeRegExp(skill.skillId)}(?![\\w:-])`);
    const index = sentence.findIndex((piece) => typeof piece === "string" && marker.test(piece));
    const [before = "", ...after] = index < 0 ? [] : String(sentence[index]).split(marker);
    // A skill that the text doesn't mention comes at its end.
    if (index < 0) sentence = [...sentence, ...(input ? [" "] : []), skill];
    else sentence = sentence.toSpliced(index, 1, before, skill, after.join(`/${skill.skillId}`));
  }
  const contentParts = sentence.flatMap((piece): ComposerContentPart[] => {
    if (typeof piece === "string") return piece ? [{ type: "text", content: piece }] : [];
    return [{ type: "skill", id: piece.id, skillId: piece.skillId, slug: piece.skillId }];
  });
  return { text: input, contentParts, requestedSkills, data: { context: data.context } };
}

/** What the composer can't show of the `stored` request stays as it was. */
export function toTaskRequest(payload: ChatSendPayload, stored: TaskRequest): TaskRequest {
  const storedFiles = stored.data.context?.files ?? [];
  const shownFiles = payload.data.context?.files ?? [];
  const files = [
    ...shownFiles.map((file) => storedFiles.find(({ path }) => path === file.path) ?? file),
    ...storedFiles.filter(({ path }) => !path),
  ];
  const { project } = payload.data;
  const { __legacyCron } = stored.data;
  return {
    input: payload.text,
    requestedSkills: (payload.requestedSkills ?? []).map((skill) => ({
      ...skill,
      ...argumentsOf(stored.requestedSkills.find(({ skillId }) => skillId === skill.skillId)),
    })),
    references: [...stored.references, ...(payload.references ?? [])],
    data: {
      ...(project && { project }),
      ...(files.length > 0 && { context: { files } }),
      ...(__legacyCron && { __legacyCron }),
    },
  };
}

const argumentsOf = (skill: RequestedSkill | undefined) => skill?.args && { args: skill.args };

function readSkill(skill: unknown, index: number): RequestedSkill[] {
  const place = index + 1;
  if (typeof skill === "string") return skill.trim() ? [{ id: `${skill}-${place}`, skillId: skill, order: place }] : [];
  const skillId = firstText(skill, "skillId");
  if (!skillId) return [];
  const order = firstNumber(skill, "order") ?? place;
  const { args } = asRecord(skill);
  const source = firstText(skill, "source");
  const id = firstText(skill, "id", "slug") ?? `${skillId}-${order}`;
  return [{ id, skillId, order, ...(source && { source }), ...(args !== undefined && { args: asRecord(args) }) }];
}

function projectOf(project: LooseRecord): ProjectBinding | undefined {
  const projectPath = firstText(project, "projectPath");
  if (!projectPath) return undefined;
  return {
    projectId: firstText(project, "projectId") ?? projectPath,
    projectName: firstText(project, "projectName") ?? (fileNameFromPath(projectPath) || projectPath),
    projectPath,
    bindingMode: "explicit",
  };
}
