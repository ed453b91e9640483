import { keepingRecord, nonBlankText, openRecord, z } from "@korvane/protocol";

const text = nonBlankText;
/** The key must be there; a blank text reads as null. */
const nullableText = z
  .string()
  .nullable()
  .transform((value) => value?.trim() || null);
const optionalText = nullableText.default(null);
const listOf = <Item extends z.ZodType>(item: Item) => z.array(item).default(() => []);

export interface MenuTreeNode {
  id: string;
  code: string;
  name: string;
  routingPath: string | null;
  sort: number | null;
  children: MenuTreeNode[];
}
const MenuTreeNode: z.ZodType<MenuTreeNode> = openRecord({
  id: text,
  code: text,
  name: text,
  routingPath: text.nullable(),
  sort: z.number().nullable(),
  children: z.array(z.lazy(() => MenuTreeNode)),
});

export interface BusinessResourceNode extends Omit<MenuTreeNode, "children"> {
  icon: string | null;
  type: string | null;
  children: BusinessResourceNode[];
}
const BusinessResourceNode: z.ZodType<BusinessResourceNode> = openRecord({
  id: text,
  code: text,
  name: text,
  icon: optionalText,
  type: optionalText,
  routingPath: nullableText,
  sort: z.number().nullable().default(null),
  children: listOf(z.lazy(() => BusinessResourceNode)),
});

const BusinessApp = openRecord({
  code: text,
  name: text,
  appIcon: optionalText,
  resourceTree: listOf(BusinessResourceNode),
});
export type BusinessApp = z.infer<typeof BusinessApp>;

const EnterpriseAppScopeAccount = openRecord({
  id: text,
  tenantId: nullableText,
  accountCode: nullableText,
  name: nullableText,
  aliasName: nullableText,
});

const EnterpriseAppScope = openRecord({
  appCode: text,
  appName: nullableText,
  appIcon: optionalText,
  accountIds: listOf(text),
  accountCodes: listOf(text),
  accounts: listOf(EnterpriseAppScopeAccount),
});
export type EnterpriseAppScope = z.infer<typeof EnterpriseAppScope>;

/** The identity service's answer about the signed-in member. It calls a company a workspace. */
export const AccessContextResponse = keepingRecord({
  accountId: text,
  workspaceId: text,
  memberId: text,
  account: openRecord({ id: text, status: text, email: nullableText, phone: nullableText }),
  member: openRecord({ id: text, status: text, displayName: nullableText, avatarUrl: nullableText }),
  workspace: openRecord({ id: text, name: text, status: text, ownerMemberId: nullableText }),
  roles: z.array(text),
  resourceCodes: z.array(text),
  enterpriseAppScopes: listOf(EnterpriseAppScope),
  businessApps: listOf(BusinessApp),
  menuTree: z.array(MenuTreeNode),
  orgUnits: z.array(openRecord({ id: text, name: text })).optional(),
});
export type AccessContextResponse = z.infer<typeof AccessContextResponse>;

/** Who the user is in the current company, and what that company grants. */
export type AccessContext = ReturnType<typeof toAccessContext>;

export function toAccessContext(response: AccessContextResponse, clientKind: "web" | "desktop") {
  const { accountId, workspaceId, memberId, account, member, workspace, orgUnits } = response;
  const { roles, resourceCodes, enterpriseAppScopes, businessApps, menuTree } = response;
  return {
    authenticated: true,
    accountId,
    companyId: workspaceId,
    memberId,
    account,
    member,
    company: { ...workspace, id: workspaceId },
    roles,
    resourceCodes,
    enterpriseAppScopes,
    businessApps,
    menuTree,
    ...(orgUnits && { orgUnits }),
    client: { kind: clientKind },
  };
}
