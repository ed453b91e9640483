import { HtmlText } from "./HtmlText.ts";

const UNREAD = new Set([
  "script",
  "style",
  "noscript",
  "template",
  "svg",
  "iframe",
  "video",
  "audio",
  "canvas",
  "datalist",
]);
const ENTITIES = new Map(
  Object.entries({
    amp: "&",
    lt: "<",
    gt: ">",
    quot: '"',
    apos: "'",
    nbsp: " ",
    ndash: "–",
    mdash: "—",
    hellip: "…",
    lsquo: "‘",
    rsquo: "’",
    ldquo: "“",
    rdquo: "”",
    euro: "€",
    pound: "£",
    yen: "¥",
    times: "×",
    copy: "©",
    reg: "®",
    auml: "ä",
    ouml: "ö",
    uuml: "ü",
    Auml: "Ä",
    Ouml: "Ö",
    Uuml: "Ü",
    szlig: "ß",
    eacute: "é",
  }),
);

/**
 * What a reader sees of a page, each link followed by its full address. One pass and no tree: a page can be nested so
 * that building its tree takes minutes.
 */
export function textOfHtml(html: string, address: URL): string {
  const page = new HtmlText();
  const tags = /<(?:!--|[!?]|(\/?)([a-z][^\s/>]*))/gi;
  let position = 0;
  for (let tag = tags.exec(html); ; tag = tags.exec(html)) {
    page.addText(decoded(html.slice(position, tag?.index)));
    if (!tag) return page.end();
    const [whole, closes, written = ""] = tag;
    const name = written.toLowerCase();
    position = whole === "<!--" ? endOf(/-->/g, html, tags.lastIndex) : endOfTag(html, tags.lastIndex);
    const attributes = html.slice(tags.lastIndex, position - 1);
    if (UNREAD.has(name) && !closes && !attributes.endsWith("/")) {
      position = endOf(new RegExp(`</${name}\\s{0,20}>`, "gi"), html, position);
      page.addText(" ");
    } else if (closes) {
      if (name === "a") page.endLink();
      page.endElement(name);
    } else if (name) {
      const given = attributesIn(attributes);
      page.startElement(name, given);
      if (name === "a") page.startLink(linkIn(given.get("href"), address));
    }
    tags.lastIndex = position;
  }
}

function endOf(pattern: RegExp, html: string, from: number): number {
  pattern.lastIndex = from;
  return pattern.test(html) ? pattern.lastIndex : html.length;
}

/** What stands in quotes may hold a ">", too. */
function endOfTag(html: string, from: number): number {
  const marks = />|=\s*(["'])/g;
  marks.lastIndex = from;
  for (let mark = marks.exec(html); mark; mark = marks.exec(html)) {
    const [, quote] = mark;
    if (!quote) return marks.lastIndex;
    const end = html.indexOf(quote, marks.lastIndex);
    if (end < 0) break;
    marks.lastIndex = end + 1;
  }
  return html.length;
}

function attributesIn(tag: string): Map<string, string> {
  const attributes = new Map<string, string>();
  for (const [, name = "", ...forms] of tag.matchAll(/([^\s"'=]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']+)))?/g)) {
    const key = name.toLowerCase();
    if (!attributes.has(key)) attributes.set(key, decoded(forms.join("")).trim());
  }
  return attributes;
}

function linkIn(href: string | undefined, base: URL): string {
  if (!href || href.startsWith("#") || !URL.canParse(href, base.href)) return "";
  const { protocol, href: full } = new URL(href, base);
  return protocol === "http:" || protocol === "https:" ? full : "";
}

function decoded(text: string): string {
  return text.replace(/&(?:#(\d{1,7}|x[\da-f]{1,6})|([a-z]{2,8}));/gi, (whole, number, name) => {
    if (name) return ENTITIES.get(name) ?? whole;
    const code = Number(`0${number}`);
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}
