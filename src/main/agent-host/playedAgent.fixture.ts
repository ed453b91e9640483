/*
 * Plays the agent's end of the helper channel for tests. Whatever arrives is recorded, and
 * supervisor requests also queue up until the test answers them one by one with `answer` or lets
 * `serve` work through them. `serve` passes context switches to `switchTo`, which announces the
 * lifecycle events before it answers. The posting methods wait for messages under way, so a test
 * can look at the effect right after the await.
 */
import { setImmediate } from "node:timers/promises";
import { type AppContext, type ContextLifecycleEvent, isSameContext, type SupervisorRequest } from "@korvane/protocol";
import type { Port } from "@korvane/shell";
import type { ParentPort } from "@korvane/shell/helper";

export const TIMESTAMP = "2025-06-02T08:00:00.000Z";
export const LOAD_ERROR = { code: "CONTEXT_LOAD_FAILED", stage: "load", message: "The store is broken" } as const;

/** Until all messages under way have arrived. Works under fake timers. */
export const settled = () => setImmediate();

/** One agent process that says only what the test makes it say. */
export class PlayedAgent {
  readonly received: Record<string, unknown>[] = [];
  readonly ports: Port[] = [];
  /** The main process's requests that wait for an answer, oldest first. */
  readonly unanswered: SupervisorRequest[] = [];
  /**
   * The context last announced as ready, also when a test called `announceReady` itself.
   * `switchTo` compares against it.
   */
  private context: AppContext | undefined;

  constructor(
    private readonly parent: ParentPort,
    exit: (code: number) => unknown,
  ) {
    parent.on("message", ({ data, port }) => {
      this.received.push(data);
      if (port) this.ports.push(port);
      if (data.event === "supervisor.request") this.unanswered.push(data.payload);
      if (data.type === "shutdown" && this.obeysShutdown) exit(0);
    });
    parent.start();
  }

  /**
   * Looked up when the shutdown message arrives, so a test can set it to false at any time before
   * that to play an agent that hangs.
   */
  obeysShutdown = true;

  post(message: unknown): Promise<void> {
    this.parent.postMessage(message);
    return settled();
  }

  /**
   * The given fields are spread last and win: `announceReady` replaces the phase "unloaded" with
   * "ready".
   */
  announce(type: ContextLifecycleEvent["type"], fields: Partial<ContextLifecycleEvent> = {}): Promise<void> {
    const payload = { type, operationId: "operation", timestamp: TIMESTAMP, phase: "unloaded", ...fields };
    return this.post({ event: "supervisor.event", payload });
  }

  announceReady(currentContext: AppContext): Promise<void> {
    this.context = currentContext;
    const runtimeInstanceId = `runtime-${currentContext.companyId}`;
    return this.announce("context.switch.ready", { phase: "ready", currentContext, runtimeInstanceId });
  }

  /** Answers the oldest request. */
  async answer(result: object): Promise<void> {
    // Lets a request that was only just sent reach the queue first.
    await settled();
    const requestId = this.unanswered.shift()?.requestId;
    const payload = { requestId, ok: true, result: { operationId: "operation", ...result } };
    await this.post({ event: "supervisor.result", payload });
  }

  /** Answers as a healthy agent does, until nothing more is asked. */
  async serve(): Promise<void> {
    await settled();
    // Looks at the head of the queue anew after each answer, since an answer may bring the next
    // request. It ends because `answer` removes the request it replies to.
    for (let request = this.unanswered[0]; request; request = this.unanswered[0]) {
      if (request.action === "switchContext") await this.switchTo(request.params);
      else await this.answer({ status: "updated" });
    }
  }

  /** Says "ready" and serves the start-up. */
  async start(): Promise<void> {
    await this.post({ type: "ready" });
    await this.serve();
  }

  private async switchTo({ accountId, companyId }: AppContext): Promise<void> {
    const context = { accountId, companyId };
    if (isSameContext(context, this.context)) return this.answer({ status: "noop", context });
    // The first switch has nothing to unload. Later ones announce "unloaded", then "ready", and
    // answer last.
    if (this.context) await this.announce("context.switch.unloaded");
    await this.announceReady(context);
    await this.answer({ status: "switched", context });
  }
}
