import { checked, ManagedPasskey, nonBlankText, nonNegativeInteger, openRecord, z } from "@korvane/protocol";
import { type BrowserManagementClient, endpoint } from "./BrowserManagementClient.ts";
import { backendErrorMessage } from "./managementErrors.ts";

const OfStoreAccount = openRecord({
  shopId: nonBlankText,
  envId: nonBlankText,
  runtimeSessionId: nonBlankText,
  loginAccount: nonBlankText,
});

const PasskeyToStore = OfStoreAccount.extend({ passkey: ManagedPasskey });
export type PasskeyToStore = z.infer<typeof PasskeyToStore>;

const StoredPasskey = openRecord({
  passkeyId: nonBlankText,
  authenticatorName: nonBlankText,
  credentialId: nonBlankText,
  status: z.literal("managed"),
  createdAt: nonBlankText,
});
export type StoredPasskey = z.infer<typeof StoredPasskey>;

/** The passkeys that a login page still takes. */
const PasskeyValiditySnapshot = OfStoreAccount.extend({
  rpId: nonBlankText,
  validCredentialIds: z.array(nonBlankText),
});
export type PasskeyValiditySnapshot = z.infer<typeof PasskeyValiditySnapshot>;

const PasskeyValidityResult = openRecord({
  managedToInvalid: nonNegativeInteger,
  unknownCredentialCount: nonNegativeInteger,
});
export type PasskeyValidityResult = z.infer<typeof PasskeyValidityResult>;

export async function createManagedPasskey(
  client: BrowserManagementClient,
  input: PasskeyToStore,
): Promise<StoredPasskey> {
  const { shopId, envId, ...body } = checked(PasskeyToStore, input);
  const path = endpoint`shops/${shopId}/environments/${envId}/passkeys`;
  const response = await client.requestJson(path, { method: "POST", body, logName: "passkeys:create" });
  if (!response.ok) throw new Error(backendErrorMessage(response.body, `Passkey 创建失败：${response.status}`));
  return checked(openRecord({ passkey: StoredPasskey }), response.body).passkey;
}

export async function syncPasskeyValiditySnapshot(
  client: BrowserManagementClient,
  input: PasskeyValiditySnapshot,
): Promise<PasskeyValidityResult> {
  const { shopId, envId, ...body } = checked(PasskeyValiditySnapshot, input);
  const path = endpoint`shops/${shopId}/environments/${envId}/passkeys/validity-snapshot`;
  const response = await client.requestJson(path, { method: "POST", body, logName: "passkeys:validity-snapshot" });
  if (!response.ok) throw new Error(backendErrorMessage(response.body, `Passkey 有效性同步失败：${response.status}`));
  return checked(PasskeyValidityResult, response.body);
}
