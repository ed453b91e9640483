import { nonBlankText, openRecord } from "../checkKit.ts";
import * as z from "../z.ts";

/** A passkey that the browser-management service keeps for a store, private key included. */
export const ManagedPasskey = openRecord({
  rpId: nonBlankText,
  storeId: nonBlankText,
  pageId: nonBlankText,
  credentialId: nonBlankText,
  privateKey: nonBlankText,
  privateKeyFormat: z.literal("PKCS#8 Base64"),
  authenticatorName: nonBlankText,
});
export type ManagedPasskey = z.infer<typeof ManagedPasskey>;
