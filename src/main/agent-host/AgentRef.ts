import type { Logger } from "#shared/logging/Logger.ts";
import { readTestTag } from "../app/testTag.ts";
import type { AgentHost } from "./AgentHost.ts";
import { logFailureOf } from "./logFailureOf.ts";

type CreateHost = (testTag: string | null) => AgentHost;

/** Holds the agent host that serves now, and replaces it as a whole. Read `current` at each use; never keep it. */
export class AgentRef {
  private host: AgentHost | undefined;
  private createHost: CreateHost | undefined;
  /** The last restart asked for. Never rejects. */
  private lastRestart: Promise<unknown> = Promise.resolve();
  /** A restart that waits for the one before it. */
  private waiting: { testTag: string | null; done: Promise<void> } | undefined;

  constructor(private readonly options: { testTagPath: string; isQuitting(): boolean; log: Logger }) {}

  /** Missing before the agent phase and during a restart. */
  get current(): AgentHost | undefined {
    return this.host;
  }

  /** Makes the first host, with the stored test tag. */
  start(createHost: CreateHost): AgentHost {
    this.createHost = createHost;
    this.host = createHost(readTestTag(this.options.testTagPath));
    return this.host;
  }

  /** One at a time: all that are asked for meanwhile become one more, with the newest tag. None once quitting. */
  restart(testTag = readTestTag(this.options.testTagPath)): Promise<void> {
    if (this.waiting) {
      this.waiting.testTag = testTag;
      return this.waiting.done;
    }
    const done: Promise<void> = this.lastRestart.then(async () => {
      this.waiting = undefined;
      if (this.createHost && !this.options.isQuitting())
        await this.replaceHost(
          () => restart.testTag,
          async () => {},
        );
    });
    const restart = { testTag, done };
    this.waiting = restart;
    this.lastRestart = Promise.allSettled([done]);
    return done;
  }

  /** Runs work that needs the agent gone. Another starts however that ends, and a restart asked for meanwhile waits. */
  whileStopped<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = this.lastRestart.then(() => {
      return this.replaceHost(() => readTestTag(this.options.testTagPath), work);
    });
    this.lastRestart = Promise.allSettled([done]);
    return done;
  }

  /** For the quit: also waits for an agent that a restart is still stopping. */
  async shutdown(): Promise<void> {
    await this.lastRestart;
    await this.host?.shutdown();
  }

  private async replaceHost<Result>(
    getTestTag: () => string | null,
    meanwhile: () => Promise<Result>,
  ): Promise<Result> {
    const { isQuitting, log } = this.options;
    const previous = this.host;
    this.host = undefined;
    await logFailureOf(
      () => previous?.shutdown(),
      log,
      "[bootstrap] failed to shut down previous agent before restart:",
    );
    try {
      return await meanwhile();
    } finally {
      if (!isQuitting()) this.host = this.createHost?.(getTestTag());
    }
  }
}
