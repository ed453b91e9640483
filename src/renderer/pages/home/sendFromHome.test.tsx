/*
 * Sends from the home page through the real draft and panel stores, with only the bridge globals
 * and the toast replaced. The first test covers refusals, the second the hold that a sent message
 * keeps on the drafts. The stores are shared by both, so the first must leave nothing pending.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getComposerDraftStore } from "../../chat/ui/composer/drafts/getComposerDraftStore.ts";
import { getAppState, useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { useAssistantPanelStore } from "../../workbench/assistant/useAssistantPanelStore.ts";
import { sendFromHome } from "./sendFromHome.ts";

const scope = { accountId: "a1", companyId: "c1" };
const payload = { text: "Count the lamps", data: {} };
/**
 * Reads the state anew on each call, since an earlier snapshot wouldn't show later changes.
 */
const panel = () => useAssistantPanelStore.getState();

beforeEach(() => {
  for (const name of ["authAPI", "desktopAPI", "chatComposerDraftAPI"]) vi.stubGlobal(name, {});
  useAppStateStore.getState().setSession({ ...getAppState().session, authenticated: true, ...scope });
  vi.spyOn(toast, "warning").mockImplementation(vi.fn());
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test("frozen drafts and another company refuse the message aloud, and leave no hold behind", async () => {
  const thaw = getComposerDraftStore()?.freeze();
  expect(() => sendFromHome(payload, scope)).toThrow(expect.objectContaining({ code: "DRAFTS_FROZEN" }));
  thaw?.();
  // The session is in company c1, so a message written for c2 fails the context check.
  expect(() => sendFromHome(payload, { ...scope, companyId: "c2" })).toThrow("Chat context changed");
  expect(toast.warning).toHaveBeenCalledTimes(2);
  expect(panel().pendingInput).toBeNull();
  // A hold left behind by a refused send would keep this from resolving.
  await getComposerDraftStore()?.flushAll();
});

test("saving the drafts for a quit waits until the agent has named the session", async () => {
  sendFromHome(payload, scope);
  expect(panel().pendingInput).toMatchObject({ dispatch: "send", payload });
  const saved = getComposerDraftStore()?.flushAll();
  // A timer of 0 ms wins the race while the save is still pending. Once the save is done, its
  // `undefined` wins.
  const outcome = () => Promise.race([saved, new Promise((resolve) => setTimeout(resolve, 0, "waiting"))]);
  Object.assign(panel().pendingInput ?? {}, { isTaken: true });
  panel().consumePendingInput();
  expect(await outcome()).toBe("waiting");
  // The key must be that of the visit that sent the message, or the hold isn't released.
  panel().syncResolvedSessionId("s1", panel().newSessionKey);
  expect(await outcome()).toBeUndefined();
});
