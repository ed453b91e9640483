import { check, type McpOAuthCallbackMessage, McpOAuthOpenMessage } from "@korvane/protocol";
import { DEEP_LINK_SCHEME } from "#shared/release.ts";
import { hasOneValue } from "./hasOneValue.ts";

export interface McpOAuthRedirectBrokerOptions {
  openAuthorizationUrl(url: string): Promise<void>;
  ensureCallbackListener(): Promise<void>;
  bringToFront(): void;
  /** False when no agent is running. */
  sendToAgent(message: McpOAuthCallbackMessage): boolean;
}

/** The agent can neither open a browser nor receive its redirect; this carries the addresses both ways. */
export class McpOAuthRedirectBroker {
  /** In the order of their arrival. */
  private readonly undelivered = new Set<string>();

  constructor(private readonly options: McpOAuthRedirectBrokerOptions) {}

  /** Takes every message of the agent. */
  async handleAgentMessage(given: unknown): Promise<void> {
    const message = check(McpOAuthOpenMessage, given);
    if (!message.ok) return;
    const { url } = message.value.payload;
    if (!URL.canParse(url) || new URL(url).protocol !== "https:") return;
    await this.options.ensureCallbackListener();
    await this.options.openAuthorizationUrl(url);
  }

  /** True when the link ends here, as every one for "mcp" does: even a malformed one may hold a code. */
  handleDeepLink(url: string): boolean {
    if (!isMcpLink(url)) return false;
    const link = new URL(url);
    const hasResult = hasOneValue(link, "code") && hasOneValue(link, "state");
    if (link.pathname === "/oauth/return" && !link.search) this.options.bringToFront();
    if (link.pathname === "/oauth/callback" && hasResult) this.forward(url);
    return true;
  }

  /** False when the callback has to wait for the agent. */
  handleLoopbackCallback(url: string): boolean {
    return this.forward(url);
  }

  /** For every time the agent becomes ready. */
  flushPendingCallbacks(): void {
    for (const url of this.undelivered) if (!this.forward(url)) return;
  }

  private forward(url: string): boolean {
    const sent = this.options.sendToAgent({ event: "mcp.oauth.callback", payload: { url } });
    if (sent) this.undelivered.delete(url);
    else this.undelivered.add(url);
    return sent;
  }
}

export function isMcpLink(url: string): boolean {
  const link = URL.canParse(url) ? new URL(url) : undefined;
  return link?.protocol === `${DEEP_LINK_SCHEME}:` && link.host === "mcp";
}
