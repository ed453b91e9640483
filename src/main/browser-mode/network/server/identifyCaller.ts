import { KORVANE_BROWSER_EXTENSION_ORIGIN } from "@korvane/protocol";
import { parseUrl } from "#shared/parseUrl.ts";
import type { ServerRequest } from "./ServerRequest.ts";

const LOOPBACK_NAMES = ["127.0.0.1", "localhost"];

export interface Caller {
  /** The request names the shell web host, and is answered as that host. */
  asksShellHost: boolean;
  isTrusted: boolean;
}

/**
 * Every web page can send requests to this computer, but none can hide that it does: a script or a form names its
 * Origin, a picture or a link its Sec-Fetch-Site, and a page whose own name leads here its Host.
 */
export function identifyCaller(request: ServerRequest, shellWebUrl: string): Caller {
  const host = request.header("host")?.toLowerCase() ?? "";
  const hostName = host.replace(/:.*/, "");
  const shellWeb = parseUrl(shellWebUrl);
  const asksLoopback = LOOPBACK_NAMES.includes(hostName);
  const asksShellHost = !asksLoopback && hostName === shellWeb?.hostname;

  const origin = request.header("origin");
  const trustedOrigins = [
    KORVANE_BROWSER_EXTENSION_ORIGIN,
    // Its pages come from the host itself, or from us under its name.
    ...(asksShellHost ? [shellWeb?.origin, `http://${host}`] : []),
  ];
  const isOurs =
    origin === undefined
      ? ["none", "same-origin"].includes(request.header("sec-fetch-site") ?? "none")
      : trustedOrigins.includes(origin);
  return { asksShellHost, isTrusted: (asksLoopback || asksShellHost) && isOurs };
}
