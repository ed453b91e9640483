const UNREAD = new Set(["script", "style", "noscript", "template", "svg"]);
const BLOCK = /^(p|div|br|hr|h[1-6]|li|dt|dd|tr|table|title|section|article|header|footer|nav|blockquote|pre|option)$/;
const STRUCK = /^(del|s|strike)$/;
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
  const pieces: string[] = [];
  const tags = /<(?:!--|[!?][^<>]*>|(\/?)([a-z][\w-]*)(?![\w-])([^<>]*)>)/gi;
  let link = "";
  let position = 0;
  for (let tag = tags.exec(html); ; tag = tags.exec(html)) {
    pieces.push(decoded(html.slice(position, tag?.index)).replace(/\s+/g, " "));
    if (!tag) break;
    const [whole, closes, given = "", attributes = ""] = tag;
    const name = given.toLowerCase();
    if (whole === "<!--") tags.lastIndex = endOf(/-->/g, html, tags.lastIndex);
    else if (UNREAD.has(name) && !closes && !attributes.endsWith("/")) {
      tags.lastIndex = endOf(new RegExp(`</${name}\\s{0,20}>`, "gi"), html, tags.lastIndex);
    } else if (name === "a") {
      pieces.push(link);
      link = closes ? "" : linkIn(attributes, address);
    } else if (BLOCK.test(name)) pieces.push("\n");
    // An old price, say.
    else if (STRUCK.test(name)) pieces.push("~~");
    else if ((name === "td" || name === "th") && !closes) pieces.push(" | ");
    position = tags.lastIndex;
  }
  const lines = pieces.join("").split("\n");
  return lines.flatMap((line) => line.replace(/ +/g, " ").trim() || []).join("\n");
}

function endOf(pattern: RegExp, html: string, from: number): number {
  pattern.lastIndex = from;
  return pattern.test(html) ? pattern.lastIndex : html.length;
}

function linkIn(attributes: string, base: URL): string {
  const [, ...forms] = /\shref ?= ?(?:"([^"]*)"|'([^']*)'|([^\s"']+))/i.exec(attributes) ?? [];
  const href = decoded(forms.join("")).trim();
  if (!href || href.startsWith("#") || !URL.canParse(href, base.href)) return "";
  const { protocol, href: full } = new URL(href, base);
  return protocol === "http:" || protocol === "https:" ? ` <${full}>` : "";
}

function decoded(text: string): string {
  return text.replace(/&(?:#(\d{1,7}|x[\da-f]{1,6})|([a-z]{2,8}));/gi, (whole, number, name) => {
    if (name) return ENTITIES.get(name) ?? whole;
    const code = Number(`0${number}`);
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}
