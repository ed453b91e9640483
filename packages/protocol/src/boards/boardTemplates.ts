import { maybeText, nonBlankText, nonNegativeInteger, openRecord, strictRecord, textOrNull } from "../checkKit.ts";
import * as z from "../z.ts";

export const BoardTemplate = strictRecord({
  templateCode: nonBlankText,
  templateName: nonBlankText,
  description: textOrNull,
  previewUrl: textOrNull,
  previewImage: textOrNull,
  appType: nonBlankText.optional(),
  templateType: nonBlankText.optional(),
  application: nonBlankText.optional(),
  businessDomain: maybeText,
  installedCount: nonNegativeInteger,
  isInstalled: z.boolean(),
});
export type BoardTemplate = z.infer<typeof BoardTemplate>;

export const BatchInstallItem = strictRecord({
  templateCode: nonBlankText,
  name: nonBlankText,
  parentNodeId: nonBlankText.nullable(),
});
export type BatchInstallItem = z.infer<typeof BatchInstallItem>;

export const BatchInstallStatus = openRecord({
  jobId: z.string(),
  /** "queued" at first. Only "completed" is final, and a job ends so even when items failed. */
  state: z.string(),
  total: z.int(),
  completed: z.int(),
  succeeded: z.int(),
  failed: z.int(),
  items: z.array(
    openRecord({
      templateCode: z.string(),
      /** "succeeded" and "failed" are final. */
      state: z.string(),
      nodeId: z.string().optional(),
      url: z.string().optional(),
      error: openRecord({ code: z.string(), message: z.string().optional() }).optional(),
    }),
  ),
});
export type BatchInstallStatus = z.infer<typeof BatchInstallStatus>;
