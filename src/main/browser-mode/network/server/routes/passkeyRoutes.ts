/*
 * Passes the extension's passkey requests on to the registered handlers and writes its debug lines
 * to the log. The three handler routes work alike: require the handler, check the body, await the
 * result, and turn a failure into a logged warning and a refusal. They differ in the status of
 * that refusal and in what they keep out of the log.
 */
import {
  PasskeyDebugLine,
  PasskeyLoginCandidatesRequest,
  PasskeyPersistenceRequest,
  PasskeyPreparationRequest,
} from "@korvane/protocol";
import { json, NO_CONTENT, OK, Refusal, requireHandler } from "../answers.ts";
import type { BrowserServerParts } from "../BrowserServerParts.ts";
import type { Registered } from "../Registrations.ts";
import { post } from "../Route.ts";

export function passkeyRoutes({ logBrowserMode }: BrowserServerParts, { handlers }: Registered) {
  return {
    prepare: post(async (request) => {
      const prepare = requireHandler(handlers.passkeyAuthenticatorPreparation, "passkey authenticator preparation");
      const asked = await request.readRecord(PasskeyPreparationRequest, "storeId and pageId required");
      try {
        // Awaited before answering, so an OK means that the authenticator is ready for the page.
        await prepare(asked);
        return OK;
      } catch (error) {
        const { storeId, pageId } = asked;
        logBrowserMode("warn", "[browser-server] /passkeys/prepare failed", { storeId, pageId, error });
        // Unlike the other two routes, this one hands the handler's own message to the extension:
        // "No such page" arrives as a 409 with those words. An empty message, or something thrown
        // that isn't an Error, falls back to the fixed text.
        throw new Refusal(409, (error instanceof Error && error.message) || "passkey authenticator preparation failed");
      }
    }),

    persist: post(async (request) => {
      const persist = requireHandler(handlers.passkeyPersistence, "passkey persistence");
      const required = "storeId, pageId, rpId, credentialId, and loginAccount required";
      const asked = await request.readRecord(PasskeyPersistenceRequest, required);
      try {
        await persist(asked);
        return { ...OK, status: 201 };
      } catch (error) {
        // Takes the account name out of the fields that are logged. The ids stay, to tell which
        // passkey failed.
        const { loginAccount, ...ids } = asked;
        logBrowserMode("warn", "[browser-server] /passkeys/persist failed", { ...ids, error });
        throw new Refusal(502, "passkey persistence failed");
      }
    }),

    loginCandidates: post(async (request) => {
      const findCandidates = requireHandler(handlers.passkeyLoginCandidates, "passkey login candidates");
      const required = "storeId, pageId, rpId, and allowedCredentialIds required";
      const asked = await request.readRecord(PasskeyLoginCandidatesRequest, required);
      try {
        return json(await findCandidates(asked));
      } catch (error) {
        const { allowedCredentialIds, ...ids } = asked;
        // The number of credentials is enough to understand a failure, so the list itself is left
        // out.
        const details = { ...ids, allowedCount: allowedCredentialIds.length, error };
        logBrowserMode("warn", "[browser-server] /passkeys/login-candidates failed", details);
        throw new Refusal(502, "passkey login candidates unavailable");
      }
    }),

    debugLog: post(async (request) => {
      const line = await request.readRecord(PasskeyDebugLine, "invalid Passkey debug log payload");
      // The ids come last, so a detail of the same name can't replace the checked ones.
      logBrowserMode("log", line.message, { ...line.details, storeId: line.storeId, pageId: line.pageId });
      return NO_CONTENT;
    }),
  };
}
