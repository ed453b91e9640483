/*
 * React Query mutations that rename, archive, unarchive and delete a session. Each pairs a
 * transport call with a function that gives a listed session its new form, or undefined when it
 * should leave the list. Sessions with another id come back as the same object.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import type { ChatTransport } from "../transport/ChatTransport.ts";
import { createOptimisticSessionListMutation } from "./createOptimisticSessionListMutation.ts";
import { invalidateSnapshot } from "./useChatSnapshot.ts";

interface OfSession {
  sessionId: string;
}

export function useRenameSessionMutation(transport: ChatTransport) {
  return useMutation(
    createOptimisticSessionListMutation<OfSession & { title: string }>(
      ({ sessionId, title }) => transport.updateSessionTitle(sessionId, title),
      ({ sessionId, title }) =>
        (session) =>
          session.sessionId === sessionId ? { ...session, title } : session,
    ),
  );
}

export function useArchiveSessionMutation(transport: ChatTransport) {
  // The method is handed over without its transport, so it must not rely on `this`.
  return useArchivedMutation(transport.archiveSession, true);
}

export function useUnarchiveSessionMutation(transport: ChatTransport) {
  return useArchivedMutation(transport.unarchiveSession, false);
}

export function useDeleteSessionMutation(transport: ChatTransport) {
  return useMutation(
    createOptimisticSessionListMutation<OfSession>(
      ({ sessionId }) => transport.deleteSession(sessionId),
      ({ sessionId }) =>
        (session) =>
          session.sessionId === sessionId ? undefined : session,
    ),
  );
}

function useArchivedMutation(action: (sessionId: string) => Promise<void>, archived: boolean) {
  const queryClient = useQueryClient();
  return useMutation(
    createOptimisticSessionListMutation<OfSession>(
      // The session's open composer reads `archived` from the snapshot.
      ({ sessionId }) => action(sessionId).finally(() => void invalidateSnapshot(queryClient, sessionId)),
      ({ sessionId }) =>
        (session, filters) => {
          if (session.sessionId !== sessionId) return session;
          // A list without an archived filter keeps the session and only sets its flag. Otherwise
          // the filter must match the new value: archiving under a filter of false compares false
          // with true, so the session leaves that list.
          return (filters.archived ?? archived) === archived ? { ...session, archived } : undefined;
        },
    ),
  );
}
