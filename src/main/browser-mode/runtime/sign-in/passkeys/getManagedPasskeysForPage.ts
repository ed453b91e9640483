import { isRelyingPartyOf, type ManagedPasskey, normalizeCredentialId } from "@korvane/protocol";
import type { OpenStore } from "../../stores/OpenStore.ts";

export interface PasskeySelection {
  selectedCredentialId?: string;
  rpId?: string;
}

/** The plain browser has no store, and so no passkeys. */
export function getManagedPasskeysForPage(
  store: Pick<OpenStore, "storeId" | "session"> | undefined,
  host: string,
  { selectedCredentialId, rpId }: PasskeySelection,
): ManagedPasskey[] {
  if (!store) return [];
  const selectedId = selectedCredentialId && normalizeCredentialId(selectedCredentialId);
  return store.session.passkeys.filter(
    (passkey) =>
      passkey.storeId === store.storeId &&
      (rpId ? passkey.rpId.toLowerCase() === rpId.toLowerCase() : isRelyingPartyOf(passkey.rpId, host)) &&
      (!selectedId || normalizeCredentialId(passkey.credentialId) === selectedId),
  );
}
