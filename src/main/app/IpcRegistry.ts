import type { AppWindow, Channels, Sender } from "@korvane/shell";
import type { AnswerOf, OneWayChannel, RequestChannel } from "#shared/channels/channelContracts.ts";

/** A sender that is the application's own page, in the main frame of one of its windows. */
export type PageSender = Sender & { window: AppWindow };

/**
 * Registers what pages may ask and tell, and takes it all down again at shutdown.
 * Arguments arrive as `unknown` whatever the channel's contract promises: each handler checks its own.
 */
export class IpcRegistry {
  private cleanups: (() => void)[] = [];

  constructor(private readonly channels: Channels) {}

  handle<Name extends RequestChannel>(
    channel: Name,
    handler: (sender: PageSender, ...args: unknown[]) => AnswerOf<Name> | Promise<AnswerOf<Name>>,
  ): this {
    this.channels.handle(channel, (sender, ...args) => {
      if (isApplicationPage(sender)) return handler(sender, ...args);
      throw Object.assign(new Error(`Unauthorized request on '${channel}'`), { code: "UNAUTHORIZED_SENDER" });
    });
    return this.addCleanup(() => this.channels.removeHandler(channel));
  }

  on(channel: OneWayChannel, listener: (sender: PageSender, ...args: unknown[]) => void): this {
    const guarded = (sender: Sender, ...args: unknown[]) => {
      if (isApplicationPage(sender)) listener(sender, ...args);
    };
    this.channels.on(channel, guarded);
    return this.addCleanup(() => this.channels.off(channel, guarded));
  }

  addCleanup(cleanup: () => void): this {
    this.cleanups.push(cleanup);
    return this;
  }

  dispose(): void {
    for (const cleanup of this.cleanups.splice(0)) {
      try {
        cleanup();
      } catch {
        // The process is ending; what matters is that the remaining handlers go too.
      }
    }
  }
}

const APPLICATION_PAGE = /^https:\/\/app\.invalid\/index\.html($|[?#])/;

export function isApplicationPage(sender: Sender): sender is PageSender {
  return sender.window !== null && sender.isMainFrame && APPLICATION_PAGE.test(sender.url);
}
