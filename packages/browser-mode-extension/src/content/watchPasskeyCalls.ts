import { isAmazonPage, normalizeCredentialId } from "@korvane/protocol";
import { PASSKEY_ANSWER_EVENT, PASSKEY_STEP_EVENT, type PasskeyStep } from "../passkeySteps.ts";

/** Runs in the page's own world, so that the store's authenticator is ready before the browser looks for one. */
export default function watchPasskeyCalls(): void {
  if (!isAmazonPage(location.href)) return;
  const calls = CredentialsContainer.prototype;
  calls.create = new Proxy(calls.create, {
    async apply(create, container, [options]: [CredentialCreationOptions?]) {
      if (!options?.publicKey) return create.call(container, options);
      const account = { rpId: options.publicKey.rp.id ?? location.hostname, userName: options.publicKey.user.name };
      await take({ name: "before-create", ...account });
      const credential = await create.call(container, options);
      // The site must not register a passkey that would be gone with this page.
      if (credential) await take({ name: "created", ...account, credentialId: credential.id });
      return credential;
    },
  });
  calls.get = new Proxy(calls.get, {
    async apply(get, container, [options]: [CredentialRequestOptions?]) {
      const allowedCredentialIds = options?.publicKey?.allowCredentials?.map(({ id }) => textOf(id)) ?? [];
      // An empty list means "any"; the service would read it as "none", and retire them all.
      if (allowedCredentialIds.length > 0) {
        const rpId = options?.publicKey?.rpId ?? location.hostname;
        // The authenticator that the page has may hold the passkey all the same.
        await take({ name: "before-get", rpId, allowedCredentialIds }).catch(() => {});
      }
      return get.call(container, options);
    },
  });
}

function take(step: PasskeyStep): Promise<void> {
  const id = crypto.randomUUID();
  return new Promise((resolve, reject) => {
    document.addEventListener(PASSKEY_ANSWER_EVENT, function hear(event) {
      const answer = JSON.parse((event as CustomEvent<string>).detail);
      if (answer.id !== id) return;
      document.removeEventListener(PASSKEY_ANSWER_EVENT, hear);
      if (answer.refusal) reject(new DOMException(answer.refusal, "NotAllowedError"));
      else resolve();
    });
    document.dispatchEvent(new CustomEvent(PASSKEY_STEP_EVENT, { detail: JSON.stringify({ id, step }) }));
  });
}

function textOf(id: BufferSource): string {
  const bytes = ArrayBuffer.isView(id) ? new Uint8Array(id.buffer, id.byteOffset, id.byteLength) : new Uint8Array(id);
  return normalizeCredentialId(btoa(String.fromCharCode(...bytes)));
}
