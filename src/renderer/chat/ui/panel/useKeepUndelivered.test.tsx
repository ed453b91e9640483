/*
 * Mounts the hook on a visit with one message in its outbox and checks under which draft key, if
 * any, that message's text is stored. A helper builds the signed-in page, an in-memory draft
 * table, a played transport, a runtime and an outbox anew for each test, and returns handles that
 * type, freeze, refuse, hear the agent or unmount. These act on the hook through its props or
 * through transport events, and what it puts into the draft store is read back from the table
 * after a flush.
 */
import { makeEnvelope, REQUEST_ID, SESSION_ID } from "@korvane/protocol/testing";
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, renderHook } from "@testing-library/react";
import type { ReactNode } from "react";
import { expect, test, vi } from "vitest";
import { ACME, BETA, beSignedIn, scriptPage } from "../../../shell/scriptedPage.fixture.tsx";
import { useAssistantPanelStore } from "../../../workbench/assistant/useAssistantPanelStore.ts";
import { ChatProvider } from "../../runtime/ChatProvider.tsx";
import { ChatRuntimeProvider } from "../../runtime/ChatRuntimeProvider.tsx";
import { ChatRuntimeRegistry } from "../../runtime/registry/ChatRuntimeRegistry.ts";
import { createPlayedTransport } from "../../runtime/registry/playedTransport.fixture.ts";
import { Outbox } from "../../runtime/requests/Outbox.ts";
import type { ChatSessionContext } from "../../runtime/session/useChatConnection.ts";
import type { ChatTransport } from "../../runtime/transport/ChatTransport.ts";
import { getComposerDraftStore } from "../composer/drafts/getComposerDraftStore.ts";
import { useVisitDraft } from "../composer/drafts/useVisitDraft.ts";
import { useKeepUndelivered } from "./useKeepUndelivered.ts";

/** A visit that has just sent "Restock". `saved` is the text that its session's draft has in the main process. */
function showVisit() {
  scriptPage();
  beSignedIn(ACME);
  const rows = new Map<string, string>();
  // The table holds bare text, so loading wraps it in a draft again; a key without a row loads as
  // null.
  const inVersion2 = (text?: string) => (text ? { version: 2, text } : null);
  vi.stubGlobal("chatComposerDraftAPI", {
    load: async ({ draftKey }: { draftKey: string }) => inVersion2(rows.get(draftKey)),
    save: async ({ draftKey, draft }: { draftKey: string; draft: { text: string } }) => rows.set(draftKey, draft.text),
    clear: async ({ draftKey }: { draftKey: string }) => rows.delete(draftKey),
  });

  const transport = { ...createPlayedTransport(), onChatResync: () => () => {} };
  const runtime = new ChatRuntimeRegistry(transport).getOrCreateSessionRuntime(SESSION_ID);
  const outbox = new Outbox();
  // The hook reads a refusal from the outbox and not from the error event, so the outbox has to be
  // told, and this listener is registered before the hook mounts.
  runtime.events.onChatError((refusal) => outbox.noteRefusal(refusal));
  // The `clientMessageId` matters: without one, or with a `requestKind`, the hook takes the
  // payload for something that isn't the user's own text and saves nothing.
  outbox.current = { requestId: REQUEST_ID, payload: { text: "Restock", data: {}, clientMessageId: "msg" } };
  // An unrefused message counts as unheard only while the runtime's active request has this same
  // id.
  runtime.claimPendingRequest(REQUEST_ID);

  const context = { runtime, pendingRequestRef: outbox } as ChatSessionContext;
  const draftKey = `session:${SESSION_ID}` as const;
  const queryClient = new QueryClient();
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={queryClient}>
      <ChatProvider transport={transport as Partial<ChatTransport> as ChatTransport} revealLocalFile={() => {}}>
        <ChatRuntimeProvider>{children}</ChatRuntimeProvider>
      </ChatProvider>
    </QueryClientProvider>
  );
  const showComposer = (isFrozen: boolean) => {
    // Key and `outliveSession` come from the real draft hook; only `isFrozen` is replaced, so that
    // a test can switch it by rerendering.
    const draft = useVisitDraft(SESSION_ID, ACME);
    useKeepUndelivered(context, { ...draft, isFrozen });
    return draft;
  };
  const { result, rerender, unmount } = renderHook(showComposer, { wrapper, initialProps: false });
  const saved = async (key: string = draftKey) => {
    // Writes may still be queued in the store, so they are flushed before the table is read.
    await getComposerDraftStore()?.flushAll();
    return rows.get(key);
  };
  return {
    saved,
    rows,
    type: (text: string) => act(() => result.current.onDraftChange({ text, data: {} })),
    unmount,
    freeze: rerender,
    hear: () =>
      act(() => transport.deliver(makeEnvelope({ type: "TEXT_MESSAGE_START", messageId: "m", role: "assistant" }))),
    refuse: (code = "AGENT_EXIT") => {
      const error = { code, message: "Gone", retryable: false };
      act(() => transport.deliver({ type: "chat-error", requestId: REQUEST_ID, error }));
    },
  };
}

test("a message on its way is saved only when the page is about to end, and until the agent is heard on it", async () => {
  const { saved, freeze, hear } = showVisit();
  expect(await saved()).toBeUndefined();
  freeze(true);
  expect(await saved()).toBe("Restock");
  freeze(false);
  expect(await saved()).toBeUndefined();
  // Frozen again first, so that the empty result below is owed to the agent's event and not to the
  // thaw.
  freeze(true);
  hear();
  expect(await saved()).toBeUndefined();
});

test.each(["ends", "ends with a switch of company"])(
  "a refused message is saved at once, also when its visit %s",
  async (how) => {
    const { saved, refuse, unmount } = showVisit();
    refuse();
    expect(await saved()).toBe("Restock");
    // The scope taken at mount no longer matches by the time the hook is cleaned up, and the
    // stored text must survive that.
    if (how !== "ends") act(() => beSignedIn(BETA));
    unmount();
    expect(await saved()).toBe("Restock");
  },
);

// The two cases take different paths: a refusal before the end is seen by the mounted hook, which
// moves the draft on unmount, while one after it reaches only the listener that the cleanup leaves
// behind.
test.each(["before", "after"])(
  "a message to a session that is gone lands in the composer on show, refused %s its visit's end",
  async (when) => {
    const { saved, refuse, unmount } = showVisit();
    if (when === "before") refuse("SESSION_NOT_FOUND");
    // Set before the unmount, because the cleanup looks up the composer on show. Were the lost
    // session still selected, the text would go to the "new" key instead.
    useAssistantPanelStore.setState({ selectedSessionId: "other" });
    unmount();
    if (when === "after") refuse("SESSION_NOT_FOUND");
    expect([await saved("session:other"), await saved()]).toEqual(["Restock", undefined]);
  },
);

test("what stands in the composer of a session that is gone is kept for a new one, should the page end", async () => {
  const { saved, rows, refuse, type } = showVisit();
  type("And");
  refuse("SESSION_NOT_FOUND");
  // The dead session's key is empty, as its draft has moved to a key of its own.
  expect(await saved()).toBeUndefined();
  type("And then");
  await saved();
  // One row remains: the refused message in front, a blank line, then the typed text, in which
  // "And then" has replaced "And".
  expect([...rows]).toEqual([[expect.stringMatching(/^pending:/), "Restock\n\nAnd then"]]);
});
