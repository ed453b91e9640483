import { parseUrl } from "#shared/parseUrl.ts";

const PASSWORD_MANAGER_HOSTS = ["password-manager", "password-manager-internals", "passwords"];
const PASSWORD_SETTINGS_PATH = /\/(passwords|password-manager|passwordmanager)(\/|$)/i;
const EXTENSION_MANAGEMENT_HOSTS = ["extensions", "extensions-internals", "extensions-support"];

export function isPasswordManagerUrl(address: string): boolean {
  const page = builtInPage(address);
  if (!page) return false;
  if (page.host !== "settings") return PASSWORD_MANAGER_HOSTS.includes(page.host);
  try {
    return PASSWORD_SETTINGS_PATH.test(decodeURIComponent(page.path));
  } catch {
    return false;
  }
}

export function isExtensionManagementUrl(address: string): boolean {
  return EXTENSION_MANAGEMENT_HOSTS.includes(builtInPage(address)?.host ?? "");
}

function builtInPage(address: string): { host: string; path: string } | undefined {
  const url = parseUrl(address);
  if (url?.protocol !== "chrome:" || url.username || url.password) return undefined;
  return { host: url.hostname.toLowerCase(), path: url.pathname };
}
