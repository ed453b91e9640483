import { statSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import { PASTED_PICTURES } from "@korvane/files";
import type { ChatMessage, ChatMessagePart, ChatRequestMessage, ProjectBinding } from "@korvane/protocol";
import { startOf } from "../../ground/model/messageText.ts";
import type { Session } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import type { TurnServices } from "../turn/TurnServices.ts";
import { keepPastedPicture } from "./keepPastedPicture.ts";
import { headlineOf, inputFilesOf, isPasted, requestedSkillsOf, type UserMessage } from "./userMessages.ts";

const TITLE_LENGTH = 40;

export type TurnOrder = Pick<Turn, "requestId" | "modelRef"> & Partial<Turn>;

/** A session named after its first message. */
export function openSession({ store, surroundings }: TurnServices, first: UserMessage, fields: Partial<Session>) {
  const createdAt = surroundings.timestamp();
  const title = startOf(headlineOf(first), TITLE_LENGTH);
  return store.sessions.create({ id: surroundings.newId(), title, createdAt, updatedAt: createdAt, ...fields });
}

/** Stores a running turn and makes its session "in_progress". A continuation has no message of its own. */
export function openTurn(services: TurnServices, sessionId: string, order: TurnOrder, sent?: UserMessage): Turn {
  const { store, surroundings } = services;
  const startedAt = surroundings.timestamp();
  const id = surroundings.newId();
  const turn = store.turns.create({ userMessageId: sent?.messageId, ...order, id, sessionId, startedAt });
  if (sent) {
    // Under this name a task that is made of the message finds them, too, and keeps its own.
    const folder = join(store.folder.ofSession(sessionId), PASTED_PICTURES);
    const parts = sent.parts.map((part) => withKeptPicture(part, folder));
    const message: ChatMessage = { ...sent, parts, turnId: id, role: "user", createdAt: startedAt };
    store.messages.save(sessionId, message);
    if (bringsOutsideText(message, services)) store.sessions.update(sessionId, { holdsOutsideText: true });
    for (const file of inputFilesOf(message)) store.inputFiles.save(turn, file.inputFileId, file);
  }
  markRunning(services, turn);
  return turn;
}

/**
 * Whether the message brings text that others may have written. That is also the title of a file that it refers to, and
 * the figures of a board or a skill that isn't the user's own.
 */
const bringsOutsideText = (message: UserMessage, { boards, skills }: TurnServices) =>
  isPasted(message) ||
  message.parts.some(
    (part) =>
      part.type === "reference-ref" ||
      (part.type === "bi-dashboard-ref" && part.context && !boards.isOwn(part.context.board.url)),
  ) ||
  !skills.areOwn(requestedSkillsOf(message));

function withKeptPicture(part: ChatMessagePart, folder: string): ChatMessagePart {
  if (part.type !== "reference-ref" || part.locatorType !== "filePath") return part;
  const path = keepPastedPicture(part.locator, folder);
  return path === part.locator ? part : { ...part, locator: path, filePath: path };
}

export function markRunning({ store }: TurnServices, { sessionId, requestId, modelRef, runStartedAt }: Turn): void {
  store.rememberRequest(requestId, sessionId);
  const running = { status: "in_progress", interruptReason: null, modelRef, updatedAt: runStartedAt } as const;
  store.sessions.update(sessionId, { ...running, recommendations: [] });
}

/** What a request says about its session. A session keeps the project that it was first bound to. */
export function bindingsOf({ data }: ChatRequestMessage, session?: Session): Partial<Session> {
  return {
    storeId: data.storeId ?? session?.storeId ?? null,
    url: data.url ?? session?.url ?? null,
    pageRefs: data.pageRefs ?? session?.pageRefs ?? [],
    ...(data.project && !session?.project && projectOf(data.project)),
  };
}

export const hasFolder = ({ projectPath }: ProjectBinding) =>
  isAbsolute(projectPath) && statSync(projectPath, { throwIfNoEntry: false })?.isDirectory() === true;

/** A project whose folder is gone leaves the session working in its own folder. */
function projectOf(project: ProjectBinding): Partial<Session> {
  const { projectId, projectName, projectPath, bindingMode } = project;
  const exists = hasFolder(project);
  return {
    projectPath: exists ? projectPath : null,
    project: {
      projectId,
      projectName,
      bindingMode: exists ? bindingMode : "fallback_default",
      requestedProjectId: projectId,
      requestedProjectName: projectName,
      readonly: false,
      readonlyReason: null,
    },
  };
}
