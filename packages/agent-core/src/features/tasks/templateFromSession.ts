/*
 * Builds a task's request from what a session already holds. The text, files and references come
 * from the user message of the latest turn, but the skills from the whole session. A session in
 * which that message isn't found is refused. Fields that would be empty are left out of the
 * result.
 */
import type {
  ChatAttachment,
  ChatReference,
  ProjectBinding,
  ReferenceRefPart,
  StoredCronTaskRequestTemplate,
} from "@korvane/protocol";
import { difference, omit, partition } from "es-toolkit";
import { pickedSkillsOf } from "../../conversation/requests/userMessages.ts";
import type { TurnServices } from "../../conversation/turn/TurnServices.ts";
import { ControlRefusal } from "../../ground/control/ControlPlane.ts";
import { textOf } from "../../ground/model/messageText.ts";
import type { Session } from "../../ground/store/Session.ts";

/** A task that inherited it would make another task at each run. */
const SCHEDULING_SKILL = "create-cron";

/** A request like the session's last user message, with its attachments and project, and the session's skills. */
export function templateFromSession(
  { store, skills }: Pick<TurnServices, "store" | "skills">,
  sessionId: string,
): StoredCronTaskRequestTemplate {
  const session = store.sessions.require(sessionId);
  const message = store.messages.find(store.turns.latestOf(sessionId)?.userMessageId ?? "");
  if (!message) throw new ControlRefusal("INVALID_STATE", "The session has no message yet");
  const picked = pickedSkillsOf(store.messages.aboutSkills(sessionId));
  // Skills are compared by identity, so missingSkills must hold the same objects as picked.
  // Numbering comes after the filter and leaves no gaps: of A, create-cron and B, A gets 1 and B
  // gets 2.
  const requestedSkills = difference(picked, skills.forModel(picked).missingSkills)
    .filter(({ skillId }) => skillId !== SCHEDULING_SKILL)
    .map((skill, index) => ({ id: skill.skillId, ...skill, order: index + 1 }));
  // Each reference part lands in just one of the two: files go under data.context, the others into
  // references.
  const [files, references] = partition(
    message.parts.filter((part) => part.type === "reference-ref"),
    isAttachedFile,
  );
  const project = projectOf(session);
  const data = {
    ...(project && { project }),
    ...(files.length > 0 && { context: { files: files.map(attachmentOf) } }),
  };
  return {
    input: textOf(message),
    ...(requestedSkills.length > 0 && { requestedSkills }),
    ...(references.length > 0 && { references: references.map(referenceOf) }),
    ...(Object.keys(data).length > 0 && { data }),
  };
}

/** The task editor shows and keeps attachments, but no references. */
const isAttachedFile = ({ referenceId, kind, locatorType }: ReferenceRefPart) =>
  !referenceId && kind === "input_file" && locatorType === "filePath";

function attachmentOf({ title, locator, mimeType, sizeBytes }: ReferenceRefPart): ChatAttachment {
  // An empty type is dropped like a missing one, but a size of 0 is kept.
  return { name: title, path: locator, mimeType: mimeType || undefined, sizeBytes: sizeBytes ?? undefined };
}

function referenceOf(part: ReferenceRefPart): ChatReference {
  // An empty referenceId becomes null, too.
  return { ...omit(part, ["type", "partId", "state", "referenceId"]), id: part.referenceId || null };
}

function projectOf({ project, projectPath }: Session): ProjectBinding | undefined {
  if (!project || !projectPath) return undefined;
  // The path stands in for a missing id, and the id for a missing name: with neither, a project at
  // /a/b has "/a/b" as both.
  const projectId = project.projectId ?? projectPath;
  return { projectId, projectName: project.projectName ?? projectId, projectPath, bindingMode: "explicit" };
}
