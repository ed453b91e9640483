import { nonBlankText, openRecord } from "@korvane/protocol";
import { Refusal } from "../http/answers.ts";
import type { Call } from "../http/routing.ts";
import { createSignInLink } from "../logins.ts";
import { type Reader, readerOf } from "../reader.ts";
import type { Member, State } from "../state.ts";
import { lookUp } from "../World.ts";
import { linkForm } from "./deliverLink.ts";
import { html, page } from "./page.ts";

/** The words for a member's roles and a status, as far as the seed has them. */
const CHINESE: Record<string, string> = {
  owner: "所有者",
  admin: "管理员",
  member: "成员",
  suspended: "已暂停",
  disabled: "已停用",
};

export function showSignIn(call: Call) {
  const { state } = call.world;
  const reader = readerOf(call);
  const { say } = reader;
  const choices = Object.entries(state.members).map(([id, member]) => choice(reader, state, id, member));
  return page(
    reader,
    say("Sign in to Korvane", "登录 Korvane"),
    html`<p>${say("Choose a person and a company.", "请选择人员和公司。")}</p>
      <form method="post">
        <fieldset class="card" aria-label="${say("Person and company", "人员和公司")}">${choices}</fieldset>
        <button class="primary" autofocus>${say("Continue", "继续")}</button>
      </form>`,
  );
}

export const continueSignIn = linkForm(({ world, request }) => {
  const member = lookUp(world.state.members, request.requireBody(openRecord({ member: nonBlankText })).member);
  if (!member) throw new Refusal(400, "BAD_REQUEST", "No such member.");
  return createSignInLink(world, member, request.url.searchParams).link;
});

function choice({ say }: Reader, { companies, visitor }: State, memberId: string, member: Member) {
  const company = companies[member.company];
  const wordFor = (code: string) => say(code, lookUp(CHINESE, code) ?? code);
  const obstacle = [company?.status, member.status].find((status) => status !== "active");
  const isChosen = member.account === visitor.account && member.company === visitor.company;
  return html`<label>
    <input type="radio" name="member" value="${memberId}" required ${isChosen ? "checked" : ""}>
    <span><b>${member.displayName}</b><small>${company?.name ?? member.company} · ${member.roles.map(wordFor).join(say(", ", "、"))}</small></span>
    ${obstacle ? html`<em>${wordFor(obstacle)}</em>` : ""}
  </label>`;
}
