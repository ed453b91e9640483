import { Tokenizer, TokenizerMode } from "parse5";

export interface HtmlReader {
  addText(text: string): void;
  startElement(name: string, attributes: ReadonlyMap<string, string>): void;
  endElement(name: string): void;
}

/** What is in them is no text that anybody reads. */
const UNREAD = /^(?:audio|canvas|datalist|iframe|noembed|noframes|noscript|script|style|svg|template|video|xmp)$/;

/**
 * Tells a page's tags and the texts between them, in one pass and without a tree: a page can be nested so that building
 * its tree takes minutes.
 */
export function readHtml(html: string, reader: HtmlReader): void {
  let isUnread = false;
  const addText = (text: string) => {
    if (!isUnread) reader.addText(text);
  };
  const tokenizer = new Tokenizer(
    {},
    {
      onStartTag({ tagName, attrs, selfClosing }) {
        isUnread = UNREAD.test(tagName) && !selfClosing;
        // Up to its own end tag, all is one text.
        if (isUnread) tokenizer.state = TokenizerMode.RAWTEXT;
        else reader.startElement(tagName, new Map(attrs.map(({ name, value }) => [name, value])));
      },
      onEndTag({ tagName }) {
        if (isUnread) {
          isUnread = false;
          addText(" ");
        } else reader.endElement(tagName);
      },
      onCharacter: ({ chars }) => addText(chars),
      onWhitespaceCharacter: ({ chars }) => addText(chars),
      onNullCharacter() {},
      onComment() {},
      onDoctype() {},
      onEof() {},
    },
  );
  // Of a comment without an end, the text is shown: all that follows would belong to it.
  const lastEnd = html.lastIndexOf("-->") + 1;
  tokenizer.write(html.slice(0, lastEnd) + html.slice(lastEnd).replaceAll("<!--", ""), true);
}
