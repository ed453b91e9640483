import type { Answer } from "../http/answers.ts";
import { APPLICATION_ORIGIN } from "../http/createRequestListener.ts";
import type { Handler, MemberCall } from "../http/routing.ts";
import { requireMembership } from "../logins.ts";
import { lookUp, useUp, type World } from "../World.ts";
import { html, ownScript, page } from "./page.ts";
import passRequestsOn from "./passRequestsOn.page.ts?script";

const COOKIE = "console-session";

/** Trades a one-time session for the console's cookie. */
export function followHandoff(world: World, url: URL): Answer {
  const handoff = useUp(world.state.handoffs, url.searchParams.get("sessionId") ?? "", world.now());
  if (!handoff) return page("Link expired", html`<p>Open the page again from Korvane.</p>`, 410);
  const cookie = world.nextSecret("cs");
  world.state.consoleSessions[cookie] = { account: handoff.account, company: handoff.company };
  return {
    status: 302,
    headers: {
      location: new URL(world.origin("console") + handoff.targetPath).href,
      // No other kind of cookie survives in a frame of the application.
      "set-cookie": `${COOKIE}=${cookie}; Path=/; HttpOnly; SameSite=None; Secure; Partitioned`,
    },
  };
}

/** A page that needs the console's cookie. */
export function forConsoleMember(handler: Handler<MemberCall>): Handler {
  return (call) => {
    const { world, request } = call;
    const cookie = new RegExp(`(?:^|; )${COOKIE}=([^;]+)`).exec(request.header("cookie") ?? "")?.[1];
    const identity = lookUp(world.state.consoleSessions, cookie ?? "");
    if (!identity) return page("Not signed in", html`<p>Open this page from Korvane.</p>`, 401);
    return handler({ ...call, ...requireMembership(world, identity) });
  };
}

/**
 * Stands for any page of the console, and shows whose it is, so that a wrong company is seen at once. Its buttons ask the
 * application for what a console page may ask for.
 */
export function showConsolePage({ world, request, member, company }: MemberCall): Answer {
  const requests = {
    "Open a menu": {
      type: "KORVANE_ADMIN_OPEN_MENU",
      version: 1,
      routingPath: "/erp/vendor/finance/invoices/disputes",
    },
    "Open a dataset": {
      type: "KORVANE_BI_OPEN_ADMIN_TARGET",
      url: `${world.origin("console")}/data-assets?targetPath=/datasets/orders`,
    },
    "Ask in the chat": {
      type: "KORVANE_ADMIN_OPEN_CHAT",
      version: 1,
      skillId: "bi-dashboard",
      prompt: `What should I look at on ${request.url.pathname}?`,
    },
  };
  const buttons = Object.entries(requests).map(
    ([label, message]) => html`<button hidden data-message="${JSON.stringify(message)}">${label}</button>`,
  );
  return page(
    "Web console",
    html`<dl class="card">
      <div><dt>Account</dt><dd>${member.displayName} (${member.account})</dd></div>
      <div><dt>Company</dt><dd>${company.name} (${member.company})</dd></div>
      <div><dt>Path</dt><dd>${request.url.pathname + request.url.search}</dd></div>
    </dl>
    <div class="buttons">${buttons}</div>
    ${ownScript(`${passRequestsOn}(${JSON.stringify(APPLICATION_ORIGIN)})`)}`,
  );
}
