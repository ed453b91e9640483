import { buildDeepLink, nonBlankText, openRecord } from "@korvane/protocol";
import { Refusal } from "../http/answers.ts";
import type { Call } from "../http/routing.ts";
import { createLoginSession, schemeOf } from "../logins.ts";
import type { Identity } from "../state.ts";
import type { World } from "../World.ts";
import { linkForm } from "./deliverLink.ts";
import { html, page } from "./page.ts";

interface LinkButton {
  label: string;
  route: string;
  parameters?: Record<string, string>;
  /** The link carries a fresh login session of this person. */
  signsIn?: Identity;
}

const PAGE_LINKS: LinkButton[] = [
  { label: "Inbox", route: "inbox" },
  { label: "Analysis", route: "analysis" },
  { label: "Skills", route: "skills" },
  { label: "App Store", route: "appstore" },
  { label: "Plugins", route: "plugins" },
  { label: "An application", route: "appstore-detail", parameters: { appCode: "AMAZON_VC" } },
  { label: "Notifications", route: "notifications" },
  { label: "New session", route: "new-session" },
  { label: "Settings", route: "settings" },
  { label: "A starred resource", route: "starred", parameters: { resourceId: "r-sales" } },
  { label: "A conversation", route: "conversation", parameters: { sessionId: "session-1" } },
  { label: "A tool replay", route: "agent-tools-replay", parameters: { sessionId: "session-1" } },
  { label: "A file preview", route: "file-preview", parameters: { path: "/etc/hosts" } },
  { label: "An unknown page", route: "nowhere" },
];

export function showLinks({ world }: Call) {
  const buttons = (links: LinkButton[]) =>
    links.map(({ label }) => html`<button name="label" value="${label}">${label}</button>`);
  return page(
    "Links into Korvane",
    html`<form method="post">
      <h2>Session</h2>
      <div class="buttons">${buttons(sessionLinks(world))}</div>
      <h2>Pages</h2>
      <div class="buttons pairs">${buttons(PAGE_LINKS)}</div>
    </form>`,
  );
}

export const followLink = linkForm(({ world, request }) => {
  const { label } = request.requireBody(openRecord({ label: nonBlankText }));
  const link = [...sessionLinks(world), ...PAGE_LINKS].find((candidate) => candidate.label === label);
  if (!link) throw new Refusal(400, "BAD_REQUEST", "No such link.");
  const sessionId = link.signsIn && createLoginSession(world, link.signsIn);
  return buildDeepLink(schemeOf(request.url.searchParams), link.route, { sessionId, ...link.parameters });
});

function sessionLinks({ state }: World): LinkButton[] {
  const members = Object.values(state.members);
  const isVisitor = ({ account }: Identity) => account === state.visitor.account;
  const companyName = ({ company }: Identity) => state.companies[company]?.name ?? company;
  return [
    ...members.filter(isVisitor).map((member) => ({
      label: `Switch ${member.displayName} to ${companyName(member)}`,
      route: "workspace/switch",
      parameters: { accountId: member.account, companyId: member.company, source: "web" },
      signsIn: member,
    })),
    ...members
      .filter((member) => !isVisitor(member))
      .map((member) => ({
        label: `Sign in as ${member.displayName} at ${companyName(member)}`,
        route: "auth/callback",
        signsIn: member,
      })),
    { label: "Sign in with an expired session", route: "auth/callback", parameters: { sessionId: "expired" } },
    { label: "Sign in without a session", route: "auth/callback" },
  ];
}
