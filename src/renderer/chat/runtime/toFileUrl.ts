/** The "file:" address of a POSIX path, a path with a drive letter, or a network share's. */
export function toFileUrl(localPath: string): string {
  const path = localPath.replaceAll("\\", "/");
  const url = new URL("file:///");
  const [, host, sharedPath = "/"] = /^\/\/([^/]+)(\/.*)?$/s.exec(path) ?? [];
  if (host) url.host = host;
  const urlPath = host ? sharedPath : path.replace(/^(?=[a-z]:\/)/i, "/");
  // The setter would take a "%" of the name for the start of an escape.
  url.pathname = urlPath.replaceAll("%", "%25");
  return url.href;
}
