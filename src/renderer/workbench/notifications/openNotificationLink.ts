/*
 * Opens the link that a notification carries, in whichever place suits it. The text is first
 * sorted into one of four kinds, which takes nothing but the text and the origin of the web admin,
 * and a switch then hands it to the web admin, the shell navigator or the external opener. A link
 * of no usable kind ends in the same toast as a refused internal one.
 */
import { assertNever } from "#shared/assertNever.ts";
import { parseUrl } from "#shared/parseUrl.ts";
import { sidebarText } from "../../i18n/sidebarTexts.ts";
import { openExternalLink } from "../../shell/openExternalLink.ts";
import { openWebAdminPage, showOpenFailure } from "../../shell/web-admin/openWebAdminPage.ts";
import { webAdminOrigin } from "../../shell/web-admin/webAdminHandoff.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { shellNavigator } from "../links/shellNavigator.ts";

type NotificationLink =
  | { kind: "web-admin"; targetPath: string }
  | { kind: "internal-link"; href: string }
  | { kind: "external"; url: string }
  | { kind: "invalid" };

/** Never rejects: a link that can't be opened is told in a toast. */
export async function openNotificationLink(url: string): Promise<void> {
  const link = classifyNotificationLink(url, webAdminOrigin());
  const tellFailure = () => void toast.error(sidebarText("linkNotOpened"));
  switch (link.kind) {
    case "web-admin":
      return openWebAdminPage(link.targetPath);
    case "external":
      return openExternalLink(link.url).catch(showOpenFailure);
    case "internal-link": {
      const result = await shellNavigator.openEntry({ source: "internal-link", href: link.href });
      // One that comes too early is held, and opens later.
      if (!result.ok && result.reason !== "workbench-not-ready") tellFailure();
      return;
    }
    case "invalid":
      return tellFailure();
    default:
      return assertNever(link);
  }
}

export function classifyNotificationLink(url: string, consoleOrigin: string): NotificationLink {
  // Two slashes would name another host, not a path: "/orders" goes to the web admin, while
  // "//host/orders" goes on to the parser.
  if (url.startsWith("/") && !url.startsWith("//")) return { kind: "web-admin", targetPath: url };
  const address = parseUrl(url);
  if (address?.protocol === "app:") return { kind: "internal-link", href: url };
  // A text without a parsed address has no protocol to compare, so it ends here too.
  if (address?.protocol !== "http:" && address?.protocol !== "https:") return { kind: "invalid" };
  if (address.origin !== consoleOrigin) return { kind: "external", url };
  // The origin is dropped, so that a full link and a bare path reach the web admin in one form.
  return { kind: "web-admin", targetPath: address.pathname + address.search + address.hash };
}
