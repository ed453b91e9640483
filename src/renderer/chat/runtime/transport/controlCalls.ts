/*
 * Puts model, skill and preference calls to the agent's control bridge and turns the loosely
 * shaped answers into the transport's types. They all go through `dataOf`, which unwraps a
 * successful answer and throws for a refused one. Malformed model data falls back to null, false
 * or an empty list, whereas a skill list that isn't an array is an error.
 */
import {
  AuthorizationPreference,
  type ControlActionOf,
  type ControlAnswer,
  type ControlCall,
  type ControlResource,
  checked,
  type SkillRecord,
} from "@korvane/protocol";
import { builtInSkillTexts } from "../../../i18n/builtInSkillTexts.ts";
import type { ChatTransport, SkillOption } from "./ChatTransport.ts";
import { logExchange } from "./logExchange.ts";

export type AgentControl = Window["agentAPI"]["control"];

type ModelCalls = Required<Pick<ChatTransport, "getModelSelection" | "listModels" | "setModel" | "setAutoMode">>;

export function createModelCalls(control: AgentControl | undefined): ModelCalls {
  async function ask<Action extends ControlActionOf<"model">>(
    action: Action,
    params: ControlCall<"model", Action>["params"],
  ) {
    // Checked on each call rather than on creation, so a transport can be built without `control`
    // and only the model calls themselves reject.
    if (!control) throw new Error("Model control is unavailable");
    return dataOf(control, { resource: "model", action, params }, `model.${action} failed`);
  }
  // Logs the whole params and data, which for these actions are about models and settings. It has
  // the same signature as `ask`, so the two are interchangeable.
  const askLogged: typeof ask = (action, params) =>
    logExchange(
      `model.${action}`,
      "model",
      { params },
      () => ask(action, params),
      (data) => ({ data }),
    );

  return {
    async getModelSelection(sessionId) {
      // An empty session id is treated like none and left out of the params.
      const data = await askLogged("get", sessionId ? { sessionId } : {});
      return {
        selectedModelRef: textOrNull(data?.selectedModel?.modelRef),
        selectedModelDisplayName: textOrNull(data?.selectedModel?.modelName),
        autoModeEnabled: data?.autoModeEnabled === true,
      };
    },
    async listModels() {
      const data = await askLogged("list", {});
      return Array.isArray(data?.models) ? data.models : [];
    },
    setModel: (modelRef, sessionId) => askLogged("set", { modelRef, ...(sessionId && { sessionId }) }),
    async setAutoMode(enabled) {
      const data = await ask("setAuto", { enabled });
      // Reports what the agent answered, not what was asked for: if `enabled` is true but the
      // answer lacks the flag, the result is false.
      return { autoModeEnabled: data?.autoModeEnabled === true };
    },
  };
}

export async function getSkillList(control: AgentControl | undefined): Promise<SkillOption[]> {
  if (!control) throw new Error("skill list transport is unavailable");
  const list = async () => {
    const call = { resource: "skill", action: "list", params: { scope: "all" } } as const;
    const skills = await dataOf(control, call, "skill list request failed");
    if (!Array.isArray(skills)) throw new Error("skill list response is invalid");
    // A skill without a name is dropped, since the name also serves as its id and slug.
    return skills.filter((skill) => skill?.name).map(toSkillOption);
  };
  return logExchange("skill-list", "query", {}, list, ({ length }) => ({ count: length }));
}

/**
 * The preference is checked on the way out and again on the way back. The returned value is the
 * one the session now has, so a caller should use it instead of `given`.
 */
export async function setAuthorizationPreference(control: AgentControl, id: string, given: AuthorizationPreference) {
  const params = { id, authorizationPreference: checked(AuthorizationPreference, given) };
  const call = { resource: "session", action: "update", params } as const;
  const session = await dataOf(control, call, "Session preference update failed");
  return checked(AuthorizationPreference, session?.authorizationPreference);
}

/** A failure of the bridge passes as it is, with its code. */
async function dataOf<Resource extends ControlResource, Action extends ControlActionOf<Resource>>(
  control: AgentControl,
  call: ControlCall<Resource, Action>,
  fallbackMessage: string,
): Promise<ControlAnswer<Resource, Action>> {
  const answer = await control(call);
  if (answer.ok) return answer.data;
  // `||` also replaces an empty message with the fallback. The agent's error object, with any
  // code, stays reachable as `cause`.
  throw new Error(answer.error?.message || fallbackMessage, { cause: answer.error });
}

function toSkillOption({ name, description, source, enabled }: SkillRecord): SkillOption {
  // Only the displayed name and description may come from these texts. `id` and `slug` keep the
  // original name, so they don't change with the language.
  const texts = builtInSkillTexts(name, source);
  return {
    id: name,
    name: texts?.title ?? name,
    slug: name,
    description: texts?.description ?? description ?? "",
    ...(textOrNull(source)?.trim() && { source }),
    ...(enabled === false && { enabled }),
  };
}

function textOrNull(value: unknown): string | null {
  return typeof value === "string" ? value : null;
}
