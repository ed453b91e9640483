import { anyFields, openRecord, z } from "@korvane/protocol";

/** Followed by a company id. */
export const LANGUAGE_KEY_PREFIX = "korvane.language.";
/** Followed by an account id, a dot and a company id. */
export const WORKBENCH_LAYOUT_KEY_PREFIX = "korvane.workbench-layout.";

/** What a backup carries of the page's local storage, by storage key. A single other entry fails the whole record. */
export const RendererPreferences = openRecord({
  language: z.record(keyWith(LANGUAGE_KEY_PREFIX, "[^.]+"), z.enum(["en", "zh-CN", "zh-Hans"])),
  workbenchLayout: z.record(keyWith(WORKBENCH_LAYOUT_KEY_PREFIX, "[^.]+\\.[^.]+"), anyFields),
});
export type RendererPreferences = z.infer<typeof RendererPreferences>;

function keyWith(prefix: string, rest: string) {
  return z.string().regex(new RegExp(`^${prefix.replaceAll(".", "\\.")}${rest}$`));
}
