import { DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import type { ServiceAddress } from "@korvane/settings";
import { parseUrl } from "#shared/parseUrl.ts";

const PASSWORD_MANAGER_HOSTS = ["password-manager", "password-manager-internals", "passwords"];
const PASSWORD_SETTINGS_PATH = /\/(passwords|password-manager|passwordmanager)(\/|$)/i;

/** The last argument of the direct browser's command line. */
export function directStartUrl(url: string | undefined, shellWeb: ServiceAddress): string {
  const address = url?.trim();
  if (!address && !shellWeb.configured) return "about:blank";
  if (!address) return withRuntimeQuery(`${shellWeb.url}/welcome`, DIRECT_RUNTIME_KEY);
  // The browser would take it for a flag, and some flags run commands.
  if (/^[-/]/.test(address)) throw new Error("Invalid browser start address");
  return isPasswordManagerUrl(address) ? address : withRuntimeQuery(address, DIRECT_RUNTIME_KEY);
}

/** Tells our pages which browser they are in. The browser server's port belongs here too, once there is that server. */
function withRuntimeQuery(address: string, storeId: string): string {
  const url = parseUrl(address);
  if (!url) return `${address}${address.includes("?") ? "&" : "?"}storeId=${encodeURIComponent(storeId)}`;
  url.searchParams.set("storeId", storeId);
  return url.href;
}

function isPasswordManagerUrl(address: string): boolean {
  const url = parseUrl(address);
  if (url?.protocol !== "chrome:" || url.username || url.password) return false;
  const host = url.hostname.toLowerCase();
  if (host !== "settings") return PASSWORD_MANAGER_HOSTS.includes(host);
  try {
    return PASSWORD_SETTINGS_PATH.test(decodeURIComponent(url.pathname));
  } catch {
    return false;
  }
}
