/*
 * Lets components follow the browser's connection state: React reads isOnline as the snapshot and
 * reads it again whenever an online or offline event calls the listener, until the returned
 * cleanup removes both.
 */
import { useSyncExternalStore } from "react";

export function useOnlineStatus(): boolean {
  return useSyncExternalStore(onDidChangeOnlineStatus, isOnline);
}

/** True also when the platform can't tell. */
export function isOnline(): boolean {
  return navigator.onLine !== false;
}

function onDidChangeOnlineStatus(listener: () => void): () => void {
  addEventListener("online", listener);
  addEventListener("offline", listener);
  return () => {
    removeEventListener("online", listener);
    removeEventListener("offline", listener);
  };
}
