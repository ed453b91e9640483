/** What a page's passkey call needs of the application. The page can send these itself, so none is trusted. */
export type PasskeyStep =
  | { name: "before-create"; rpId: string; userName: string }
  | { name: "created"; rpId: string; userName: string; credentialId: string }
  | { name: "before-get"; rpId: string; allowedCredentialIds: string[] };

/** Between the page's world and the content script's. Both events bear `{ id, ... }` as JSON. */
export const PASSKEY_STEP_EVENT = "kv-passkey-step";
export const PASSKEY_ANSWER_EVENT = "kv-passkey-answer";
