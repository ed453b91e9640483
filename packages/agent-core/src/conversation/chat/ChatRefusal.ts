import { wordingFor } from "../../ground/model/wording.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";

/** A request that the agent won't take. The asker gets code and message; nothing has changed. */
export class ChatRefusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly retryable = false,
  ) {
    super(message);
  }
}

export function modelRefusal({ preferences }: CompanyStore, model: string): ChatRefusal {
  const message = wordingFor(preferences.read().uiLocale)("turn.modelUnavailable", { model });
  return new ChatRefusal("USER_TENANT_MODEL_UNAVAILABLE", message);
}
