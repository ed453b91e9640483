import { isChoice, isEditor, OPTION } from "./controlsOnPage.page.ts";
import { ROLES_WITHOUT_TEXT } from "./fieldValues.page.ts";
import { FRAME, pageAddressOf } from "./pageScriptTerms.ts";

/** What libraries read there makes of a link a button, such as one that deletes what its address shows. */
const ACTS = "[data-method], [data-post], [data-turbo-method], [data-confirm], [data-turbo-confirm]";
const ROLE_BY_TAG: Record<string, string> = { a: "link", input: "textbox", textarea: "textbox", select: "combobox" };

export function roleOf(element: Element): string {
  const tag = element.tagName.toLowerCase();
  const { type = "" } = element as Partial<HTMLInputElement>;
  if (element.matches(FRAME)) return "iframe";
  const role =
    element.getAttribute("role") ||
    ROLES_WITHOUT_TEXT[type] ||
    ROLE_BY_TAG[tag] ||
    (isEditor(element) ? "textbox" : element.matches(OPTION) ? "option" : tag);
  if (role === "option" && !isChoice(element)) return "menuitem";
  // Many libraries call a link a button that looks like one, or by its place in a menu.
  const isLink = role === "link" || (/^(button|menuitem)$/.test(role) && element instanceof HTMLAnchorElement);
  return isLink ? (leadsToPage(element) ? "link" : "button") : role;
}

/** Otherwise the page does something of its own when it is pressed, such as to refund an order. */
function leadsToPage(link: Element): boolean {
  if (!(link instanceof HTMLAnchorElement) || !link.protocol.startsWith("http") || link.matches(ACTS)) return false;
  // A mere place on the page, though not where that has its routes.
  if (/^(#(?![/!])|$)/.test(link.getAttribute("href") ?? "")) return false;
  const address = pageAddressOf(link.href);
  // The present page's own address, written out, loads it anew.
  return address !== pageAddressOf(location.href) || address === link.href;
}
