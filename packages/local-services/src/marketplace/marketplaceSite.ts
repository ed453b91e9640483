/*
 * Plays a shop's website for whatever host the browser asked for, with a sign-in in two steps,
 * passkeys, a download and a framed form. The sign-in keeps no state here: the password step puts
 * the account into one cookie, and the code step copies it into a longer-lived one that the other
 * pages read. Forms answer with a 303, so the browser goes on with a GET and reloading doesn't
 * send them again.
 */
import { nonEmptyText, openRecord, PRICE_TRACKER_BOX_PATH, PRICE_TRACKER_BOX_URL } from "@korvane/protocol";
import type { Answer } from "../http/answers.ts";
import type { Call, Service } from "../http/routing.ts";
import type { ServiceRequest } from "../http/ServiceRequest.ts";
import { html, ownScript, page } from "../pages/page.ts";
import { readerIn } from "../reader.ts";
import workPasskeyButtons from "./workPasskeyButtons.page.ts?script";

/** An American one: it speaks English to everybody. */
const MARKETPLACE = readerIn("en");
/**
 * 2,592,000 seconds. With a Max-Age the cookie outlives the browser's session, unlike the one
 * between password and code.
 */
const SIGNED_IN_SECONDS = 30 * 24 * 3600;

/** What a store's browser finds behind the point of presence. It takes any password and code; the record shows which. */
export const marketplaceSite: Service = {
  name: "site",
  host: "site",
  routes: {
    "GET /ap/signin": showSignIn,
    "POST /ap/signin": takePassword,
    "GET /ap/code": showCode,
    "POST /ap/code": takeCode,
    "GET /login": showSignIn,
    [`GET ${PRICE_TRACKER_BOX_PATH}`]: showTrackerBox,
    "GET /product": showProduct,
    "GET /passkey": showPasskey,
    "GET /download/*.csv": sendReport,
    "* /*": showAnyPage,
  },
};

function showSignIn({ request }: Call): Answer {
  // Any query keeps the form open, which is how the "Sign in" link with `?other` lets somebody who
  // is signed in change accounts.
  if (cookieOf(request, "signed-in") && !request.url.search) return goTo("/");
  const form = html`<form method="post" action="/ap/signin">
  <input class="field" id="account" name="account" aria-label="Account" placeholder="Account" autocomplete="username" required>
  <input class="field" id="password" name="password" type="password" aria-label="Password" placeholder="Password" required>
  <button class="primary" id="submit">Sign in</button>
</form>`;
  return page(MARKETPLACE, `Sign in to ${request.url.hostname}`, form);
}

function takePassword({ request }: Call): Answer {
  const { account } = request.requireBody(openRecord({ account: nonEmptyText, password: nonEmptyText }));
  // Encoding keeps a semicolon or an equals sign in the account from breaking the cookie;
  // `cookieOf` decodes it again.
  return goOnTo("/ap/code", `signing-in=${encodeURIComponent(account)}`);
}

function showCode(): Answer {
  const form = html`<form method="post" action="/ap/code">
  <input class="field" id="code" name="code" aria-label="Code" placeholder="Code" autocomplete="one-time-code" required>
  <button class="primary" id="submit">Confirm</button>
</form>`;
  return page(MARKETPLACE, "One-time code", form);
}

function takeCode({ request }: Call): Answer {
  request.requireBody(openRecord({ code: nonEmptyText }));
  const account = cookieOf(request, "signing-in");
  // Without the first step's cookie there is no account to sign in, so the visitor starts over.
  if (!account) return goTo("/ap/signin");
  return goOnTo("/", `signed-in=${encodeURIComponent(account)}; Max-Age=${SIGNED_IN_SECONDS}`);
}

/**
 * The create button's value carries the signed-in account, or a sample one for a visitor who isn't
 * signed in. The script is a function's source text, which the added parentheses call.
 */
function showPasskey({ request }: Call): Answer {
  const content = html`<p id="outcome" role="status"></p>
<div class="buttons pairs">
  <button id="create" value="${cookieOf(request, "signed-in") ?? "ann@example.com"}">Create a passkey</button>
  <button id="use">Use a passkey</button>
</div>
${ownScript(`${workPasskeyButtons}()`)}`;
  return page(MARKETPLACE, "Passkey", content);
}

/** Without the policy of our other pages, which allows no frames. */
function barePage(body: string): Answer {
  return { status: 200, headers: { "content-type": "text/html; charset=utf-8" }, body: `<!doctype html>${body}` };
}

function showTrackerBox(): Answer {
  return barePage(`<title>Price tracker</title><form>
<p><input id="account" aria-label="Account"></p><p><input id="password" type="password" aria-label="Password"></p></form>`);
}

/**
 * The frame loads the tracker's form from an address of its own, so the page holds a sign-in form
 * that isn't part of its own document.
 */
function showProduct(): Answer {
  return barePage(`<title>A product</title><body style="margin:0">
<iframe title="Price tracker" src="${PRICE_TRACKER_BOX_URL}" style="border:0;width:300px;height:200px"></iframe>`);
}

/**
 * Whatever the name of the CSV file asked for, the content is the same, and it is sent as an
 * attachment so that the browser saves it.
 */
function sendReport(): Answer {
  const headers = { "content-type": "text/csv", "content-disposition": "attachment" };
  return { status: 200, headers, body: "sku,units\nA-1,12\nB-2,7\n" };
}

/**
 * Shows host and path because every host ends up at this site, and only the text tells which one
 * the browser believes it is visiting.
 */
function showAnyPage({ request }: Call): Answer {
  const account = cookieOf(request, "signed-in");
  const content = html`<p>This page stands in for ${request.url.hostname}${request.url.pathname}</p>
<p id="who">${account ? `Signed in as ${account}` : "Signed out"}</p>
<nav class="buttons">
  <a class="button" href="/ap/signin?other">Sign in</a>
  <a class="button" href="/passkey">Passkey</a>
  <a class="button" href="/orders">Orders</a>
  <a class="button" href="/download/orders.csv">Download the orders</a>
  <a class="button" href="https://blocked.example/" target="_blank">A site that isn't allowed</a>
</nav>`;
  return page(MARKETPLACE, request.url.hostname, content);
}

const goTo = (location: string): Answer => ({ status: 303, headers: { location } });

/**
 * `Path=/` is needed because the cookie is set under `/ap/` but read on pages outside it. HttpOnly
 * hides it from the page's scripts.
 */
function goOnTo(location: string, cookie: string): Answer {
  return { status: 303, headers: { location, "set-cookie": `${cookie}; Path=/; HttpOnly` } };
}

/**
 * Rewrites the header as a query string, so "a=1; b=x%40y" gives "x@y" for b. A missing header or
 * name gives null. A bare plus would be read as a space, but `encodeURIComponent` never writes
 * one.
 */
function cookieOf(request: ServiceRequest, name: string): string | null {
  return new URLSearchParams(request.header("cookie")?.replaceAll("; ", "&")).get(name);
}
