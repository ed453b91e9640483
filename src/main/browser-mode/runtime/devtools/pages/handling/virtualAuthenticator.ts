import { anyFields, openRecord, z } from "@korvane/protocol";
import { once } from "es-toolkit";
import { ListenerSet } from "#shared/ListenerSet.ts";
import type { CdpConnection } from "../../connection/CdpConnection.ts";
import { type CdpFields, readRecord, readRecords } from "../../connection/cdpFields.ts";
import { scriptCall } from "../../connection/scriptCall.ts";
import { holdPageSessions, releasePageSession } from "../../targets/sessions.ts";
import delay from "./delay.page.ts?script";

export interface ManagedCredential {
  /** Base64url or Base64. */
  credentialId: string;
  /** The relying party's domain. */
  rpId: string;
  /** PKCS#8 in Base64. */
  privateKey: string;
}

const AssertionReport = openRecord({
  credentialId: z.string().optional().catch(undefined),
  rpId: z.string().optional().catch(undefined),
  signCount: z.number().optional().catch(undefined),
});
export type AssertionReport = z.infer<typeof AssertionReport>;

/** Lives until it is closed or its page goes away. */
export interface ManagedVirtualAuthenticator {
  authenticatorId: string;
  /** Not resident: it is offered only to a page that asks for it by id. */
  addCredential(credential: ManagedCredential): Promise<void>;
  /** In the browser's own form, private keys included. */
  getCredentials(): Promise<CdpFields[]>;
  onCredentialAsserted(listener: (report: AssertionReport) => void): () => void;
  /** Until the page can run a script. */
  waitForPageReady(): Promise<void>;
  /** Gives a credential that was just added the time to become usable. */
  waitForAssertionAvailability(): Promise<void>;
  /** Never fails. */
  close(): Promise<void>;
}

/** The user counts as present and verified, so a page's prompts complete without anyone touching a device. */
export const VIRTUAL_AUTHENTICATOR_OPTIONS = {
  protocol: "ctap2",
  transport: "internal",
  hasResidentKey: true,
  hasUserVerification: true,
  isUserVerified: true,
  automaticPresenceSimulation: true,
} as const;

const ASSERTION_AVAILABILITY_MS = 750;

export async function attachManagedVirtualAuthenticator(
  connection: CdpConnection,
  pageId: string,
): Promise<ManagedVirtualAuthenticator> {
  const { sessionId } = await connection.send("Target.attachToTarget", { targetId: pageId, flatten: true });
  if (typeof sessionId !== "string" || !sessionId) throw new Error("Target.attachToTarget returned no page session ID");
  const endHold = holdPageSessions(connection, pageId);
  const detach = once(async () => {
    await releasePageSession(connection, pageId, sessionId);
    await endHold();
  });
  try {
    return await createVirtualAuthenticator(connection, sessionId, detach);
  } catch (error) {
    await detach();
    throw error;
  }
}

export async function createVirtualAuthenticator(
  connection: CdpConnection,
  sessionId: string,
  afterClose?: () => Promise<void>,
): Promise<ManagedVirtualAuthenticator> {
  const send = (method: string, params: CdpFields) => connection.send(method, params, sessionId);
  const authenticatorId = await addAuthenticator(send);
  const listeners = new ListenerSet<[AssertionReport]>();
  const unsubscribe = connection.onEvent("WebAuthn.credentialAsserted", (event) => {
    const report = event.authenticatorId === authenticatorId && readRecord(AssertionReport, event.credential);
    if (report) listeners.emit(report);
  });
  return {
    authenticatorId,
    async addCredential({ credentialId, rpId, privateKey }) {
      const id = base64UrlToBase64(credentialId);
      const credential = { credentialId: id, isResidentCredential: false, rpId, privateKey, signCount: 0 };
      await send("WebAuthn.addCredential", { authenticatorId, credential });
    },
    async getCredentials() {
      const { credentials } = await send("WebAuthn.getCredentials", { authenticatorId });
      return readRecords(anyFields, credentials);
    },
    onCredentialAsserted: (listener) => listeners.add(listener),
    async waitForPageReady() {
      await send("Runtime.evaluate", { expression: "void 0" });
    },
    async waitForAssertionAvailability() {
      await send("Runtime.evaluate", { expression: scriptCall(delay, ASSERTION_AVAILABILITY_MS), awaitPromise: true });
    },
    async close() {
      unsubscribe();
      listeners.clear();
      await send("WebAuthn.removeVirtualAuthenticator", { authenticatorId }).catch(() => {});
      await afterClose?.().catch(() => {});
    },
  };
}

export function base64UrlToBase64(text: string): string {
  return Buffer.from(text, "base64url").toString("base64");
}

async function addAuthenticator(send: (method: string, params: CdpFields) => Promise<CdpFields>): Promise<string> {
  await send("WebAuthn.enable", { enableUI: false });
  const { authenticatorId } = await send("WebAuthn.addVirtualAuthenticator", {
    options: VIRTUAL_AUTHENTICATOR_OPTIONS,
  });
  if (typeof authenticatorId !== "string" || !authenticatorId) {
    throw new Error("WebAuthn.addVirtualAuthenticator returned no authenticatorId");
  }
  await send("WebAuthn.setUserVerified", { authenticatorId, isUserVerified: true });
  await send("WebAuthn.setAutomaticPresenceSimulation", { authenticatorId, enabled: true });
  return authenticatorId;
}
