/*
 * Keeps the preference in one of two places: in local state while there is no session, or in the
 * cached session detail once there is one. `change` writes to the agent first and to the cache
 * only after its answer, so the value shown for a session is never ahead of what was stored. The
 * progress of a save is kept per scope, apart from the value.
 */
import type { AuthorizationPreference } from "@korvane/protocol";
import { useQueryClient } from "@tanstack/react-query";
import { useState } from "react";
import { createStore, useStore } from "zustand";
import { chatQueryKeys } from "../../../runtime/queries/chatQueryKeys.ts";
import { useChatSessionDetail } from "../../../runtime/queries/sessionQueries.ts";
import { invalidateSnapshot } from "../../../runtime/queries/useChatSnapshot.ts";
import type { ChatTransport } from "../../../runtime/transport/ChatTransport.ts";
import type { SessionDetail } from "../../../runtime/transport/normalizeSessionDetail.ts";

export type AuthorizationPreferenceHandle = ReturnType<typeof useAuthorizationPreference>;

/** Whether the agent asks before it writes. A session stores that; a new one carries it with its first message. */
export function useAuthorizationPreference(
  transport: ChatTransport,
  sessionId: string | null | undefined,
  scopeKey: string,
  initialValue: AuthorizationPreference = "request_approval",
) {
  const queryClient = useQueryClient();
  const save = transport.setAuthorizationPreference;
  const detail = useChatSessionDetail(transport, sessionId, { enabled: save !== undefined });
  const [local, setLocal] = useState({ scopeKey, value: initialValue });
  // Setting state during render makes React start over at once, so a new scope never shows the
  // choice of the former one.
  if (local.scopeKey !== scopeKey) setLocal({ scopeKey, value: initialValue });
  // `change` reads this store directly, so a second call from the same render already sees
  // "pending" and returns. A save that ends after the scope has changed is noted under its old
  // key.
  const [saves] = useState(() => createStore<Record<string, "pending" | "saved" | "failed">>(() => ({})));
  const saveState = useStore(saves, (all) => all[scopeKey]);

  // A refetch that fails keeps the earlier data, so the picker stays usable although `error` is
  // set.
  const ready = !sessionId || detail.data !== undefined;
  const value = sessionId ? (detail.data?.authorizationPreference ?? "request_approval") : local.value;

  async function change(preference: AuthorizationPreference): Promise<void> {
    if (!save || !ready || preference === value || saves.getState()[scopeKey] === "pending") return;
    if (!sessionId) return setLocal({ scopeKey, value: preference });
    saves.setState({ [scopeKey]: "pending" });
    try {
      const authorizationPreference = await save(sessionId, preference);
      const queryKey = chatQueryKeys.session(sessionId);
      // A read that began before the save could otherwise land later and put the old preference
      // back.
      await queryClient.cancelQueries({ queryKey, exact: true });
      queryClient.setQueryData<SessionDetail>(queryKey, (cached) => cached && { ...cached, authorizationPreference });
      void invalidateSnapshot(queryClient, sessionId);
      saves.setState({ [scopeKey]: "saved" });
    } catch {
      saves.setState({ [scopeKey]: "failed" });
    }
  }

  return {
    value,
    ready,
    supported: save !== undefined,
    pending: saveState === "pending",
    error: saveState === "failed" || detail.isError,
    change,
    // Repeats only the read; a failed save is tried again by choosing again.
    retry: () => void detail.refetch(),
  };
}
