/*
 * Describes what the service tells about applications, in two forms: the short entry of the list,
 * and the full detail with its tools, skills and templates. The records check an answer and bring
 * ids to text and counts to whole numbers from 0 up; the types inferred from them are those of the
 * result, not of the wire. List entries then pass through `toEnterpriseApplication`, while a
 * detail is returned as parsed.
 */
import { maybeText, nonBlankText, openRecord, textOrNull, z } from "@korvane/protocol";
import { count, id } from "./answerFields.ts";

/** Where the signed-in member stands with an application. */
export const UserAppStatus = z.enum(["authorized", "pending_authorization", "comingsoon", "unactivated"]);
export type UserAppStatus = z.infer<typeof UserAppStatus>;

/**
 * A value outside these fails the whole answer, so a new one from the service must be added here
 * first.
 */
const AppConnectionStatus = z.enum(["connected", "pending"]);
const AuthProvider = z.enum(["custom", "composio"]).nullable();
export type AuthProvider = z.infer<typeof AuthProvider>;

export const ClientApplicationItem = openRecord({
  appId: id,
  appCode: nonBlankText,
  appType: z.string(),
  appName: z.string(),
  summary: z.string(),
  description: textOrNull,
  iconUrl: textOrNull,
  bizCategory: z.string(),
  authProvider: AuthProvider,
  isMine: z.boolean(),
  userAppStatus: UserAppStatus,
  tenantAppCreatedAt: maybeText,
  toolCount: count,
  skillCount: count,
  connection_status: AppConnectionStatus,
});
export type ClientApplicationItem = z.infer<typeof ClientApplicationItem>;

/** One entry of the company's list. */
export type EnterpriseApplication = ReturnType<typeof toEnterpriseApplication>;

export function toEnterpriseApplication({ connection_status, iconUrl, ...item }: ClientApplicationItem) {
  // A blank address becomes `null`, so callers need one test for a missing icon.
  // `connection_status` is taken out of `item` above, or the result would carry it under both
  // names.
  return { ...item, iconUrl: iconUrl?.trim() || null, connectionStatus: connection_status };
}

const ApplicationGuideCard = openRecord({
  sortOrder: z.number(),
  title: z.string(),
  description: z.string(),
  actionKey: textOrNull,
  actionLabel: textOrNull,
});

/**
 * One address that isn't a URL fails the whole detail, not just this image.
 */
const ApplicationIntroImage = openRecord({ url: z.url(), sortOrder: z.number().nullish() });
export type ApplicationIntroImage = z.infer<typeof ApplicationIntroImage>;

/**
 * `authorization` may be absent, but `iconKey` must be there: it may be `null`, though not blank.
 */
const ApplicationTool = openRecord({
  toolCode: z.string(),
  toolName: z.string(),
  category: textOrNull,
  description: z.string(),
  authorization: openRecord({
    status: z.enum(["authorized", "unauthorized", "unknown"]),
    resourceCode: nonBlankText.nullable(),
  }).optional(),
  operationType: z.enum(["read", "write"]).nullish(),
  iconKey: nonBlankText.nullable(),
  toolType: maybeText,
  actionCodes: z.array(z.string()).nullish(),
  availability: maybeText,
  reason: maybeText,
  approvalRule: maybeText,
});
export type ApplicationTool = z.infer<typeof ApplicationTool>;

/** A tool of which nothing is known counts as authorized. */
export function isUnauthorized({ authorization }: ApplicationTool): boolean {
  // So a status of `unknown` and a missing `authorization` both give `false`.
  return authorization?.status === "unauthorized";
}

const ApplicationSkill = openRecord({
  skillCode: z.string(),
  skillName: z.string(),
  category: z.string(),
  description: textOrNull,
  sha256: z.string(),
});
export type ApplicationSkill = z.infer<typeof ApplicationSkill>;

/**
 * A name of spaces falls back to the code: `{ skillName: " ", skillCode: "report" }` gives
 * `report`.
 */
export const titleOfSkill = ({ skillName, skillCode }: ApplicationSkill) => skillName.trim() || skillCode;

const ApplicationTemplate = openRecord({
  templateCode: z.string(),
  templateName: z.string(),
  category: z.string(),
  templateTag: z.array(z.string()),
  description: textOrNull,
  thumbnailUrl: textOrNull,
  previewUrl: maybeText,
  status: z.enum(["draft", "active", "inactive"]),
});
export type ApplicationTemplate = z.infer<typeof ApplicationTemplate>;

/**
 * Unlike an entry made by `toEnterpriseApplication`, this keeps the name `connection_status`. Its
 * `authProvider` may be missing altogether, where the list demands a value or `null`.
 */
export const ApplicationDetail = openRecord({
  appId: id,
  appCode: nonBlankText,
  appName: z.string(),
  summary: z.string(),
  description: z.string(),
  /** Markdown. */
  introduction: maybeText,
  iconUrl: textOrNull,
  bizCategory: z.string(),
  userAppStatus: UserAppStatus,
  toolCount: count,
  skillCount: count,
  templateCount: count,
  guideCards: z.array(ApplicationGuideCard).optional(),
  introImages: z.array(ApplicationIntroImage).optional(),
  authProvider: AuthProvider.optional(),
  toolkitSlug: maybeText,
  tools: z.array(ApplicationTool),
  skills: z.array(ApplicationSkill),
  templates: z.array(ApplicationTemplate),
  connection_status: AppConnectionStatus,
});
export type ApplicationDetail = z.infer<typeof ApplicationDetail>;
