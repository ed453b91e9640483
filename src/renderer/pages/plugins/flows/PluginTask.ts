import type { FailureReport } from "#shared/failures/FailureReporter.ts";
import { translate } from "../../../i18n/i18n.ts";
import { getErrorMessageText } from "../../../shell/getErrorMessageText.ts";
import { acquireContextLease, type ContextLease } from "../../../shell/operations/contextLease.ts";
import { createOperationReport, reportOperationFailure } from "../../../shell/operations/reportOperationFailure.ts";
import { pageReporter } from "../../../telemetry/pageReporter.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import type { ChatFlow } from "./startChatFlow.ts";

/** The latest one of each plugin. */
const tasks = new Map<string, PluginTask>();

/**
 * Something that the user asks of a plugin. The next task on the same plugin takes over, as does a change of company:
 * ask `isCurrent` after each wait, and change nothing any more once it is false.
 */
export class PluginTask {
  /** In which the agent works on it. */
  chat: ChatFlow | undefined;
  private stage = "operation";
  private readonly base: FailureReport;

  private constructor(
    readonly pluginName: string,
    operation: string,
    readonly lease: ContextLease,
    /** The chat of the task before. Nobody follows it any more, but it goes on until it is stopped. */
    readonly earlierChat: ChatFlow | undefined,
  ) {
    const base = createOperationReport("plugins", operation);
    this.base = { ...base, context: { ...base.context, pluginName } };
  }

  /** Tells the user and the error reports if the work fails, and never rejects. */
  static async run(pluginName: string, operation: string, work: (task: PluginTask) => Promise<void>): Promise<void> {
    const lease = acquireContextLease();
    if (!lease) return;
    const earlierChat = tasks.get(pluginName)?.chat;
    earlierChat?.dispose();
    const task = new PluginTask(pluginName, operation, lease, earlierChat);
    tasks.set(pluginName, task);
    await work(task).catch((error) => task.fail(error));
  }

  get isCurrent(): boolean {
    return tasks.get(this.pluginName) === this && this.lease.isCurrent();
  }

  enter(stage: string): void {
    this.stage = stage;
    pageReporter.stage({ ...this.base, stage });
  }

  fail(error: unknown): void {
    this.report(error);
    if (this.isCurrent) toast.error(getErrorMessageText(error).trim() || translate("plugins:operationFailedRetry"));
  }

  /** For a failure that the user needn't know of. */
  report(error: unknown, details: Partial<FailureReport> = {}): void {
    reportOperationFailure(error, { ...this.base, stage: this.stage, ...details });
  }
}
