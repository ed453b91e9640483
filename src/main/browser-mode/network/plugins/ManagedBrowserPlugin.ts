import { KORVANE_BROWSER_EXTENSION_ID, openRecord, positiveInteger } from "@korvane/protocol";
import * as z from "zod";
import { parseUrl } from "#shared/parseUrl.ts";

const UNSAFE_IN_A_NAME = /[\\/,:<>"|?*]|\.\.|[.\s]$/;

/** Fit to name a folder on every platform, and to stand in the browser's list of extension folders. */
export const SafeName = z
  .string()
  .min(1)
  .max(128)
  .refine((name) => !UNSAFE_IN_A_NAME.test(name) && !hasControlCharacter(name) && !isDeviceName(name));

export const PluginDisplayName = z
  .string()
  .trim()
  .min(1)
  .max(128)
  .refine((name) => !hasControlCharacter(name));

export const Sha256 = z.string().regex(/^[0-9a-f]{64}$/);

/** Another maker's extension that the company wants in a store's browser. */
export const ManagedBrowserPlugin = openRecord({
  pluginId: SafeName,
  displayName: PluginDisplayName,
  version: SafeName,
  extensionId: z
    .string()
    .regex(/^[a-p]{32}$/)
    .refine((id) => id !== KORVANE_BROWSER_EXTENSION_ID),
  downloadUrl: z.string().refine(isSafeDownloadUrl),
  archiveSha256: Sha256.optional(),
  archiveSizeBytes: positiveInteger.optional(),
  archiveId: SafeName.optional(),
  versionId: SafeName.optional(),
});
export type ManagedBrowserPlugin = z.infer<typeof ManagedBrowserPlugin>;

type PluginIdentity = { pluginId?: unknown; extensionId?: unknown };

/** Whether another of the list has the same plugin id or extension id. Neither of two such is trusted. */
export function sharesIdentity(plugins: readonly PluginIdentity[], index: number): boolean {
  return (["pluginId", "extensionId"] as const).some((key) => {
    const id = plugins[index]?.[key];
    return plugins.some((other, otherIndex) => otherIndex !== index && other[key] === id);
  });
}

export function isSafeDownloadUrl(text: string): boolean {
  const url = parseUrl(text);
  return url?.protocol === "https:" && !url.username && !url.password;
}

export function hasControlCharacter(text: string): boolean {
  return [...text].some((character) => character < " " || character === "\x7f");
}

/** Windows takes such a file for a device, in any folder. */
export function isDeviceName(name: string): boolean {
  return /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i.test(name);
}
