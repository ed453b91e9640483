import { openRecord, z } from "@korvane/protocol";
import type { CdpConnection } from "../../connection/CdpConnection.ts";
import { CdpError } from "../../connection/CdpError.ts";
import { fieldsOf, readRecords } from "../../connection/cdpFields.ts";
import { evaluateInSession } from "../../connection/evaluateInSession.ts";
import { withBarePageSession } from "../../targets/sessions.ts";
import { listTargets } from "../../targets/targetInfo.ts";

/** With a process of its own. A page's workers are listed like it, but hold no text and don't answer. */
const FrameTarget = openRecord({ targetId: z.string(), parentId: z.string(), type: z.literal("iframe") });
const FrameTree = openRecord({ frame: openRecord({ id: z.string() }), childFrames: z.unknown().optional() });

interface Question {
  /** Also for frames with a process of their own. */
  inPage: string;
  inFrame: string;
}

/** Undefined when a page doesn't answer, as behind a message. In one that has crashed nothing is true. */
export async function isTrueInAnyFrame(
  connection: CdpConnection,
  pageId: string,
  question: Question,
): Promise<boolean | undefined> {
  const frames = readRecords(FrameTarget, await listTargets(connection));
  const withFrames = (id: string): string[] => [
    id,
    ...frames.filter(({ parentId }) => parentId === id).flatMap(({ targetId }) => withFrames(targetId)),
  ];
  return isAnyTrue(withFrames(pageId).map((id) => isTrueIn(connection, id, question)));
}

function isTrueIn(connection: CdpConnection, targetId: string, { inPage, inFrame }: Question) {
  return withBarePageSession(connection, targetId, async (sessionId) => {
    const ask = (expression: string, contextId?: unknown) =>
      evaluateInSession(connection, sessionId, { expression, contextId });
    const askFrame = async (frameId: string) => {
      const world = await connection.send("Page.createIsolatedWorld", { frameId }, sessionId);
      return ask(inFrame, world.executionContextId);
    };
    // The browser itself answers this, and tells of a crash.
    await connection.send("Inspector.enable", {}, sessionId);
    const { frameTree } = await connection.send("Page.getFrameTree", {}, sessionId);
    return isAnyTrue([ask(inPage), ...framesBelow(frameTree).map(askFrame)]);
  });
}

const framesBelow = (tree: unknown): string[] =>
  readRecords(FrameTree, fieldsOf(tree).childFrames).flatMap((child) => [child.frame.id, ...framesBelow(child)]);

async function isAnyTrue(questions: Promise<unknown>[]): Promise<boolean | undefined> {
  const isSilent = (error: unknown) => error instanceof CdpError && error.code === "CDP_COMMAND_TIMEOUT";
  const ask = (question: Promise<unknown>) => question.catch((error) => (isSilent(error) ? undefined : false));
  const answers = await Promise.all(questions.map(ask));
  if (answers.includes(true)) return true;
  return answers.includes(undefined) ? undefined : false;
}
