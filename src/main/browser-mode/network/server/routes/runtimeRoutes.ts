import { nonEmptyText, openRecord, type PluginStatusItem, targetFromStoreId } from "@korvane/protocol";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { json, OK, Refusal } from "../answers.ts";
import type { BrowserServerParts } from "../BrowserServerParts.ts";
import type { Registered } from "../Registrations.ts";
import { get, post } from "../Route.ts";

const CloseRequest = openRecord({ storeId: nonEmptyText });
const STREAM_HEADERS = { "Content-Type": "text/event-stream", Connection: "keep-alive" };

/** What the extension asks about the browser that it runs in, and the request to close that. */
export function runtimeRoutes({ logBrowserMode }: BrowserServerParts, registered: Registered) {
  const { handlers, states, managedPluginRunProviders } = registered;

  async function closeRuntime(storeId: string): Promise<void> {
    if (!handlers.closeStore) {
      const message = "[korvane][native-lifecycle] close runtime request ignored because no handler is registered";
      return logBrowserMode("warn", message, { storeId });
    }
    try {
      await handlers.closeStore(storeId);
    } catch (error) {
      const details = { runtimeKind: targetFromStoreId(storeId).kind, errorName: summarizeError(error).errorName };
      logBrowserMode("error", "[browser-lifecycle] browser server close handler failed", details);
    }
  }

  return {
    state: get((request) => json({ state: states.get(request.param("storeId")) })),

    stateStream: get((request) => {
      const storeId = request.param("storeId");
      return { status: 200, headers: STREAM_HEADERS, body: (stream) => states.follow(storeId, stream) };
    }),

    chatConfig: get((request) => {
      // The agent's token is not for other programs, which name no origin.
      if (!request.header("origin")) throw new Refusal(403, "korvane extension origin required");
      const { chatConfig, uiLocale } = registered;
      const details = { ready: Boolean(chatConfig), chatServerPort: chatConfig?.chatServerPort ?? null };
      logBrowserMode("log", "[browser-server] /chat-config", details);
      if (!chatConfig) throw new Refusal(503, "agent not ready");
      return json({ ...chatConfig, uiLocale });
    }),

    managedPlugins: get((request) => {
      const [storeId] = request.requireParams("storeId");
      const results = managedPluginRunProviders.get(storeId)?.()?.results ?? [];
      const plugins = results.map(
        ({ displayName, version, extensionId, status, code }): PluginStatusItem => ({
          name: displayName,
          version: version ?? null,
          extensionId: extensionId ?? null,
          status,
          errorCode: code ?? null,
        }),
      );
      return json({ plugins });
    }),

    closeStore: post(async (request) => {
      const { storeId } = await request.readRecord(CloseRequest, "storeId required", "invalid body");
      const details = { storeId, hasHandler: Boolean(handlers.closeStore) };
      logBrowserMode("log", "[korvane][native-lifecycle] browser server received close runtime request", details);
      // The answer goes out first: whoever asked is about to be closed.
      setImmediate(closeRuntime, storeId);
      return OK;
    }),
  };
}
