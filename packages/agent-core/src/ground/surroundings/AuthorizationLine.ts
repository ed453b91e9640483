import { check, checked, McpOAuthCallbackMessage, McpOAuthOpenMessage } from "@korvane/protocol";

const KEPT_CALLBACKS = 20;

/**
 * The way to the user's browser and back. A callback that nobody claims is kept: it may have come before a context was
 * loaded, or belong to a company that the user has left for a moment.
 */
export class AuthorizationLine {
  #unclaimed: URL[] = [];
  #claim: ((callback: URL) => boolean) | undefined;

  constructor(private readonly post: (message: unknown) => void) {}

  open(url: string): void {
    this.post(checked(McpOAuthOpenMessage, { event: "mcp.oauth.open", payload: { url } }));
  }

  /** Offers the kept callbacks and then each new one, until the signal aborts. */
  listen(claim: (callback: URL) => boolean, signal: AbortSignal): void {
    this.#claim = (callback) => !signal.aborted && claim(callback);
    this.#unclaimed = this.#unclaimed.filter((callback) => !claim(callback));
  }

  /** False for a message that is no callback. */
  receive(data: unknown): boolean {
    const message = check(McpOAuthCallbackMessage, data);
    if (!message.ok || !URL.canParse(message.value.payload.url)) return false;
    const callback = new URL(message.value.payload.url);
    if (!this.#claim?.(callback)) this.#unclaimed = [...this.#unclaimed, callback].slice(-KEPT_CALLBACKS);
    return true;
  }
}
