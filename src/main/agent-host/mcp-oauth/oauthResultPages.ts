/*
 * Builds the pages a browser shows at the end of an MCP OAuth authorization.
 * `selectOAuthResultPage` picks a fixed page by the callback's `error`, while the pages for
 * invalid and undelivered callbacks are chosen by the listener. `renderOAuthResultPage` then puts
 * text, icon and styles into one document. The texts go into the markup unescaped, so they have to
 * stay constants and never carry anything from the callback.
 */
import { buildDeepLink, MCP_OAUTH_CALLBACK_PATH } from "@korvane/protocol";
import { DEEP_LINK_SCHEME } from "#shared/release.ts";

export interface OAuthResultPage {
  /** Also the heading. */
  title: string;
  description: string;
  /**
   * Serves both as the key into `ICONS` and as a class name in `STYLES`, so a new tone needs an
   * entry in each.
   */
  tone: "success" | "failure";
  /** Carries the link back to the application. */
  closable: boolean;
}

export const OAUTH_CONNECTED_PAGE: OAuthResultPage = {
  title: "已连接至 Korvane",
  description: "授权已完成。你现在可以返回 Korvane，继续使用 MCP 服务。",
  tone: "success",
  closable: true,
};
/**
 * `failure` is a function declaration and can be called above its place in the module.
 */
export const OAUTH_INVALID_LINK_PAGE = failure("授权未完成", "此授权链接无效或已处理，请返回 Korvane 后重新发起授权。");
export const OAUTH_DENIED_PAGE = failure("授权未完成", "你拒绝了授权，请返回 Korvane 后重试。");
export const OAUTH_UNAVAILABLE_PAGE = failure("授权未完成", "授权服务暂时不可用，请返回 Korvane 后重试。");
export const OAUTH_UNDELIVERED_PAGE = failure("未能完成授权", "授权结果未能发送到 Korvane，请返回应用后重试。");

/**
 * Expects a callback that was already validated, as a missing `error` alone counts as success.
 * "access_denied" gives the page for a refusal, and any other error, such as "server_error", the
 * one for an unavailable service.
 */
export function selectOAuthResultPage(callback: URL): OAuthResultPage {
  const error = callback.searchParams.get("error");
  if (error === null) return OAUTH_CONNECTED_PAGE;
  return error === "access_denied" ? OAUTH_DENIED_PAGE : OAUTH_UNAVAILABLE_PAGE;
}

/** Self-contained, since the listener is gone once it has answered. Its script takes the code out of the address bar. */
export function renderOAuthResultPage({ title, description, tone, closable }: OAuthResultPage): string {
  // The broker answers a link with this path and no query by bringing the application to the
  // front.
  const returnLink = `<a href="${buildDeepLink(DEEP_LINK_SCHEME, "mcp/oauth/return")}">返回 Korvane</a>`;
  // The empty `data:` icon keeps the browser from asking the closed listener for one.
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<link rel="icon" href="data:,">
<title>${title}</title>
<style>${STYLES}</style>
<main data-oauth-callback-page>
  <header>
    <svg aria-hidden="true" viewBox="0 0 24 24"><path d="M3 3h3.6v18H3zM8.4 3H21l-5.4 9L21 21H8.4z"/></svg>Korvane
  </header>
  <svg class="result ${tone}" aria-hidden="true" viewBox="0 0 24 24"><path d="${ICONS[tone]}"/></svg>
  <h1>${title}</h1>
  <p>${description}</p>
  ${closable ? returnLink : ""}
</main>
<script>history.replaceState(null, "", "${MCP_OAUTH_CALLBACK_PATH}")</script>
</html>`;
}

function failure(title: string, description: string): OAuthResultPage {
  return { title, description, tone: "failure", closable: false };
}

/**
 * Path data for a 24 by 24 view box. Read only while rendering, so it may stand below the pages.
 */
const ICONS = { success: "m5 12.5 4.5 4.5L19 7.5", failure: "M12 5v9m0 4.5v.1" };

const STYLES = `
* { box-sizing: border-box; margin: 0 }
body { display: grid; place-items: center; min-height: 100vh; padding: 24px; background: #f2f4f1; color: #171b18;
  font: 14px/22px "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif }
main { display: grid; justify-items: center; gap: 8px; width: min(400px, 100%); padding: 24px 32px 32px;
  border: 1px solid #dde2dc; border-radius: 10px; background: #fff; text-align: center }
header { display: flex; align-items: center; gap: 6px; font-size: 16px; font-weight: 600 }
header svg { width: 24px; fill: #374bab }
.result { width: 56px; margin: 24px 0 8px; padding: 14px; border-radius: 50%; fill: none; stroke-width: 2.5;
  stroke-linecap: round; stroke-linejoin: round }
.success { background: #fae7db; stroke: #d9640f }
.failure { background: #fdeeec; stroke: #be2323 }
h1 { font-size: 20px; line-height: 28px; font-weight: 600 }
p { color: #535a54; text-wrap: balance }
a { justify-self: stretch; margin-top: 16px; padding: 7px; border-radius: 6px; background: #374bab; color: #fff;
  font-weight: 500; text-decoration: none }
a:hover { background: #2b3c90 }
`;
