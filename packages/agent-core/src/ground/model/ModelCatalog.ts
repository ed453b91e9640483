import type { ModelOption } from "@korvane/protocol";
import type { TurnModel } from "./TurnModel.ts";

export const AUTO_MODEL = "auto";

/** The models as last listed. Accepting a request can't wait for the list, so it is kept at hand. */
export class ModelCatalog {
  #options: ModelOption[] = [];

  constructor(
    private readonly model: TurnModel,
    private readonly unlisted: ReadonlySet<string>,
  ) {}

  async refresh(): Promise<ModelOption[]> {
    this.#options = (await this.model.catalog()).filter(({ modelRef }) => !this.unlisted.has(modelRef));
    return this.#options;
  }

  describe(modelRef: string): ModelOption {
    return this.#options.find((option) => option.modelRef === modelRef) ?? { modelRef, availability: "unavailable" };
  }

  isAvailable(modelRef: string): boolean {
    return this.describe(modelRef).availability === "available";
  }
}
