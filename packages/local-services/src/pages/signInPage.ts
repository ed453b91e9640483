import { nonBlankText, openRecord } from "@korvane/protocol";
import { Refusal } from "../http/answers.ts";
import type { Call } from "../http/routing.ts";
import { createSignInLink } from "../logins.ts";
import type { Member, State } from "../state.ts";
import { lookUp } from "../World.ts";
import { linkForm } from "./deliverLink.ts";
import { html, page } from "./page.ts";

export function showSignIn({ world }: Call) {
  const choices = Object.entries(world.state.members).map(([id, member]) => choice(world.state, id, member));
  return page(
    "Sign in to Korvane",
    html`<p>Choose a person and a company.</p>
      <form method="post">
        <fieldset class="card" aria-label="Person and company">${choices}</fieldset>
        <button class="primary" autofocus>Continue</button>
      </form>`,
  );
}

export const continueSignIn = linkForm(({ world, request }) => {
  const member = lookUp(world.state.members, request.requireBody(openRecord({ member: nonBlankText })).member);
  if (!member) throw new Refusal(400, "BAD_REQUEST", "No such member.");
  return createSignInLink(world, member, request.url.searchParams).link;
});

function choice({ companies, visitor }: State, memberId: string, member: Member) {
  const company = companies[member.company];
  const obstacle = [company?.status, member.status].find((status) => status !== "active");
  const isChosen = member.account === visitor.account && member.company === visitor.company;
  return html`<label>
    <input type="radio" name="member" value="${memberId}" required ${isChosen ? "checked" : ""}>
    <span><b>${member.displayName}</b><small>${company?.name ?? member.company} · ${member.roles.join(", ")}</small></span>
    ${obstacle ? html`<em>${obstacle}</em>` : ""}
  </label>`;
}
