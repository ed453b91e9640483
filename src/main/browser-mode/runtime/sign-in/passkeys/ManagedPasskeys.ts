import {
  type ManagedPasskey,
  normalizeCredentialId,
  type PasskeyLoginCandidatesRequest,
  type PasskeyPersistenceRequest,
  type PasskeyPreparationRequest,
} from "@korvane/protocol";
import { getManagedPasskeysForPage } from "./getManagedPasskeysForPage.ts";
import { PageAuthenticators } from "./PageAuthenticators.ts";
import type { PasskeyParts, PasskeyStore } from "./PasskeyParts.ts";
import { shortenCredentialId } from "./shortenCredentialId.ts";

/** Answers the extension's passkey requests. A private key goes to the page's authenticator and the service only. */
export class ManagedPasskeys {
  readonly authenticators: PageAuthenticators;

  constructor(private readonly parts: PasskeyParts) {
    this.authenticators = new PageAuthenticators(parts);
  }

  async prepare({ userName, ...request }: PasskeyPreparationRequest): Promise<void> {
    const account = this.parts.getStore(request.storeId)?.info.credentials?.username;
    if (userName && account && userName.trim().toLowerCase() !== account.trim().toLowerCase()) {
      throw new Error(
        `你正在登录的账号 ${userName} 与浏览器设置的账号邮箱不一致，无法完成 Passkey 配置，请确认当前账号的Passkey已托管到Korvane、确认登录的是对应的浏览器账号、或切换到正确账号后再重新配置 Passkey。`,
      );
    }
    await this.authenticators.prepare(request);
  }

  async persist({ storeId, pageId, rpId, credentialId, loginAccount }: PasskeyPersistenceRequest): Promise<void> {
    const { getStore, loadManagement, logBrowserMode } = this.parts;
    const store = getStore(storeId);
    if (!store) throw new Error("Passkey persistence is only available in an active store runtime");
    const passkey: ManagedPasskey = {
      rpId,
      storeId,
      pageId,
      credentialId,
      privateKey: await this.authenticators.readPrivateKey({ storeId, pageId }, credentialId),
      privateKeyFormat: "PKCS#8 Base64",
      authenticatorName: "Korvane Virtual Authenticator",
    };
    const management = await loadManagement();
    await management.createManagedPasskey({ ...sessionOf(store), loginAccount, passkey }, store.underItsCompany);
    const id = normalizeCredentialId(credentialId);
    const others = store.session.passkeys.filter((kept) => normalizeCredentialId(kept.credentialId) !== id);
    store.session.passkeys = [...others, passkey];
    logBrowserMode("log", "[passkey] managed credential persisted", { storeId, pageId, rpId });
  }

  /** Which of the store's passkeys the page still takes. If there are any, the service retires the others. */
  async resolveForLogin({ storeId, pageId, rpId, allowedCredentialIds }: PasskeyLoginCandidatesRequest) {
    const { getStore, loadManagement, logBrowserMode } = this.parts;
    const log = (message: string, details: object) =>
      logBrowserMode("log", `[passkey] ${message}`, { storeId, pageId, rpId, ...details });
    const store = getStore(storeId);
    if (!store) throw new Error("Passkey login is only available in an active store runtime");
    const allowed = allowedCredentialIds.map(normalizeCredentialId);
    log("Amazon credential allowlist received", {
      allowedCredentialIds: allowedCredentialIds.map(shortenCredentialId),
      normalizedCredentialIds: allowed.map(shortenCredentialId),
    });
    log("backend managed credentials loaded", {
      credentials: store.session.passkeys.map((passkey) => ({
        credentialId: shortenCredentialId(passkey.credentialId),
        normalizedCredentialId: shortenCredentialId(normalizeCredentialId(passkey.credentialId)),
        rpId: passkey.rpId,
        matchesStore: passkey.storeId === storeId,
        matchesRpId: passkey.rpId.toLowerCase() === rpId.toLowerCase(),
        matchesAllowlist: allowed.includes(normalizeCredentialId(passkey.credentialId)),
      })),
    });
    const credentialIds = getManagedPasskeysForPage(store, rpId, { rpId })
      .map(({ credentialId }) => normalizeCredentialId(credentialId))
      .filter((id) => allowed.includes(id));
    // Somebody signs in to another account. The service would take its list for this store's, and retire them all.
    if (credentialIds.length === 0) return { credentialIds };

    const loginAccount = store.info.credentials?.username;
    if (!loginAccount) throw new Error("Passkey validity sync requires the active login account");
    const snapshot = { ...sessionOf(store), loginAccount, rpId, validCredentialIds: allowedCredentialIds };
    const validity = await (await loadManagement()).syncPasskeyValiditySnapshot(snapshot, store.underItsCompany);
    log("login candidates resolved", { count: credentialIds.length });
    log("credential comparison completed", { selectedCredentialIds: credentialIds.map(shortenCredentialId), validity });
    return { credentialIds };
  }
}

function sessionOf({ storeId, session }: PasskeyStore) {
  return { shopId: storeId, envId: session.envId, runtimeSessionId: session.sessionId };
}
