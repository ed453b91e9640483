/** By their bare names: "maker/model:variant" is "model". Every model can plan at present. */
const MODELS_WITHOUT_PLAN_MODE: ReadonlySet<string> = new Set();

export function isPlanModeUnsupportedModel(model: { modelRef?: string | null; displayName?: string | null }): boolean {
  const bareName = (text: string) => text.trim().toLowerCase().replace(/^.*\//, "").replace(/:.*$/, "");
  return [model.modelRef, model.displayName].some((text) => text && MODELS_WITHOUT_PLAN_MODE.has(bareName(text)));
}
