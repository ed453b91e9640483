/*
 * Lets a browser into the web console and guards its pages. followHandoff trades the session id in
 * a link for a cookie and redirects to the page that was wanted. Later requests pass through
 * forConsoleMember, which finds the identity behind the cookie and hands the wrapped page a call
 * that knows its member and company. The two meet in the world's consoleSessions.
 */
import type { Answer } from "../http/answers.ts";
import { APPLICATION_ORIGIN } from "../http/createRequestListener.ts";
import type { Handler, MemberCall } from "../http/routing.ts";
import { requireMembership } from "../logins.ts";
import { type Reader, readerIn, readerOf } from "../reader.ts";
import { lookUp, useUp, type World } from "../World.ts";
import { html, ownScript, page } from "./page.ts";
import passRequestsOn from "./passRequestsOn.page.ts?script";

/**
 * The name is put into a pattern unescaped, so it must hold no character with a meaning there.
 */
const COOKIE = "console-session";

/** Trades a one-time session for the console's cookie. */
export function followHandoff(world: World, url: URL, reader: Reader = readerIn("en")): Answer {
  const handoff = useUp(world.state.handoffs, url.searchParams.get("sessionId") ?? "", world.now());
  // Without a handoff no session is made and no cookie set.
  if (!handoff) {
    const { say } = reader;
    const advice = say("Open the page again from Korvane.", "请从 Korvane 重新打开此页面。");
    return page(reader, say("Link expired", "链接已过期"), html`<p>${advice}</p>`, 410);
  }
  const cookie = world.nextSecret("cs");
  // The cookie is just a key to this entry; account and company stay on the server.
  world.state.consoleSessions[cookie] = { account: handoff.account, company: handoff.company };
  // The target path is joined to the origin as plain text, so it has to bring its own leading
  // slash.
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
    // The name must stand at the start or behind "; ", so "x-console-session=1" doesn't count.
    // From "a=1; console-session=cs1" this takes "cs1".
    const cookie = new RegExp(`(?:^|; )${COOKIE}=([^;]+)`).exec(request.header("cookie") ?? "")?.[1];
    const identity = lookUp(world.state.consoleSessions, cookie ?? "");
    // A request without a cookie and one with an unknown value end alike, in a 401.
    if (!identity) {
      const reader = readerOf(call);
      const advice = reader.say("Open this page from Korvane.", "请从 Korvane 打开此页面。");
      return page(reader, reader.say("Not signed in", "未登录"), html`<p>${advice}</p>`, 401);
    }
    // The membership is looked up for each request, not kept in the session, so a change to it
    // shows at once. Spread last, its fields win over those of the call.
    return handler({ ...call, ...requireMembership(world, identity) });
  };
}

/**
 * Stands for any page of the console, and shows whose it is, so that a wrong company is seen at once. Its buttons ask the
 * application for what a console page may ask for.
 */
export function showConsolePage(call: MemberCall): Answer {
  const { world, request, member, company } = call;
  const reader = readerOf(call);
  const { say } = reader;
  // Keyed by the label in the reader's language, so two labels must not be the same in either one,
  // or the later request replaces the earlier.
  const requests = {
    [say("Open a menu", "打开菜单")]: {
      type: "KORVANE_ADMIN_OPEN_MENU",
      version: 1,
      routingPath: "/erp/vendor/finance/invoices/disputes",
    },
    [say("Open a dataset", "打开数据集")]: {
      type: "KORVANE_BI_OPEN_ADMIN_TARGET",
      url: `${world.origin("console")}/data-assets?targetPath=/datasets/orders`,
    },
    [say("Ask in the chat", "在会话中询问")]: {
      type: "KORVANE_ADMIN_OPEN_CHAT",
      version: 1,
      skillId: "bi-dashboard",
      prompt: say(
        `What should I look at on ${request.url.pathname}?`,
        `${request.url.pathname} 页面上有哪些需要关注的内容？`,
      ),
    },
  };
  // Each button carries its whole message as JSON and starts hidden, so without a script the page
  // shows none.
  const buttons = Object.entries(requests).map(
    ([label, message]) => html`<button hidden data-message="${JSON.stringify(message)}">${label}</button>`,
  );
  // The script is put in as source text and called there; JSON.stringify makes the origin a quoted
  // literal in that call.
  return page(
    reader,
    say("Web console", "网页控制台"),
    html`<dl class="card">
      <div><dt>${say("Account", "账号")}</dt><dd>${member.displayName} (${member.account})</dd></div>
      <div><dt>${say("Company", "公司")}</dt><dd>${company.name} (${member.company})</dd></div>
      <div><dt>${say("Path", "路径")}</dt><dd>${request.url.pathname + request.url.search}</dd></div>
    </dl>
    <div class="buttons">${buttons}</div>
    ${ownScript(`${passRequestsOn}(${JSON.stringify(APPLICATION_ORIGIN)})`)}`,
  );
}
