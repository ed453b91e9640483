import { isAmazonPage, isRelyingPartyOf } from "@korvane/protocol";
import { ServerRefusal, tellServer } from "../browserServer.ts";
import { pageIdOf } from "../pageIds.ts";
import type { PasskeyStep } from "../passkeySteps.ts";

/** True, or the application's reason against it. A page may speak only for its own relying party. */
export async function takePasskeyStep(
  step: PasskeyStep,
  tabId: number,
  origin = "",
): Promise<true | string | undefined> {
  const { rpId } = step;
  if (!isAmazonPage(origin) || !isRelyingPartyOf(rpId, new URL(origin).hostname)) return undefined;
  const pageId = await pageIdOf(tabId);
  const tell = <Answer>(route: string, fields: object) =>
    tellServer<Answer>(`/passkeys/${route}`, { pageId, rpId, ...fields });
  try {
    if (step.name === "before-create") await tell("prepare", { userName: step.userName });
    else if (step.name === "created")
      await tell("persist", { credentialId: step.credentialId, loginAccount: step.userName });
    else {
      const { allowedCredentialIds } = step;
      const { credentialIds } = await tell<{ credentialIds: string[] }>("login-candidates", { allowedCredentialIds });
      if (credentialIds.length > 0) await tell("prepare", { selectedCredentialId: credentialIds.at(-1) });
    }
    return true;
  } catch (error) {
    return error instanceof ServerRefusal ? error.reason : undefined;
  }
}
