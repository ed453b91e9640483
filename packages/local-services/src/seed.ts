import { acmeAccounts } from "./accountSeed.ts";
import { acmeApplications } from "./applicationSeed.ts";
import { acmeDatasets } from "./datasetSeed.ts";
import type { BusinessApp, Member, MenuNode, Notification, State, TaskSuggestions } from "./state.ts";
import { acmeStores } from "./stores/storeSeed.ts";

export type SeedName = "default" | "empty";
export type Seed = Omit<State, "port" | "tlsPort" | "keys" | "clock">;

const HOUR_MS = 3_600_000;
const MANAGER_RIGHTS = ["enterprise-apps:app-market:manage", "enterprise-apps:my-apps:manage", "role:manage"];

/** "empty" has the same people and companies, but nothing in them. */
export function buildSeed(name: SeedName, now: number, consoleOrigin: string): Seed {
  const filled = name === "default";
  const messages = filled ? acmeNotifications(now, consoleOrigin) : [];
  return {
    counters: { c: 3, m: 5, n: messages.length },
    accessTokenSeconds: 3600,
    proxyTokenSeconds: 3600,
    visitor: { account: "a1", company: "c1" },
    people: {
      a1: { email: "ann@example.com", status: "active" },
      a2: { email: "wang.bo@example.com", status: "active" },
      a3: { email: "cy@example.com", status: "active" },
    },
    companies: {
      c1: { name: "Acme", status: "active", businessApps: filled ? acmeBusinessApps() : [] },
      c2: { name: "Beta Trading", status: "active", businessApps: [] },
      c3: { name: "Closed Ltd", status: "suspended", businessApps: [] },
    },
    members: {
      m1: member("a1", "c1", "Ann Lee", { roles: ["owner"], resourceCodes: [...MANAGER_RIGHTS] }),
      m2: member("a1", "c2", "Ann Lee", { roles: ["admin"] }),
      m3: member("a1", "c3", "Ann Lee"),
      m4: member("a2", "c1", "王波"),
      m5: member("a3", "c1", "Cy Stone", { status: "disabled" }),
    },
    creditAccounts: filled
      ? {
          m1: { quotaStatus: "NORMAL", orgCapped: false, quota: 5000 },
          m2: { quotaStatus: "DISABLED", orgCapped: false, quota: null },
          m4: { quotaStatus: "CAPPED", orgCapped: false, quota: 500 },
        }
      : {},
    applications: filled ? { c1: acmeApplications() } : {},
    applicationAccounts: filled ? { c1: acmeAccounts() } : {},
    datasets: filled ? { c1: acmeDatasets(now) } : {},
    taskSuggestions: filled ? { c1: acmeTaskSuggestions() } : {},
    stores: filled ? acmeStores(now) : {},
    runtimeSessions: {},
    loginSessions: {},
    logins: {},
    handoffs: {},
    consoleSessions: {},
    mcpCodes: {},
    mcpTokens: {},
    routingRules: {},
    routingPacks: {},
    notificationFeeds: { c1: { messages, reads: [], latestSeq: messages.length } },
    turnFeedbackIds: {},
    uploadTokens: {},
    objects: {},
    release: null,
  };
}

function member(account: string, company: string, displayName: string, rest: Partial<Member> = {}): Member {
  const ordinary = { avatarUrl: null, status: "active", roles: ["member"], resourceCodes: [] };
  return { account, company, displayName, ...ordinary, ...rest };
}

function acmeBusinessApps(): BusinessApp[] {
  const page = (code: string, name: string, routingPath: string): MenuNode => ({
    ...branch(code, name, []),
    routingPath,
  });
  const branch = (code: string, name: string, children: MenuNode[]): MenuNode => ({
    id: `r-${code}`,
    code,
    name,
    routingPath: null,
    children,
  });
  return [
    {
      code: "AMAZON_VC",
      name: "Vendor Central",
      resourceTree: [
        page("orders", "Purchase orders", "/erp/vendor/orders"),
        branch("finance", "Finance", [
          branch("invoices", "Invoices", [page("disputes", "Disputes", "/erp/vendor/finance/invoices/disputes")]),
        ]),
        page("restricted", "Restricted list", "/erp/restricted/list"),
      ],
    },
    { code: "shop", name: "Shop", resourceTree: [page("sales", "Sales", "/bi/u1/sales")] },
  ];
}

function acmeTaskSuggestions(): TaskSuggestions {
  return {
    templates: [
      {
        id: "t1",
        name: "Weekly sales report",
        description: "Sales, returns and ad spend of the week, with what changed most.",
        query: "Sum up last week's sales, returns and ad spend by store, and explain the five biggest changes.",
      },
      {
        id: "t2",
        name: "Restock warning",
        description: "Products that run out within three weeks.",
        query: "List the products with less than three weeks of stock, with supplier and delivery time.",
      },
      { id: "t3", name: "Competitor prices", description: null, query: "Compare our prices with competing listings." },
    ],
    guidePrompts: [
      {
        id: "g1",
        name: "Remind me of listings that run out of stock",
        icon: "bell",
        query: "Every morning at 9, tell me which listings will run out of stock this week.",
      },
      {
        id: "g2",
        name: "Collect new reviews every day",
        icon: "tray",
        query: "Every evening at 6, collect the new reviews of all stores and sort them by subject.",
      },
      {
        id: "g3",
        name: "Keep an eye on ad spend",
        icon: "refresh",
        query: "Every 2 hours, check whether a campaign spends more than usual.",
      },
    ],
  };
}

function acmeNotifications(now: number, consoleOrigin: string): Notification[] {
  const kinds: [title: string, summary: string, actionUrl: string | null][] = [
    ["An authorization expires soon", "Renew the TikTok shop in the console.", "/app/enterprise/my-apps"],
    ["New purchase orders", "Twelve orders wait for confirmation.", `${consoleOrigin}/erp/vendor/orders`],
    ["The weekly report is ready", "It is in your inbox.", "app://workspace/inbox"],
    ["Marketplace fees change", "Read the announcement.", "https://example.com/fees"],
    ["A link that leads nowhere", "Its address can't be read.", "http://"],
    ["Stock has been counted", "Nothing needs your attention.", null],
  ];
  const messages = Array.from({ length: 5 }, () => kinds).flat();
  return messages.map(([title, summary, actionUrl], index) => ({
    id: `n${index + 1}`,
    seq: index + 1,
    channel: "notification",
    title,
    summary: index === messages.length - 1 ? `${summary} `.repeat(20).trim() : summary,
    actionUrl,
    isRead: index < 6,
    createdAt: new Date(now - (messages.length - index) * 3 * HOUR_MS).toISOString(),
  }));
}
