import type { DescribedModelOption, ModelOption } from "@korvane/protocol";
import type { AgentLog } from "../surroundings/AgentLog.ts";
import type { TurnModel } from "./TurnModel.ts";

export const AUTO_MODEL = "auto";

/** The models as last listed. Accepting a request can't wait for the list: until one has come, no model is refused. */
export class ModelCatalog {
  #options: ModelOption[] | undefined;

  constructor(
    private readonly model: TurnModel,
    private readonly unlisted: ReadonlySet<string>,
    private readonly log: AgentLog,
  ) {}

  /** Without any list "auto" is offered all the same, so that a message can go out and its answer says what is wrong. */
  async refresh(): Promise<ModelOption[]> {
    try {
      this.#options = (await this.model.catalog()).filter(({ modelRef }) => !this.unlisted.has(modelRef));
    } catch (error) {
      this.log.failure("the models could not be listed", error);
    }
    return this.#options ?? [plainModelOption(AUTO_MODEL)];
  }

  describe(modelRef: string): ModelOption {
    if (!this.#options) return plainModelOption(modelRef);
    return this.#options.find((option) => option.modelRef === modelRef) ?? { modelRef, availability: "unavailable" };
  }

  isAvailable(modelRef: string): boolean {
    return this.describe(modelRef).availability === "available";
  }
}

/** For a model of which only the name is known. */
export function plainModelOption(modelRef: string): DescribedModelOption {
  const displayName = modelRef === AUTO_MODEL ? "Auto" : modelRef;
  const capabilities = { text: true, image: true, toolCalling: true };
  return { modelRef, displayName, multiplier: 1, capabilities, availability: "available" };
}
