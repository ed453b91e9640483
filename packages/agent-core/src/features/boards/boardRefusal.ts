import type { ControlErrorCode } from "@korvane/protocol";
import { ControlRefusal } from "../../ground/control/ControlPlane.ts";
import { type Wording, wordingFor } from "../../ground/model/wording.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";

/** The board pages show a refusal's message as it is, so it is in the user's language. */
export function boardRefusal(store: CompanyStore, code: ControlErrorCode, ...text: Parameters<Wording>) {
  return new ControlRefusal(code, wordingFor(store.preferences.read().uiLocale)(...text));
}

/** For after an await: the store closes with the context, and can't even tell the language then. */
export function refuseIfUnloaded(life: AbortSignal): void {
  if (life.aborted) throw new ControlRefusal("INVALID_STATE", "CONTEXT_SWITCH_IN_PROGRESS: The company was left.");
}

export const codeOf = (error: unknown): ControlErrorCode =>
  error instanceof ControlRefusal ? error.code : "INTERNAL_ERROR";
