import type { ToolResultPart } from "@korvane/protocol";
import type { ModelChunk, ModelInput } from "../ground/model/TurnModel.ts";
import type { AgentSettings } from "../ground/surroundings/agentSettings.ts";
import type { InBothLanguages } from "./inBothLanguages.ts";

/** What a scenario sees. It keeps nothing itself, so it goes on alike after a restart. */
export interface Scene {
  input: ModelInput;
  /** The user's text. */
  request: string;
  /** The first skill that the message asks for, of those that exist and are switched on. */
  skillId: string | undefined;
  /** Of the calls that this turn has made so far. */
  results: ToolResultPart[];
  say: InBothLanguages;
  /** Where the services and files are that a scenario may name. */
  addresses: Partial<Pick<AgentSettings, "shellWebOrigin" | "gatewayOrigin" | "home">>;
}

/** One answer of the model, each text in one piece. */
export type Scenario = (scene: Scene) => ModelChunk[];

export const think = (delta: string): ModelChunk => ({ kind: "reasoning", delta });
export const remark = (delta: string): ModelChunk => ({ kind: "text", delta, final: false });
export const answer = (delta: string): ModelChunk => ({ kind: "text", delta, final: true });
export const call = (name: string, args: Record<string, unknown>): ModelChunk => ({ kind: "tool", name, args });
