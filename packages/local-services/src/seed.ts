/*
 * Builds the state that the local services start from: people, companies and memberships, and with
 * "default" also sample content for them. The records refer to each other by ids written out by
 * hand, such as a member's account and company, so these have to agree across the parts. The time,
 * the console's origin and the language are passed in, and the sample notifications are dated back
 * from that time.
 */
import { acmeAccounts } from "./accountSeed.ts";
import { acmeApplications } from "./applicationSeed.ts";
import { acmeDatasets } from "./datasetSeed.ts";
import { type Language, type Reader, readerIn } from "./reader.ts";
import type { BusinessApp, Member, MenuNode, Notification, State, TaskSuggestions } from "./state.ts";
import { acmeStores } from "./stores/storeSeed.ts";

export type SeedName = "default" | "empty";
/**
 * The omitted parts must be added before this is a whole `State`.
 */
export type Seed = Omit<State, "port" | "tlsPort" | "keys" | "clock">;

const HOUR_MS = 3_600_000;
/**
 * Spread into a new array where a member gets them, so that a change to that member's rights
 * leaves this list alone.
 */
const MANAGER_RIGHTS = ["enterprise-apps:app-market:manage", "enterprise-apps:my-apps:manage", "role:manage"];

/** "empty" has the same people and companies, but nothing in them. */
export function buildSeed(name: SeedName, now: number, consoleOrigin: string, language: Language): Seed {
  const { say } = readerIn(language);
  const filled = name === "default";
  // Built ahead of the rest because the counter `n` and the feed's `latestSeq` both depend on how
  // many there are: 30 in the default seed, 0 in the empty one.
  const messages = filled ? acmeNotifications(say, now, consoleOrigin) : [];
  // The counters stand at the highest number used below for each letter: c3, m5 and, when filled,
  // n30. Whoever adds a company or member by hand has to raise them too, or a new id could repeat
  // an old one. Account a1 belongs to all three companies, one of them suspended, and m5 is a
  // disabled member, so those cases exist in the empty seed as well.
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
      c1: { name: "Acme", status: "active", businessApps: filled ? acmeBusinessApps(say) : [] },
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
    taskSuggestions: filled ? { c1: acmeTaskSuggestions(say) } : {},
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

/**
 * `rest` is spread last and so wins over the ordinary values: m2 passes only its roles, and keeps
 * the status "active" and no resource codes.
 */
function member(account: string, company: string, displayName: string, rest: Partial<Member> = {}): Member {
  // Made anew in each call, so that two members don't share one array of roles or codes.
  const ordinary = { avatarUrl: null, status: "active", roles: ["member"], resourceCodes: [] };
  return { account, company, displayName, ...ordinary, ...rest };
}

function acmeBusinessApps(say: Reader["say"]): BusinessApp[] {
  // It may use `branch`, which is declared below it, because it is first called after both exist.
  const page = (code: string, name: string, routingPath: string): MenuNode => ({
    ...branch(code, name, []),
    routingPath,
  });
  // A null `routingPath` marks a node that only groups others. The id is derived from the code, so
  // two nodes with the same code would get the same id.
  const branch = (code: string, name: string, children: MenuNode[]): MenuNode => ({
    id: `r-${code}`,
    code,
    name,
    routingPath: null,
    children,
  });
  // The disputes page lies two branches deep, under finance and then invoices, so a menu has to
  // handle more than one level.
  return [
    {
      code: "AMAZON_VC",
      name: "Vendor Central",
      resourceTree: [
        page("orders", say("Purchase orders", "采购订单"), "/erp/vendor/orders"),
        branch("finance", say("Finance", "财务"), [
          branch("invoices", say("Invoices", "发票"), [
            page("disputes", say("Disputes", "争议"), "/erp/vendor/finance/invoices/disputes"),
          ]),
        ]),
        page("restricted", say("Restricted list", "受限列表"), "/erp/restricted/list"),
      ],
    },
    { code: "shop", name: say("Shop", "商店"), resourceTree: [page("sales", say("Sales", "销售"), "/bi/u1/sales")] },
  ];
}

/**
 * Each text is given in English and Chinese, and `say` chooses between them; the ids don't depend
 * on the language.
 */
function acmeTaskSuggestions(say: Reader["say"]): TaskSuggestions {
  // The last template has no description, so a reader of this list must cope with null there.
  return {
    templates: [
      {
        id: "t1",
        name: say("Weekly sales report", "每周销售报告"),
        description: say(
          "Sales, returns and ad spend of the week, with what changed most.",
          "本周的销售、退货和广告花费，以及变化最大的地方。",
        ),
        query: say(
          "Sum up last week's sales, returns and ad spend by store, and explain the five biggest changes.",
          "按店铺汇总上周的销售、退货和广告花费，并解释变化最大的五项。",
        ),
      },
      {
        id: "t2",
        name: say("Restock warning", "补货提醒"),
        description: say("Products that run out within three weeks.", "三周内会断货的商品。"),
        query: say(
          "List the products with less than three weeks of stock, with supplier and delivery time.",
          "列出库存不足三周的商品，附上供应商和交货时间。",
        ),
      },
      {
        id: "t3",
        name: say("Competitor prices", "竞品价格"),
        description: null,
        query: say("Compare our prices with competing listings.", "把我们的价格和竞品的价格做比较。"),
      },
    ],
    guidePrompts: [
      {
        id: "g1",
        name: say("Remind me of listings that run out of stock", "提醒我哪些商品快断货"),
        icon: "bell",
        query: say(
          "Every morning at 9, tell me which listings will run out of stock this week.",
          "每天早上 9 点，告诉我本周哪些商品会断货。",
        ),
      },
      {
        id: "g2",
        name: say("Collect new reviews every day", "每天收集新评价"),
        icon: "tray",
        query: say(
          "Every evening at 6, collect the new reviews of all stores and sort them by subject.",
          "每天晚上 6 点，收集所有店铺的新评价并按主题分类。",
        ),
      },
      {
        id: "g3",
        name: say("Keep an eye on ad spend", "留意广告花费"),
        icon: "refresh",
        query: say(
          "Every 2 hours, check whether a campaign spends more than usual.",
          "每隔 2 小时，检查是否有广告活动的花费高于平时。",
        ),
      },
    ],
  };
}

function acmeNotifications(say: Reader["say"], now: number, consoleOrigin: string): Notification[] {
  // One sample for each kind of target: a path without an origin, a full address in the console,
  // an address with the application's own scheme, an outside page, an address without a host that
  // can't be parsed, and none at all.
  const kinds: [title: string, summary: string, actionUrl: string | null][] = [
    [
      say("An authorization expires soon", "有一项授权即将过期"),
      say("Renew the TikTok shop in the console.", "请在控制台续期 TikTok 店铺。"),
      "/app/enterprise/my-apps",
    ],
    [
      say("New purchase orders", "新的采购订单"),
      say("Twelve orders wait for confirmation.", "有 12 个订单等待确认。"),
      `${consoleOrigin}/erp/vendor/orders`,
    ],
    [
      say("The weekly report is ready", "每周报告已生成"),
      say("It is in your inbox.", "请在收件箱中查看。"),
      "app://workspace/inbox",
    ],
    [
      say("Marketplace fees change", "平台费用调整"),
      say("Read the announcement.", "请阅读公告。"),
      "https://example.com/fees",
    ],
    [
      say("A link that leads nowhere", "一个打不开的链接"),
      say("Its address can't be read.", "它的地址无法识别。"),
      "http://",
    ],
    [
      say("Stock has been counted", "库存盘点已完成"),
      say("Nothing needs your attention.", "没有需要处理的内容。"),
      null,
    ],
  ];
  // Five rounds of the six kinds make 30 messages, enough to fill several small pages. The rounds
  // share their tuples, but the step below makes a new object for each message.
  const messages = Array.from({ length: 5 }, () => kinds).flat();
  // The order is oldest first, as the feed's listing relies on, and `id` and `seq` run together
  // from 1 to 30. Each message is three hours younger than the one before: the first is 90 hours
  // old, the last 3. The six oldest are read, which leaves 24 unread. The newest has its summary
  // repeated 20 times, so that one long text is among the first shown.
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
