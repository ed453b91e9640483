/*
 * Offers buttons that open links into the application, some of them with a login. A press posts
 * only the button's label, and followLink finds the link by it in lists built anew from the
 * current state. The link itself is made at that moment, then linkForm delivers it. So the labels
 * serve as ids, and showing the page creates no login session.
 */
import { buildDeepLink, nonBlankText, openRecord } from "@korvane/protocol";
import { Refusal } from "../http/answers.ts";
import type { Call } from "../http/routing.ts";
import { createLoginSession, schemeOf } from "../logins.ts";
import { readerOf } from "../reader.ts";
import type { Identity } from "../state.ts";
import type { World } from "../World.ts";
import { linkForm } from "./deliverLink.ts";
import { html, page } from "./page.ts";

interface LinkButton {
  /** Also names the link when the form is sent. */
  label: string;
  /**
   * Only for display; it is never sent or compared.
   */
  chinese: string;
  /**
   * The place in the application, as buildDeepLink takes it.
   */
  route: string;
  parameters?: Record<string, string>;
  /** The link carries a fresh login session of this person. */
  signsIn?: Identity;
}

/**
 * The same for everyone, and none of these signs anybody in.
 */
const PAGE_LINKS: LinkButton[] = [
  { label: "Inbox", chinese: "收件箱", route: "inbox" },
  { label: "Analysis", chinese: "分析", route: "analysis" },
  { label: "Skills", chinese: "技能", route: "skills" },
  { label: "App Store", chinese: "应用市场", route: "appstore" },
  { label: "Plugins", chinese: "插件", route: "plugins" },
  { label: "An application", chinese: "某个应用", route: "appstore-detail", parameters: { appCode: "AMAZON_VC" } },
  { label: "Notifications", chinese: "通知", route: "notifications" },
  { label: "New session", chinese: "新建会话", route: "new-session" },
  { label: "Settings", chinese: "设置", route: "settings" },
  { label: "A starred resource", chinese: "收藏的资源", route: "starred", parameters: { resourceId: "r-sales" } },
  { label: "A conversation", chinese: "某个会话", route: "conversation", parameters: { sessionId: "session-1" } },
  { label: "A tool replay", chinese: "工具回放", route: "agent-tools-replay", parameters: { sessionId: "session-1" } },
  { label: "A file preview", chinese: "文件预览", route: "file-preview", parameters: { path: "/etc/hosts" } },
  { label: "An unknown page", chinese: "未知页面", route: "nowhere" },
];

export function showLinks(call: Call) {
  const { world } = call;
  const reader = readerOf(call);
  const { say } = reader;
  // The value stays English in both languages, so followLink needn't know which one the reader
  // saw.
  const buttons = (links: LinkButton[]) =>
    links.map(({ label, chinese }) => html`<button name="label" value="${label}">${say(label, chinese)}</button>`);
  return page(
    reader,
    say("Links into Korvane", "打开 Korvane 的链接"),
    html`<form method="post">
      <h2>${say("Session", "登录状态")}</h2>
      <div class="buttons">${buttons(sessionLinks(world))}</div>
      <h2>${say("Pages", "页面")}</h2>
      <div class="buttons pairs">${buttons(PAGE_LINKS)}</div>
    </form>`,
  );
}

export const followLink = linkForm(({ world, request }) => {
  const { label } = request.requireBody(openRecord({ label: nonBlankText }));
  // The first match wins, with the session links ahead of the pages, so a label used twice would
  // reach only its first link.
  const link = [...sessionLinks(world), ...PAGE_LINKS].find((candidate) => candidate.label === label);
  if (!link) throw new Refusal(400, "BAD_REQUEST", "No such link.");
  // Made only for a link that signs in, and afresh at each press; for the others this is
  // undefined.
  const sessionId = link.signsIn && createLoginSession(world, link.signsIn);
  // The link's own parameters come last and win: the expired login has no signsIn, and its
  // "expired" replaces the undefined id. The form posts to the page's own address, so a scheme
  // chosen in the query is still there.
  return buildDeepLink(schemeOf(request.url.searchParams), link.route, { sessionId, ...link.parameters });
});

/**
 * Built from the state at each call. If a person or company is renamed after the page was shown,
 * the old label finds nothing and is refused with a 400.
 */
function sessionLinks({ state }: World): LinkButton[] {
  const members = Object.values(state.members);
  const isVisitor = ({ account }: Identity) => account === state.visitor.account;
  // A company that isn't in the state goes by its id.
  const companyName = ({ company }: Identity) => state.companies[company]?.name ?? company;
  // Each membership gives one button. A visitor who belongs to two companies gets two to switch
  // with, and a membership of anyone else gives one to sign in. The last two entries play logins
  // that lack a fresh session.
  return [
    ...members.filter(isVisitor).map((member) => ({
      label: `Switch ${member.displayName} to ${companyName(member)}`,
      chinese: `${member.displayName}切换到 ${companyName(member)}`,
      route: "workspace/switch",
      parameters: { accountId: member.account, companyId: member.company, source: "web" },
      signsIn: member,
    })),
    ...members
      .filter((member) => !isVisitor(member))
      .map((member) => ({
        label: `Sign in as ${member.displayName} at ${companyName(member)}`,
        chinese: `以${member.displayName}的身份登录 ${companyName(member)}`,
        route: "auth/callback",
        signsIn: member,
      })),
    {
      label: "Sign in with an expired session",
      chinese: "用过期的会话登录",
      route: "auth/callback",
      parameters: { sessionId: "expired" },
    },
    { label: "Sign in without a session", chinese: "不带会话登录", route: "auth/callback" },
  ];
}
