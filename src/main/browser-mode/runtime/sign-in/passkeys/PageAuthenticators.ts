import { isAmazonPage, type ManagedPasskey, normalizeCredentialId, type RuntimePage } from "@korvane/protocol";
import { LogRateLimiter } from "#shared/logging/LogRateLimiter.ts";
import type { ManagedVirtualAuthenticator } from "../../devtools/pages/handling/virtualAuthenticator.ts";
import { getManagedPasskeysForPage, type PasskeySelection } from "./getManagedPasskeysForPage.ts";
import type { PasskeyBrowser, PasskeyParts } from "./PasskeyParts.ts";
import { shortenCredentialId } from "./shortenCredentialId.ts";

type Request = RuntimePage & PasskeySelection;

interface Attachment {
  isRequired: boolean;
  done: Promise<void>;
}

const keyOf = ({ storeId, pageId }: RuntimePage) => `${storeId}:${pageId}`;

/** The virtual authenticator of each marketplace page, with the store's passkeys in it. A page can have only one. */
export class PageAuthenticators {
  /** By page id. An authenticator ends with its browser. */
  private readonly byBrowser = new WeakMap<PasskeyBrowser, Map<string, ManagedVirtualAuthenticator>>();
  private readonly attachments = new Map<string, Attachment>();
  private readonly failureLog = new LogRateLimiter();

  constructor(private readonly parts: PasskeyParts) {}

  /** For a page that has come to the front. Keeps an authenticator that is there, and never fails. */
  async ensure({ storeId, pageId }: RuntimePage): Promise<void> {
    try {
      await this.prepare({ storeId, pageId }, false);
      this.failureLog.reset(storeId);
    } catch (error) {
      const allowed = this.failureLog.shouldLog(storeId);
      if (!allowed) return;
      const details = { runtimeKey: storeId, pageId, error, ...allowed };
      this.parts.logBrowserMode("warn", "[passkey] managed virtual authenticator attach failed", details);
    }
  }

  /** A required call gives the page a fresh authenticator, or says why not. */
  async prepare(request: Request, isRequired = true): Promise<void> {
    const running = this.attachments.get(keyOf(request));
    if (running) {
      running.isRequired ||= isRequired;
      await running.done;
      return request.selectedCredentialId ? this.prepare(request, isRequired) : undefined;
    }
    const attachment: Attachment = {
      isRequired,
      done: this.attach(request, isRequired)
        .then(() => (attachment.isRequired && !isRequired ? this.attach(request, true) : undefined))
        .finally(() => this.attachments.delete(keyOf(request))),
    };
    this.attachments.set(keyOf(request), attachment);
    return attachment.done;
  }

  async readPrivateKey({ storeId, pageId }: RuntimePage, credentialId: string): Promise<string> {
    const browser = await this.parts.getBrowser(storeId);
    const authenticator = browser && this.authenticatorsOf(browser).get(pageId);
    if (!authenticator) throw new Error("Passkey authenticator is unavailable for this page");
    const wanted = normalizeCredentialId(credentialId);
    const privateKey = (await authenticator.getCredentials()).find((held) => idOf(held) === wanted)?.privateKey;
    if (typeof privateKey !== "string" || !privateKey) throw new Error("Passkey private key is unavailable");
    return privateKey;
  }

  private authenticatorsOf(browser: PasskeyBrowser): Map<string, ManagedVirtualAuthenticator> {
    const authenticators = this.byBrowser.get(browser) ?? new Map();
    this.byBrowser.set(browser, authenticators);
    return authenticators;
  }

  private async attach(request: Request, isRequired: boolean): Promise<void> {
    const { storeId, pageId } = request;
    const giveUp = (reason: string) => {
      if (isRequired) throw new Error(reason);
    };
    const browser = await this.parts.getBrowser(storeId);
    if (!browser) return giveUp("CDP browser is unavailable");
    const page = (await browser.listPages()).find((each) => each.pageId === pageId);
    if (!page) return giveUp(`CDP page ${pageId} is unavailable`);
    if (!isAmazonPage(page.url)) return giveUp("Passkey virtual authenticator is only available on Amazon pages");

    const authenticators = this.authenticatorsOf(browser);
    const old = authenticators.get(pageId);
    if (old && !isRequired) return;
    if (old) {
      this.log(request, old, "replacing page virtual authenticator");
      authenticators.delete(pageId);
      await old.close();
    }
    const authenticator = await browser.attachManagedVirtualAuthenticator(pageId);
    const { hostname } = new URL(page.url);
    const passkeys = getManagedPasskeysForPage(this.parts.getStore(storeId), hostname, request);
    try {
      if (request.selectedCredentialId && passkeys.length !== 1)
        throw new Error("Selected managed passkey is unavailable");
      const created = { required: isRequired, managedCredentialCount: passkeys.length };
      this.log(request, authenticator, "virtual authenticator created", created);
      authenticator.onCredentialAsserted(({ credentialId, rpId = null, signCount = null }) => {
        const details = { credentialId: shortenCredentialId(credentialId), rpId, signCount };
        this.log(request, authenticator, "virtual credential asserted", details);
      });
      if (passkeys.length > 0) await this.hydrate(request, authenticator, passkeys, isRequired);
    } catch (error) {
      await authenticator.close();
      throw error;
    }
    authenticators.set(pageId, authenticator);
    const attached = { rpId: hostname, restoredCredentialCount: passkeys.length };
    this.log(request, authenticator, "managed virtual authenticator attached", attached);
  }

  private async hydrate(
    page: RuntimePage,
    authenticator: ManagedVirtualAuthenticator,
    passkeys: ManagedPasskey[],
    isRequired: boolean,
  ): Promise<void> {
    for (const passkey of passkeys) await authenticator.addCredential(passkey);
    const expected = passkeys.map(idOf);
    const restored = (await authenticator.getCredentials()).map(idOf);
    const missing = expected.filter((id) => !restored.includes(id)).length;
    if (missing > 0)
      throw new Error(`managed credential hydration verification failed: ${missing} credential(s) missing`);
    this.log(page, authenticator, "virtual authenticator hydration verified", {
      expectedCredentialIds: expected.map(shortenCredentialId),
      restoredCredentialIds: restored.map(shortenCredentialId),
    });
    await authenticator.waitForPageReady();
    if (!isRequired) return;
    await authenticator.waitForAssertionAvailability();
    this.log(page, authenticator, "virtual authenticator assertion ready");
  }

  private log(
    page: RuntimePage,
    { authenticatorId }: ManagedVirtualAuthenticator,
    message: string,
    details = {},
  ): void {
    const ids = {
      runtimeKey: page.storeId,
      pageId: page.pageId,
      authenticatorId: shortenCredentialId(authenticatorId),
    };
    this.parts.logBrowserMode("log", `[passkey] ${message}`, { ...ids, ...details });
  }
}

function idOf({ credentialId }: { credentialId?: unknown }): string {
  return normalizeCredentialId(String(credentialId));
}
