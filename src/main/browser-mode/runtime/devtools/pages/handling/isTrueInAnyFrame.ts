import { openRecord, z } from "@korvane/protocol";
import type { CdpConnection, CdpSender } from "../../connection/CdpConnection.ts";
import { CdpError } from "../../connection/CdpError.ts";
import { fieldsOf, readRecords, requiredString } from "../../connection/cdpFields.ts";
import { evaluateInSession } from "../../connection/evaluateInSession.ts";
import { enterFrame } from "../../targets/enterFrame.ts";
import { withBarePageSession } from "../../targets/sessions.ts";
import { listTargets } from "../../targets/targetInfo.ts";

/** With a process of its own. A page's workers are listed like it, but hold no text and don't answer. */
const FrameTarget = openRecord({ targetId: z.string(), parentId: z.string(), type: z.literal("iframe") });
const FrameTree = openRecord({ frame: openRecord({ id: z.string() }), childFrames: z.unknown().optional() });

/** Undefined when a page doesn't answer, as behind a message. In one that has crashed nothing is true. */
export async function isTrueInAnyFrame(
  connection: CdpConnection,
  pageId: string,
  expression: string,
): Promise<boolean | undefined> {
  const frames = readRecords(FrameTarget, await listTargets(connection));
  const withFrames = (id: string): string[] => [
    id,
    ...frames.filter(({ parentId }) => parentId === id).flatMap(({ targetId }) => withFrames(targetId)),
  ];
  return isAnyTrue(withFrames(pageId).map((id) => isTrueIn(connection, id, expression)));
}

function isTrueIn(connection: CdpConnection, targetId: string, expression: string) {
  return withBarePageSession(connection, targetId, async (sessionId) => {
    const ask = (page: CdpSender) => evaluateInSession(page, sessionId, { expression });
    const askFrame = async (frameId: string) => {
      const { backendNodeId } = await connection.send("DOM.getFrameOwner", { frameId }, sessionId);
      const { object } = await connection.send("DOM.resolveNode", { backendNodeId }, sessionId);
      const element = requiredString(fieldsOf(object).objectId, "Frame");
      return enterFrame(connection, { around: connection, sessionId, element }, ask);
    };
    // The browser itself answers this, and tells of a crash.
    await connection.send("Inspector.enable", {}, sessionId);
    const { frameTree } = await connection.send("Page.getFrameTree", {}, sessionId);
    return isAnyTrue([ask(connection), ...framesBelow(frameTree).map(askFrame)]);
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
