import { KORVANE_BROWSER_EXTENSION_ID, openRecord, positiveInteger, z } from "@korvane/protocol";
import { parseUrl } from "#shared/parseUrl.ts";
import { isPortableFileName } from "./isPortableFileName.ts";

/** Fit to name a folder on every platform, and to stand in the browser's list of extension folders. */
export const SafeName = z
  .string()
  .min(1)
  .max(128)
  .refine((name) => isPortableFileName(name) && !name.includes(",") && !name.includes(".."));

export const PluginDisplayName = z
  .string()
  .trim()
  .min(1)
  .max(128)
  .regex(/^\P{Cc}*$/u);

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
  archiveSha256: z
    .string()
    .regex(/^[0-9a-f]{64}$/)
    .optional(),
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
