import { readHtml } from "@korvane/protocol/html";
import { HtmlText } from "./HtmlText.ts";

/** What a reader sees of a page, each link followed by its full address. */
export function textOfHtml(html: string, address: URL): string {
  const page = new HtmlText((href) => linkIn(href, address));
  readHtml(html, page);
  return page.end();
}

function linkIn(href: string, base: URL): string {
  if (!href || href.startsWith("#") || !URL.canParse(href, base.href)) return "";
  const { protocol, href: full } = new URL(href, base);
  return protocol === "http:" || protocol === "https:" ? full : "";
}
