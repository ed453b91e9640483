/*
 * Describes the account lists of the sales channels as zod schemas and derives the TypeScript
 * types from them. Row schemas stay private to the module; what leaves it is their types and the
 * page schemas, which wrap each row in the same paging fields. A change to a row therefore reaches
 * both the runtime check and the types at once.
 */
import {
  maybeText,
  nonBlankText,
  nonEmptyText,
  nonNegativeInteger,
  openRecord,
  positiveInteger,
  textOrNull,
  z,
} from "@korvane/protocol";
import { count, countFrom, id, longId } from "./answerFields.ts";

/**
 * Shared by the rows below, so a state outside these six makes a row fail. Schema and type have
 * the same name, which lets one import serve for both.
 */
export const AccountAuthState = z.enum([
  "authorized",
  "unauthorized",
  "connecting",
  "pending_device_binding",
  "failed",
  "expired",
]);
export type AccountAuthState = z.infer<typeof AccountAuthState>;

/**
 * Builds the page around a given row schema. The rows are checked as one array, so a single row
 * that doesn't fit fails the whole page.
 */
const pageOf = <Row extends z.ZodType>(row: Row) =>
  openRecord({
    currentPage: countFrom(1),
    data: z.array(row),
    isMore: z.boolean(),
    pageSize: countFrom(1),
    startIndex: count,
    totalNum: count,
    totalPage: count,
  });

const ClientAccount = openRecord({
  accountCode: z.string(),
  aliasName: z.string(),
  accountEmail: textOrNull,
  vendorCode: maybeText,
  accountTypeTag: maybeText,
  entityId: maybeText,
  marketplaceId: z.string(),
  marketplaceCode: z.string(),
  authState: AccountAuthState,
  initialSyncEnabled: z.boolean(),
});
export type ClientAccount = z.infer<typeof ClientAccount>;

/**
 * The sync flag may be missing here, unlike in the client account above, so readers have to allow
 * for undefined.
 */
const AmazonAdsAccount = openRecord({
  entityId: nonBlankText,
  aliasName: maybeText,
  name: maybeText,
  accountTypeTag: maybeText,
  countryCode: nonBlankText,
  authState: AccountAuthState,
  initialSyncEnabled: z.boolean().optional(),
});
export type AmazonAdsAccount = z.infer<typeof AmazonAdsAccount>;

/** What a TikTok shop's or a Seller Central account's row has in common. */
const syncedAccount = {
  accountId: longId,
  accountCode: z.string(),
  aliasName: z.string(),
  name: z.string(),
  platformId: textOrNull,
  marketplaceId: z.string(),
  authState: AccountAuthState,
  initialSyncEnabled: z.boolean(),
  initialSyncStatus: textOrNull,
};

const AuthorizationSite = openRecord({ countryCode: maybeText, shopType: maybeText });
/**
 * Each step down to the authorization site may be null or absent, so a reader needs optional
 * chaining at `extra`, at `tiktok` and at the site itself.
 */
const TikTokShopAccount = openRecord({
  ...syncedAccount,
  shopType: maybeText,
  connectedAt: maybeText,
  extra: openRecord({ tiktok: openRecord({ authorizationSite: AuthorizationSite.nullish() }).nullish() }).nullish(),
});
export type TikTokShopAccount = z.infer<typeof TikTokShopAccount>;

/**
 * The store API's state is taken as any string and isn't held to the shared states, so code that
 * compares it needs a branch for unknown values.
 */
const AmazonScAccount = openRecord({ ...syncedAccount, storeApiAuthState: z.string() });
export type AmazonScAccount = z.infer<typeof AmazonScAccount>;

/**
 * A missing sync flag becomes false, and the derived type is a plain boolean. The default covers
 * only an absent value; null is still rejected.
 */
const LingxingStore = openRecord({
  accountId: longId,
  storeCode: z.string(),
  storeName: z.string(),
  sid: maybeText,
  marketplaceId: z.string(),
  recordStatus: maybeText,
  sellerAccountId: maybeText,
  sellerId: maybeText,
  accountName: maybeText,
  region: maybeText,
  country: maybeText,
  platformStatus: count.nullish(),
  initialSyncEnabled: z.boolean().default(false),
  initialSyncStatus: maybeText,
});
export type LingxingStore = z.infer<typeof LingxingStore>;

const LingxingSellerAccount = openRecord({
  sellerAccountId: z.string(),
  accountName: z.string(),
  region: maybeText,
  sellerId: maybeText,
  stores: z.array(LingxingStore),
});
export type LingxingSellerAccount = z.infer<typeof LingxingSellerAccount>;

/**
 * One row is a tree: a connection holds seller accounts, and each of those holds its stores. Both
 * arrays must be present but may be empty.
 */
const LingxingConnection = openRecord({
  credentialId: longId,
  credentialName: z.string(),
  authState: AccountAuthState,
  lastVerifiedAt: maybeText,
  scAccounts: z.array(LingxingSellerAccount),
});
export type LingxingConnection = z.infer<typeof LingxingConnection>;

/**
 * The account id is a string of digits and stays a string: "1024" passes, while "12a" and the
 * number 1024 don't. Of the shared states only four are accepted, so "unauthorized" or
 * "pending_device_binding" fails the row.
 */
const ComposioAccount = openRecord({
  accountId: z.string().regex(/^\d+$/),
  accountCode: z.string(),
  appId: id,
  appCode: nonEmptyText,
  accountName: z.string(),
  authState: AccountAuthState.extract(["authorized", "expired", "connecting", "failed"]),
  memberCount: nonNegativeInteger,
  connectedAt: textOrNull,
});
export type ComposioAccount = z.infer<typeof ComposioAccount>;

export const ClientAccountPage = pageOf(ClientAccount);
export type ClientAccountPage = z.infer<typeof ClientAccountPage>;
export const AmazonAdsAccountPage = pageOf(AmazonAdsAccount);
export const TikTokAccountPage = pageOf(TikTokShopAccount);
export const AmazonScAccountPage = pageOf(AmazonScAccount);
export const LingxingConnectionPage = pageOf(LingxingConnection);
export const ComposioAccountPage = pageOf(ComposioAccount);

/**
 * The request side, unlike the pages above. The name and state filters may be left out, but null
 * isn't accepted for either.
 */
export const ComposioAccountQuery = openRecord({
  appCode: nonBlankText,
  currentPage: positiveInteger,
  pageSize: positiveInteger,
  accountName: z.string().optional(),
  authState: AccountAuthState.optional(),
});
export type ComposioAccountQuery = z.infer<typeof ComposioAccountQuery>;
