/*
 * Writes the script of one demo run as a list of delays and event makers, without starting any
 * timer itself. The reply is streamed first, then the tool call if the input asks for one, and
 * RUN_FINISHED closes the list because the player drops its run on that event.
 */
import type { ChatRunEventBody } from "@korvane/protocol";

const CHUNK_SIZE = 6;
/**
 * Equals the delays between the start and the end of the call in toolDemo, 60 + 320; change them
 * together.
 */
const TOOL_MS = 380;
const REPLY = `Hello! This is a streaming reply from \`MockChatTransport\`.

It tests streaming Markdown without a backend:

- text is rendered token by token
- incomplete Markdown stays **stable** while it streams
- lists hold \`inline code\`, and fenced blocks follow

\`\`\`ts
const acos = spend / sales;
\`\`\`

Include the word *tool* in a message to see the tool-call demo.`;

/** The delay counts from the step before. An event is made when it is due, for its times. */
export type DemoStep = [delayMs: number, event: () => ChatRunEventBody];

/**
 * The tool pattern ignores case and matches inside words, so "Toolbox" starts the tool demo too.
 */
export function demoRun(sessionId: string, turnNumber: number, input: string): DemoStep[] {
  const run = { runId: sessionId, threadId: sessionId, provider: "mock", model: "mock-1" };
  const messageId = `${sessionId}:assistant:${turnNumber}`;
  const chunks = Array.from({ length: Math.ceil(REPLY.length / CHUNK_SIZE) }, (_, index): DemoStep => {
    // Each chunk carries the text so far and its own new piece: index 2 has characters 0 to 17 as
    // content and 12 to 17 as delta.
    const content = REPLY.slice(0, (index + 1) * CHUNK_SIZE);
    return [45, () => ({ type: "TEXT_MESSAGE_CONTENT", messageId, delta: content.slice(index * CHUNK_SIZE), content })];
  });
  return [
    [120, () => ({ type: "RUN_STARTED", ...run, agentId: "mock-agent" })],
    [80, () => ({ type: "TEXT_MESSAGE_START", messageId, role: "assistant" })],
    ...chunks,
    [40, () => ({ type: "TEXT_MESSAGE_END", messageId })],
    ...(/tool|工具/i.test(input) ? toolDemo(`${sessionId}:tool:${turnNumber}`) : []),
    [140, () => ({ type: "RUN_FINISHED", ...run, content: REPLY })],
  ];
}

function toolDemo(toolCallId: string): DemoStep[] {
  const now = () => new Date().toISOString();
  const content = "Mock tool finished: 3 results found.";
  return [
    [
      150,
      () => ({ type: "TOOL_CALL_START", toolCallId, toolCallName: "mock_search", status: "running", startedAt: now() }),
    ],
    [60, () => ({ type: "TOOL_CALL_ARGS", toolCallId, delta: JSON.stringify({ q: "acos" }) })],
    [320, () => ({ type: "TOOL_CALL_END", toolCallId, status: "succeeded", endedAt: now(), durationMs: TOOL_MS })],
    [20, () => ({ type: "TOOL_CALL_RESULT", messageId: `${toolCallId}:result`, toolCallId, role: "tool", content })],
  ];
}
