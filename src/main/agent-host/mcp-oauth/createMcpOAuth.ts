/*
 * Ties the broker and the listener together: the broker has the listener started before it opens
 * an authorization page, and the listener gives the callback it takes to the broker. The caller
 * gets the broker's entry points and `close`; the asynchronous ones log their failures, so they
 * need no catch.
 */
import { MCP_OAUTH_LOOPBACK_REDIRECT_URL } from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { McpOAuthLoopbackListener } from "./McpOAuthLoopbackListener.ts";
import { McpOAuthRedirectBroker, type McpOAuthRedirectBrokerOptions } from "./McpOAuthRedirectBroker.ts";

/** The broker with its listener. Failures are logged by name only: their messages may quote an address. */
export function createMcpOAuth(options: Omit<McpOAuthRedirectBrokerOptions, "ensureCallbackListener">, log: Logger) {
  const listener = new McpOAuthLoopbackListener({
    onCallback(url) {
      // `broker` is declared further down, which works because this runs only after the broker had
      // the listener started. False in the log means the callback waits for the agent.
      log.info("[mcp-oauth] loopback callback received", { forwarded: broker.handleLoopbackCallback(url) });
    },
  });
  const broker: McpOAuthRedirectBroker = new McpOAuthRedirectBroker({
    ...options,
    async ensureCallbackListener() {
      await listener.ensureListening();
      log.info("[mcp-oauth] loopback callback listener ready", { redirectUrl: MCP_OAUTH_LOOPBACK_REDIRECT_URL });
    },
  });
  return {
    handleDeepLink: (url: string) => broker.handleDeepLink(url),
    flushPendingCallbacks: () => broker.flushPendingCallbacks(),
    handleAgentMessage: (message: unknown) =>
      broker.handleAgentMessage(message).catch((error) => {
        log.error("[main] failed to handle MCP OAuth navigation request", summarizeError(error));
      }),
    close: () =>
      listener.close().catch((error) => {
        log.warn("[mcp-oauth] failed to close loopback callback listener", summarizeError(error));
      }),
  };
}
