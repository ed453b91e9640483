import { nonBlankText, oneOf, strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";

export const ModelAvailability = z.enum(["available", "unavailable"]);
export type ModelAvailability = z.infer<typeof ModelAvailability>;
export const ModelCapabilities = strictRecord({ text: z.boolean(), image: z.boolean(), toolCalling: z.boolean() });
export type ModelCapabilities = z.infer<typeof ModelCapabilities>;

export const DescribedModelOption = strictRecord({
  modelRef: nonBlankText,
  displayName: nonBlankText,
  modelBrief: z.string().optional(),
  modelCostLabel: z.string().optional(),
  modelCostLabelRaw: z.string().optional(),
  multiplier: z.number(),
  capabilities: ModelCapabilities,
  availability: ModelAvailability,
});
export type DescribedModelOption = z.infer<typeof DescribedModelOption>;

/** The bare form stands for a model that a session still names but the catalog no longer describes. */
export const ModelOption = oneOf([
  DescribedModelOption,
  strictRecord({
    modelRef: nonBlankText,
    displayName: nonBlankText.optional(),
    availability: z.literal("unavailable"),
  }),
]);
export type ModelOption = z.infer<typeof ModelOption>;
