/*
 * Asks a person whether an MCP client may have access, and sends the browser back to the client
 * with the answer. The GET page checks the query and shows whose account is meant. Its form names
 * no action, so the POST comes to the same address with the same query, and the client's request
 * needs no storage in between. Allowing leaves a code in the world's state.
 */
import { nonEmptyText, openRecord, z } from "@korvane/protocol";
import { isLoopbackHost } from "@korvane/settings";
import { type Answer, Refusal } from "../http/answers.ts";
import type { Call, Service } from "../http/routing.ts";
import { required } from "../http/ServiceRequest.ts";
import { ONE_TIME_SESSION_MS } from "../logins.ts";
import { readerOf } from "../reader.ts";
import type { Identity } from "../state.ts";
import type { World } from "../World.ts";
import { html, page } from "./page.ts";

export const AUTHORIZATION_PATH = "/oauth/authorize";

const Asked = openRecord({
  // A code must not leave this machine.
  redirect_uri: z
    .string()
    .refine((uri) => uri.startsWith("http://") && URL.canParse(uri) && isLoopbackHost(new URL(uri).hostname)),
  state: nonEmptyText,
  client_id: nonEmptyText,
  code_challenge: nonEmptyText,
  code_challenge_method: z.literal("S256"),
});
const Decided = openRecord({ decision: z.enum(["allow", "deny"]) });

/** Where a person lets an MCP client use the sample server. */
export const authorizationSite: Service = {
  name: "authorization",
  host: "secure",
  routes: { [`GET ${AUTHORIZATION_PATH}`]: showAuthorization, [`POST ${AUTHORIZATION_PATH}`]: takeDecision },
};

/** The address to which the page sends the browser: with a code for whoever allows, else with the refusal. */
export function decideAuthorization(world: World, pageUrl: URL, allowing: Identity | undefined): URL {
  // The POST comes without passing the page's check, so the query is checked here again. Of a
  // repeated parameter, the last value counts.
  const asked = required(Asked, Object.fromEntries(pageUrl.searchParams));
  const { redirect_uri: redirectUri, client_id: clientId, code_challenge: challenge } = asked;
  const redirect = new URL(redirectUri);
  // Parameters that the redirect address already has stay, apart from those set here by name.
  redirect.searchParams.set("state", asked.state);
  if (allowing) {
    const code = world.nextSecret("mc");
    const expiresAt = world.now() + ONE_TIME_SESSION_MS;
    // The code is bound to the client, address and challenge it was asked with, and to the
    // identity that allowed it.
    world.state.mcpCodes[code] = { ...allowing, redirectUri, clientId, challenge, expiresAt };
    redirect.searchParams.set("code", code);
  } else redirect.searchParams.set("error", "access_denied");
  return redirect;
}

function showAuthorization(call: Call): Answer {
  const { request } = call;
  const { state } = call.world;
  const reader = readerOf(call);
  const { say } = reader;
  const { host } = new URL(request.requireQuery(Asked).redirect_uri);
  const { account, company } = state.visitor;
  return page(
    reader,
    say("Allow access?", "允许访问？"),
    html`<p>${say("Korvane asks to use the MCP server “Sample orders”.", "Korvane 请求使用 MCP 服务器“Sample orders”。")}</p>
      <dl class="card">
        <div><dt>${say("Account", "账号")}</dt><dd>${state.people[account]?.email ?? account}</dd></div>
        <div><dt>${say("Company", "公司")}</dt><dd>${state.companies[company]?.name ?? company}</dd></div>
        <div><dt>${say("Returns to", "返回到")}</dt><dd>${host}</dd></div>
      </dl>
      <form method="post" class="pairs">
        <button name="decision" value="deny">${say("Deny", "拒绝")}</button>
        <button name="decision" value="allow" class="primary">${say("Allow", "允许")}</button>
      </form>`,
  );
}

function takeDecision({ world, request }: Call): Answer {
  // Browsers name the sending site in this header, so a form on a foreign page can't allow access
  // in the visitor's name. A missing header is refused as well.
  if (request.header("origin") !== `https://${request.url.host}`) {
    throw new Refusal(403, "PERMISSION_DENIED", "The form was sent from another site.");
  }
  // Denying is no error here: it passes on no identity, which becomes "access_denied" in the
  // redirect.
  const allowing = request.requireBody(Decided).decision === "allow" ? world.state.visitor : undefined;
  // After a 303 the browser goes on with a GET, so the form's body isn't sent on to the client.
  return { status: 303, headers: { location: decideAuthorization(world, request.url, allowing).href } };
}
