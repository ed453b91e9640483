/*
 * Declares three groups of actions: personalization texts and choices, the interface preferences,
 * and the choice of model. In each group, params are held to the known values, while the answers
 * often carry plain text.
 */
import { ModelOption } from "../chat/ModelOption.ts";
import { maybeText, nonBlankText, openRecord, strictRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";
import { noParams, operation } from "./operation.ts";

export const PersonalizationField = z.enum(["instructions", "language", "style"]);
export type PersonalizationField = z.infer<typeof PersonalizationField>;
/**
 * Not interchangeable with `AgentUiLocale`: Chinese is "zh" here and "zh-Hans" there, and only
 * this one has "auto".
 */
export const PersonalizationLanguage = z.enum(["auto", "zh", "en"]);
export type PersonalizationLanguage = z.infer<typeof PersonalizationLanguage>;
export const PersonalizationStyle = z.enum(["concise", "balance", "verbose"]);
export type PersonalizationStyle = z.infer<typeof PersonalizationStyle>;
export const AgentUiLocale = z.enum(["en", "zh-Hans"]);
export type AgentUiLocale = z.infer<typeof AgentUiLocale>;

/**
 * In an update, `field` decides which values are allowed: "language" with "zh" passes, "language"
 * with "concise" fails, and "instructions" takes any text, even an empty one.
 */
export const personalizationOperations = {
  get: operation(strictRecord({ field: PersonalizationField }), openRecord({ value: z.string() })),
  update: operation(
    taggedBy("field", [
      strictRecord({ field: z.literal("instructions"), value: z.string() }),
      strictRecord({ field: z.literal("language"), value: PersonalizationLanguage }),
      strictRecord({ field: z.literal("style"), value: PersonalizationStyle }),
    ]),
    openRecord({ field: PersonalizationField, value: z.string() }),
  ),
};

/**
 * `uiLocale` must be sent even when only the timezone is to change.
 */
export const preferenceOperations = {
  update: operation(
    strictRecord({ uiLocale: AgentUiLocale, timezone: z.string().optional() }),
    openRecord({ uiLocale: AgentUiLocale, timezone: maybeText }),
  ),
};

const modelRef = nonBlankText;
/** Absent: the default of new sessions. */
const sessionId = nonBlankText.optional();

/**
 * `get` and `set` can be aimed at one session, but `setAuto` has no session to name. `validate`
 * reports a model that can't be used through `available` and `message`, and declares no refusal
 * for it.
 */
export const modelOperations = {
  get: operation(
    strictRecord({ sessionId }),
    openRecord({
      selectedModel: openRecord({ modelRef: z.string(), modelName: z.string() }),
      autoModeEnabled: z.boolean(),
    }),
    "NOT_FOUND",
  ),
  list: operation(noParams, openRecord({ models: z.array(ModelOption) })),
  set: operation(
    strictRecord({ modelRef, sessionId }),
    openRecord({ modelRef: z.string(), displayName: z.string() }),
    "NOT_FOUND",
    "INVALID_STATE",
  ),
  setAuto: operation(strictRecord({ enabled: z.boolean() }), openRecord({ autoModeEnabled: z.boolean() })),
  validate: operation(
    strictRecord({ modelRef }),
    openRecord({ modelRef: z.string(), available: z.boolean(), message: z.string().optional() }),
  ),
};
