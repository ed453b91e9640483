import { defaultRehypePlugins, type StreamdownProps } from "streamdown";
import { endLinksAtQuotes } from "./endLinksAtQuotes.ts";
import { linksWithSpaces } from "./linksWithSpaces.ts";

type HtmlSteps = NonNullable<StreamdownProps["rehypePlugins"]>;
type Sanitizer = [
  step: (allowed: Sanitizer[1]) => unknown,
  allowed: { tagNames: string[]; protocols: Record<string, string[]>; attributes: Record<string, unknown[]> },
];

/** A path on Windows begins like an address with a scheme of one letter. */
const DRIVES = [..."abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ"];

/** Raw HTML is parsed first, so that the sanitizer sees all that will be drawn. */
export function safeHtmlSteps(): HtmlSteps {
  const [sanitize, allowed] = defaultRehypePlugins.sanitize as unknown as Sanitizer;
  const { href = [], src = [] } = allowed.protocols;
  const ours = {
    ...allowed,
    // These two would load a picture past `MarkdownImage`.
    tagNames: allowed.tagNames.filter((name) => name !== "picture" && name !== "source"),
    attributes: { ...allowed.attributes, ol: [...(allowed.attributes.ol ?? []), "reversed"] },
    strip: ["script", "style"],
    protocols: {
      ...allowed.protocols,
      href: [...href, "file", "FILE", ...DRIVES],
      src: [...src, "data", ...DRIVES],
    },
  };
  // Given as an option, all that is allowed would be written out as the cache's key for every block that is drawn.
  const sanitizeOurWay = () => sanitize(ours);
  const { raw, undoubleClobberPrefix } = defaultRehypePlugins;
  return [raw, linksWithSpaces, sanitizeOurWay, undoubleClobberPrefix, endLinksAtQuotes] as HtmlSteps;
}
