import type { ControlErrorCode } from "@korvane/protocol";
import { ControlRefusal, type ResourceHandlers } from "../../ground/control/ControlPlane.ts";
import { wordingFor } from "../../ground/model/wording.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import { explain, McpFailure, type McpFailureCode } from "./McpFailure.ts";
import type { McpServers } from "./McpServers.ts";

const REFUSALS: Partial<Record<McpFailureCode, ControlErrorCode>> = {
  MCP_SERVER_NOT_FOUND: "NOT_FOUND",
  MCP_CONFIGURATION_INVALID: "INVALID_PARAMS",
};

/** What a page sends is the user's own doing, so nothing here asks for approval. A refusal begins with its MCP code. */
export function mcpHandlers(servers: McpServers, store: CompanyStore): ResourceHandlers<"mcp"> {
  function answering<Answer>(serve: () => Answer): Answer {
    try {
      return serve();
    } catch (error) {
      if (!(error instanceof McpFailure)) throw error;
      const message = explain(error, wordingFor(store.preferences.read().uiLocale));
      throw new ControlRefusal(REFUSALS[error.code] ?? "INVALID_STATE", message);
    }
  }
  // The action is part of what was asked: two of them may have the very same params.
  const as = <Params>(action: string, params: Params) => ({ ...params, action });
  return {
    list: (paging) => servers.list(paging),
    get: ({ serverId }) => answering(() => servers.status(serverId)),
    create: (params) => answering(() => servers.create(as("create", params), params)),
    update: (params) => ({
      serverId: params.serverId,
      operation: answering(() => servers.change(as("update", params), "configure", params)),
    }),
    setEnabled: (params) => ({
      serverId: params.serverId,
      operation: answering(() => servers.change(as("setEnabled", params), "set_enabled", params)),
    }),
    refresh: (params) => ({
      serverId: params.serverId,
      operation: answering(() => servers.refresh(as("refresh", params))),
    }),
    delete: (params) => ({
      serverId: params.serverId,
      operation: answering(() => servers.delete(as("delete", params))),
    }),
  };
}
