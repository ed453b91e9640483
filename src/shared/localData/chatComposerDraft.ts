import { BiDashboardReference, ChatReference, check, nonBlankText, strictRecord, taggedBy, z } from "@korvane/protocol";

export const CHAT_DRAFT_MAX_BYTES = 256 * 1024;

/** "pending:" keys the draft of a session that has no id yet. */
export const ChatDraftKey = z
  .string()
  .max(512)
  .regex(/^(new|home|(session|pending):[A-Za-z0-9._:-]+)$/);

const shortText = nonBlankText.max(512);
const optionalList = <Item extends z.ZodType>(item: Item) => z.array(item).max(1000).optional();

const plainParts = [
  strictRecord({ type: z.literal("text"), content: z.string() }),
  strictRecord({ type: z.literal("fileRef"), referenceId: shortText }),
  strictRecord({ type: z.literal("skill"), id: shortText, skillId: shortText, slug: shortText }),
] as const;

const boardPart = strictRecord({
  type: z.literal("bi-dashboard-ref"),
  partId: shortText,
  ...BiDashboardReference.shape,
}).superRefine(({ type: _type, partId: _partId, ...reference }, context) => {
  const result = check(BiDashboardReference, reference);
  if (!result.ok) for (const issue of result.issues) context.addIssue({ code: "custom", ...issue });
});

const { id, kind, title, locatorType, locator, fileName, filePath, mimeType } = ChatReference.shape;

const firstVersion = strictRecord({
  version: z.literal(1),
  text: z.string(),
  attachments: optionalList(
    strictRecord({ name: nonBlankText.max(1024), path: nonBlankText.max(8192), mimeType: shortText.optional() }),
  ),
  contentParts: optionalList(taggedBy("type", plainParts)),
  requestedSkills: optionalList(
    strictRecord({
      id: shortText,
      skillId: shortText,
      source: shortText.optional(),
      order: z.int().min(0),
      args: z.record(z.string(), z.string()).nullish(),
    }),
  ),
  sessionMode: z.enum(["default", "plugin_install"]).optional(),
});

const secondVersion = firstVersion.extend({
  version: z.literal(2),
  /** Others may have written some of the text. */
  isPasted: z.literal(true).optional(),
  /** Earlier versions noted what of it. */
  handedIn: optionalList(z.string()),
  contentParts: optionalList(taggedBy("type", [...plainParts, boardPart])),
  references: optionalList(strictRecord({ id, kind, title, locatorType, locator, fileName, filePath, mimeType })),
  biDashboard: BiDashboardReference.optional(),
  legacyContentIncomplete: z.literal(true).optional(),
});

/** What somebody has written in the composer and not sent yet. The composer writes version 2. */
export const ChatComposerDraft = taggedBy("version", [firstVersion, secondVersion]).refine(
  // What was pasted stands in the text, too.
  (draft) => new TextEncoder().encode(JSON.stringify({ ...draft, handedIn: undefined })).length <= CHAT_DRAFT_MAX_BYTES,
  `Chat composer drafts cannot exceed ${CHAT_DRAFT_MAX_BYTES} bytes`,
);
export type ChatComposerDraft = z.infer<typeof ChatComposerDraft>;
