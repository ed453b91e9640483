import { openWithSystem } from "../files/openWithSystem.ts";
import { openExternalLink } from "../shell/openExternalLink.ts";

/** Hands an address to the system: a local file to its application, a web address to the browser. Rejects when it can't. */
export async function openLinkUrl(url: string): Promise<void> {
  if (!/^file:/i.test(url)) return openExternalLink(url);
  await openWithSystem(fileUrlToLocalPath(url));
}

export function fileUrlToLocalPath(address: string): string {
  const { protocol, host, pathname } = new URL(address);
  const path = decodeURIComponent(pathname);
  // To Windows, a path that begins with two slashes names another machine just as a host does.
  const isRemote = (host !== "" && host !== "localhost") || /^[\\/]{2}/.test(path);
  if (protocol !== "file:" || isRemote) throw new Error("Only local file URLs can be opened as files");
  return /^\/[a-z]:\//i.test(path) ? path.slice(1).replaceAll("/", "\\") : path;
}
