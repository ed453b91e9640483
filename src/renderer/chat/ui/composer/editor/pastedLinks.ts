import { Mark, markPasteRule } from "@tiptap/core";
import { translate } from "../../../../i18n/i18n.ts";
import { openExternalLink } from "../../../../shell/openExternalLink.ts";

const WEB_ADDRESS = /https?:\/\/[!-~]*[\w/#=]/gi;

/** Links come only from pasted content: an address that is being typed stays text. */
export const PastedLink = Mark.create({
  name: "link",
  inclusive: false,
  addAttributes: () => ({ href: { default: null } }),
  parseHTML: () => [{ tag: 'a[href^="http://"]' }, { tag: 'a[href^="https://"]' }],
  renderHTML: ({ mark }) => [
    "a",
    { href: mark.attrs.href, rel: "noopener noreferrer nofollow", title: translate("chat:editor.linkOpenHint") },
    0,
  ],
  addPasteRules() {
    return [markPasteRule({ find: WEB_ADDRESS, type: this.type, getAttributes: ([href]) => ({ href }) })];
  },
});

/** Only a click with Cmd or Ctrl opens a link. The window would follow it on any click that nobody has handled. */
export function handleLinkClick(event: MouseEvent): boolean {
  const link = event.target instanceof Element ? event.target.closest("a") : null;
  if (!link) return false;
  event.preventDefault();
  if (event.type === "click" && (event.metaKey || event.ctrlKey)) void openExternalLink(link.href);
  return true;
}
