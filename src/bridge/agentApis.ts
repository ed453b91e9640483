/*
 * Assembles the objects through which a page reaches the agent. Control actions, chat and inbox
 * traffic go over the port through AgentPortClient, while configuration, retry and status notices
 * go through the main process by MainChannels, and the transport state comes from PortHandoff. The
 * dashboard actions share one helper that turns a control answer into a resolved value or a thrown
 * error; the board event beside them is a plain subscription on the client.
 */
import {
  type BoardChangedMessage,
  type ControlActionOf,
  type ControlAnswer,
  type ControlParams,
  type ControlResource,
  check,
  type InboxChangedMessage,
  type InboxPushMessage,
  ToolPresentationUpdatedMessage,
} from "@korvane/protocol";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import type { AgentPortClient } from "./AgentPortClient.ts";
import { createChatApi } from "./chatApi.ts";
import type { MainChannels } from "./mainChannels.ts";
import type { PortHandoff } from "./PortHandoff.ts";

export function createAgentApi(
  client: AgentPortClient,
  handoff: PortHandoff,
  { request, listen }: MainChannels,
  log: Logger,
) {
  // PortHandoff's functions are arrow function properties, so they keep their object when handed
  // out bare like this. Turned into ordinary methods there, they would lose it.
  return {
    getPortHealth: client.getPortHealth,
    onPortHealthChanged: client.onPortHealthChanged,
    getTransportState: handoff.getTransportState,
    onTransportStateChanged: handoff.onTransportStateChanged,
    reconnectPort: handoff.reconnectPort,
    inbox: {
      // The listener gets the two fields as separate arguments, whereas onInboxChanged passes its
      // message whole.
      onNewMessages: (listener: (messages: InboxPushMessage["messages"], unreadCount: number) => void) =>
        client.onTypedEvent("inbox-push", ({ messages, unreadCount }) => listener(messages, unreadCount)),
      setFocusedSession: (sessionId: string | null): void =>
        client.sendOneWay({ type: "inbox-set-focused-session", sessionId }),
    },
    control: client.dispatch,
    onToolPresentationUpdated: (listener: (message: ToolPresentationUpdatedMessage) => void) =>
      client.onTypedEvent("tool-presentation.updated", (message) => {
        // The event is checked against the schema at run time, and one that does not fit is
        // dropped without calling the listener.
        const update = check(ToolPresentationUpdatedMessage, message);
        if (update.ok) listener(update.value);
      }),
    studio: { syncModel: request(IpcChannels.STUDIO_SYNC_MODEL) },
    http: { getConfig: request(IpcChannels.AGENT_HTTP_CONFIG) },
    chat: createChatApi(client, handoff.getGeneration, log),
    onInboxChanged: (listener: (message: InboxChangedMessage) => void) =>
      client.onTypedEvent("inbox-changed", listener),
    onDegraded: listen(IpcChannels.AGENT_DEGRADED),
    onTrouble: listen(IpcChannels.AGENT_TROUBLE),
    retry: request(IpcChannels.AGENT_RETRY),
    onContextReady: listen(IpcChannels.AGENT_CONTEXT_READY),
    onSkillSyncEvent: listen(IpcChannels.AGENT_SKILL_SYNC),
    onPluginEvent: listen(IpcChannels.AGENT_PLUGIN_EVENT),
    onGatewayEvent: listen(IpcChannels.AGENT_GATEWAY),
    getContextState: request(IpcChannels.AGENT_STATE),
  };
}

/** The analysis boards: control actions that resolve with their data, and fail with the agent's message and code. */
export function createDashboardApis(client: AgentPortClient) {
  // Binds resource and action first, so that the compiler can derive the parameter and answer
  // types from the pair. Nothing is dispatched until the returned function is called.
  const control =
    <Resource extends ControlResource, Action extends ControlActionOf<Resource>>(resource: Resource, action: Action) =>
    async (params: ControlParams<Resource, Action>): Promise<ControlAnswer<Resource, Action>> => {
      const response = await client.dispatch({ resource, action, params });
      // A refusal arrives as an ordinary response with ok false. It becomes an exception with the
      // code as an extra property, so callers can branch on that rather than on the text. If
      // dispatch itself rejects, that error passes through unchanged.
      if (!response.ok) throw Object.assign(new Error(response.error.message), { code: response.error.code });
      return response.data;
    };

  return {
    dashboardTreeAPI: {
      // Wrapped so that callers pass nothing while the action still gets an empty params object.
      getSnapshot: () => control("boardTree", "getSnapshot")({}),
      getRecentOpenNodes: (params: ControlParams<"boardTree", "getRecentOpenNodes"> = {}) =>
        control("boardTree", "getRecentOpenNodes")(params),
      getNodeDetail: control("boardTree", "getNodeDetail"),
      searchNodes: control("boardTree", "searchNodes"),
      openNode: control("boardTree", "openNode"),
      createNode: control("boardTree", "createNode"),
      renameNode: control("boardTree", "renameNode"),
      moveNode: control("boardTree", "moveNode"),
      deleteNode: control("boardTree", "deleteNode"),
      onBoardChanged: (listener: (message: BoardChangedMessage) => void) =>
        client.onTypedEvent("board-changed", listener),
    },
    dashboardInstallAPI: {
      listTemplates: () => control("boardTemplate", "list")({}),
      getSourceInfo: control("boardInstall", "getSourceInfo"),
      installDashboard: control("boardInstall", "installDashboard"),
      startBatchInstall: control("boardInstall", "startBatchInstall"),
      getBatchInstallStatus: control("boardInstall", "getBatchInstallStatus"),
    },
  };
}
