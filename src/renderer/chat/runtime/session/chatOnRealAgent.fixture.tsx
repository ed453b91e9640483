import type { TestAgent, TestAgentOptions } from "@korvane/agent-core/testing";
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { type ReactNode, useLayoutEffect } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { AgentPortClient } from "../../../../bridge/AgentPortClient.ts";
import { createChatApi } from "../../../../bridge/chatApi.ts";
import type { ChatTelemetryEvent } from "../../chatTelemetry.ts";
import { ChatProvider, useChatTransport } from "../ChatProvider.tsx";
import { ChatRuntimeProvider } from "../ChatRuntimeProvider.tsx";
import type { UiMessage } from "../messages/UiMessage.ts";
import { startRealAgent } from "../registry/realAgent.fixture.ts";
import { AgentChatTransport } from "../transport/AgentChatTransport.ts";
import type { ChatTransport } from "../transport/ChatTransport.ts";
import { type Chat, ChatClientProvider } from "./ChatClientProvider.tsx";
import type { SelectedModel } from "./ChatSendController.ts";
import { type ChatSession, useChatSession } from "./useChatSession.ts";
import { type ChatSessionView, useChatSessionView } from "./useChatSessionView.ts";

export const patiently = { timeout: 15_000, interval: 5 };

/** The agent itself, with faults allowed. `openWindow` gives a page on it: bridge, transport, providers and hooks. */
export async function startChatAgent(options: Partial<TestAgentOptions> = {}) {
  const { agent, window: elsewhere } = await startRealAgent({ faults: "1", bearerToken: "secret", ...options });
  let windowId = 1;
  return { agent, elsewhere, openWindow: () => openChatWindow(connectTo(agent, ++windowId)) };
}

function connectTo(agent: TestAgent, windowId: number): ChatTransport {
  const log = createRecordingLogger();
  const client = new AgentPortClient(log);
  client.setPort(agent.openPort(windowId).port);
  const chat = createChatApi(client, () => 1, log);
  return new AgentChatTransport(chat, client.dispatch);
}

export type ChatWindow = ReturnType<typeof openChatWindow>;

export function openChatWindow(transport: ChatTransport) {
  for (const level of ["debug", "info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // What is under test changes by itself, frame by frame.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", false);
  const queryClient = new QueryClient();
  const root = createRoot(document.createElement("div"));
  onTestFinished(() => root.unmount());
  const render = (children: ReactNode) =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <ChatProvider transport={transport} revealLocalFile={() => {}}>
          <ChatRuntimeProvider>{children}</ChatRuntimeProvider>
        </ChatProvider>
      </QueryClientProvider>,
    );

  let visit: Visit = { key: 0, model: {}, drawn: [], tracked: [] };
  function view(): ChatSessionView {
    const last = visit.drawn.at(-1);
    if (!last) throw new Error("The conversation isn't shown");
    return last;
  }
  return {
    transport,
    queryClient,
    view,
    visit: () => visit,
    shown: () => shownOf(view().messages),
    /** A session, or a new chat, in place of the one before. */
    async show(sessionId?: string, model: SelectedModel = { modelRef: "auto" }) {
      visit = { key: visit.key + 1, model, drawn: [], tracked: [] };
      render(<Loader key={visit.key} sessionId={sessionId} visit={visit} />);
      await vi.waitFor(view, patiently);
    },
    send: (text: string, fields = {}) => view().send({ text, data: {}, modelRef: "auto", ...fields }),
    until: (fields: Partial<Record<keyof ChatSessionView, unknown>>) =>
      expect.poll(view, patiently).toMatchObject(fields),
  };
}

interface Visit {
  key: number;
  model: SelectedModel;
  /** Every view that was on screen. */
  drawn: ChatSessionView[];
  tracked: ChatTelemetryEvent[];
  session?: ChatSession;
  chat?: Chat;
}

function Loader({ sessionId, visit }: { sessionId?: string; visit: Visit }) {
  const session = useChatSession({ transport: useChatTransport(), sessionId, restoreActiveSession: true });
  visit.session = session;
  if (session.isLoading || session.error) return null;
  const { runtimeKey, snapshot, connection, live } = session;
  return (
    <ChatClientProvider clientKey={runtimeKey} {...{ snapshot, connection, live }}>
      {(chat) => <Conversation {...{ chat, session, visit }} />}
    </ChatClientProvider>
  );
}

function Conversation({ chat, session, visit }: { chat: Chat; session: ChatSession; visit: Visit }) {
  const telemetry = { track: (event: ChatTelemetryEvent) => void visit.tracked.push(event) };
  const view = useChatSessionView(useChatTransport(), chat, session.context, visit.model, telemetry);
  useLayoutEffect(() => {
    visit.chat = chat;
    visit.drawn.push(view);
  });
  return null;
}

/** What the messages say, whether they were streamed or stored. Compactions are the runtime's. */
export function shownOf(messages: readonly UiMessage[]) {
  const shown = messages.map(({ id, role, parts }) => ({
    id,
    role,
    parts: parts.flatMap((part): string | unknown[] => {
      if (part.type === "text") return part.content;
      if (part.type === "thinking") return `(${part.content})`;
      if (part.type === "tool-call") return [[part.toolCallId, part.toolName, part.arguments, part.status]];
      if (part.type === "action-approval") return [[part.partId, part.authorizationStatus, part.toolExecutionStatus]];
      if (part.type !== "tool-result") return [];
      return [[part.toolCallId, part.toolName, part.ok, part.output, part.displayContent, part.errorText]];
    }),
  }));
  return shown.filter(({ parts }) => parts.length > 0);
}
