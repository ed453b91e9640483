import { setTimeout as pause } from "node:timers/promises";
import { clamp } from "es-toolkit";
import type { CdpConnection, CdpSender } from "../connection/CdpConnection.ts";
import { type CdpFields, fieldsOf } from "../connection/cdpFields.ts";
import { scriptCall } from "../connection/scriptCall.ts";
import { CdpFrameTree, type CdpIsolatedContext, trackIsolatedContexts } from "../targets/frames.ts";
import { withBarePageSession } from "../targets/sessions.ts";
import loginField from "./loginField.page.ts?script";

const COMMAND_TIMEOUT_MS = 2000;
const CLEAN_UP_TIMEOUT_MS = 250;

/** A page, or a frame with a process of its own, while it is looked into. */
export interface InspectedTarget {
  targetId: string;
  tree: CdpFrameTree;
  contextsOf(frameId: string): CdpIsolatedContext[];
  run(uniqueContextId: string, script: "prove" | "fill", argument: unknown): Promise<unknown>;
  /** The node id of the frame's element, when that has the focus and can be seen. */
  findFocusedFrameOwner(frameId: string, contextId: number): Promise<number | undefined>;
}

/** The DevTools exchanges of one proof or fill. They stop at their next step when time is up or the caller is gone. */
export class DocumentOperation implements CdpSender {
  /** Null after any failure: a page that hangs or changes is no reason to raise. */
  static async run<Result>(
    connection: CdpConnection,
    budgetMs: number,
    isCurrent: () => boolean,
    body: (operation: DocumentOperation) => Promise<Result>,
  ): Promise<Result | null> {
    let isOver = false;
    const operation = new DocumentOperation(connection, Date.now() + budgetMs, () => !isOver && isCurrent());
    const timeUp = pause(budgetMs, null, { ref: false });
    const result = await Promise.race([body(operation).catch(() => null), timeUp]);
    isOver = true;
    return result;
  }

  private constructor(
    private readonly connection: CdpConnection,
    readonly deadline: number,
    private readonly isCurrent: () => boolean,
  ) {}

  async send(method: string, params: CdpFields = {}, sessionId?: string): Promise<CdpFields> {
    if (method === "Target.detachFromTarget") {
      return this.connection.send(method, params, sessionId, { timeoutMs: CLEAN_UP_TIMEOUT_MS });
    }
    this.check();
    const timeoutMs = clamp(this.deadline - Date.now(), 1, COMMAND_TIMEOUT_MS);
    const answer = await this.connection.send(method, params, sessionId, { timeoutMs });
    // A session that has been made must reach its owner, who detaches it.
    if (method !== "Target.attachToTarget") this.check();
    return answer;
  }

  async inspect<Result>(targetId: string, work: (target: InspectedTarget) => Promise<Result>): Promise<Result> {
    this.check();
    return withBarePageSession(this.connection, targetId, async (sessionId) => {
      const send = (method: string, params?: CdpFields) => this.send(method, params, sessionId);
      const { contexts, unsubscribe } = trackIsolatedContexts(this.connection, sessionId);
      try {
        await send("Page.enable");
        await send("Runtime.enable");
        return await work({
          targetId,
          tree: CdpFrameTree.parse((await send("Page.getFrameTree")).frameTree),
          contextsOf: (frameId) => [...contexts.values()].filter(({ auxData }) => auxData.frameId === frameId),
          async run(uniqueContextId, script, argument) {
            const expression = scriptCall(`${loginField}.${script}`, argument);
            const params = { expression, uniqueContextId, returnByValue: true, userGesture: script === "fill" };
            return fieldsOf((await send("Runtime.evaluate", params)).result).value;
          },
          findFocusedFrameOwner: (frameId, contextId) => findFocusedFrameOwner(send, frameId, contextId),
        });
      } finally {
        unsubscribe();
        // The session may be used again, and would announce no contexts then.
        await this.connection
          .send("Runtime.disable", {}, sessionId, { timeoutMs: CLEAN_UP_TIMEOUT_MS })
          .catch(() => {});
      }
    });
  }

  private check(): void {
    if (!this.isCurrent() || Date.now() >= this.deadline) throw new Error("Plugin document operation cancelled");
  }
}

async function findFocusedFrameOwner(
  send: (method: string, params: CdpFields) => Promise<CdpFields>,
  frameId: string,
  executionContextId: number,
): Promise<number | undefined> {
  const { backendNodeId } = await send("DOM.getFrameOwner", { frameId });
  const { objectId } = fieldsOf((await send("DOM.resolveNode", { backendNodeId, executionContextId })).object);
  if (typeof backendNodeId !== "number" || typeof objectId !== "string") return undefined;
  try {
    const functionDeclaration = `function () { return (${loginField}.isFocusedFrame)(this); }`;
    const { result } = await send("Runtime.callFunctionOn", { objectId, functionDeclaration, returnByValue: true });
    return fieldsOf(result).value === true ? backendNodeId : undefined;
  } finally {
    await send("Runtime.releaseObject", { objectId }).catch(() => {});
  }
}
