/*
 * Defines the request with which a page may open a chat, and carries it out through the shell's
 * slots. The composer text is built first, then the chat is opened with the skill and that text. A
 * request with an analysis context goes to the session kept under its key, while one without
 * starts a new session. The log gets lengths and ids, not the prompt itself.
 */
import { nonBlankText, nonEmptyText, openRecord, z } from "@korvane/protocol";
import type { OpenChatOptions } from "../slots/ChatSlots.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import { BiAnalysisContext, biAnalysisSessionKey } from "./BiAnalysisContext.ts";
import { buildInjectedChatPrompt } from "./buildInjectedChatPrompt.ts";

/**
 * The limit of 2000 applies to the prompt as sent; the context that is appended to it later
 * doesn't count towards it.
 */
export const InjectedChatRequest = openRecord({
  version: z.literal(1),
  requestId: nonEmptyText,
  skillId: nonBlankText.max(128),
  prompt: nonBlankText.max(2000),
  analysisContext: BiAnalysisContext.optional(),
  openFilePicker: z.boolean().optional(),
});
export type InjectedChatRequest = z.infer<typeof InjectedChatRequest>;

/** Fills the composer with a console page's prompt. Sending it stays the user's act. */
export function openInjectedChat(request: InjectedChatRequest): void {
  const { requestId, skillId, prompt, analysisContext, openFilePicker } = request;
  const input = buildInjectedChatPrompt(request);
  console.info("[bi-chat-relay][desktop] opening injected chat", {
    requestId,
    skillId,
    promptLength: prompt.length,
    analysisContextLength: JSON.stringify(analysisContext)?.length ?? 0,
    inputLength: input.length,
    hasAnalysisContext: analysisContext !== undefined,
  });
  shellSlots().openChat({
    ...(analysisContext ? chooseSession(biAnalysisSessionKey(analysisContext)) : { newSession: true }),
    content: [
      { type: "skill", skillId },
      { type: "text", value: input },
    ],
    dispatch: "focus",
    ...(openFilePicker && { openFilePicker }),
  });
}

/**
 * Prefers the session stored for the key, then an empty new session already pending for it, and
 * only then starts another. Marking the key as pending is what lets the next request for the same
 * analysis find that empty session instead of opening a second one.
 */
function chooseSession(analysisSessionKey: string): OpenChatOptions {
  const panel = shellSlots().useAssistantPanelStore.getState();
  const sessionId = panel.getAnalysisSessionId(analysisSessionKey);
  if (sessionId) return { sessionId };
  // The key stays pending when the user picks another session, and that one must not get the board's prompt.
  const showsNewSession = panel.selectedSessionId === null && panel.resolvedNewSessionId === null;
  if (showsNewSession && panel.pendingAnalysisSessionKey === analysisSessionKey) return {};
  panel.markPendingAnalysisSession(analysisSessionKey);
  return { newSession: true, analysisSessionKey };
}
