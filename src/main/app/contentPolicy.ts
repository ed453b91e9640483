import type { ServiceSettings } from "@korvane/settings";

/** Pages run only our own scripts. Pictures, frames and requests may reach any https host and the services as set. */
export function contentPolicyFor(settings: ServiceSettings): string {
  const { business, gateway, webAdmin, objectStorage, releases, webAnalytics, errorReportDsn } = settings;
  const services = [business, gateway, webAdmin, objectStorage.endpoint, releases, webAnalytics.origin];
  const origins = originsOf([...services.map(({ url }) => url), errorReportDsn]);
  const remote = ["https:", ...origins.filter((origin) => origin.startsWith("http:"))].join(" ");
  return [
    "default-src 'none'",
    // WebAssembly decodes the scans in PDF files, ten times as fast as scripts can.
    "script-src 'self' 'wasm-unsafe-eval'",
    "worker-src 'self' blob:",
    // The editor, the grid and the viewers insert style elements.
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self' data: blob:",
    `img-src 'self' data: blob: preview: ${remote}`,
    `media-src 'self' data: blob: preview: ${remote}`,
    `connect-src 'self' data: blob: preview: ${remote}`,
    `frame-src preview: ${remote}`,
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");
}

/** The services whose answers the pages read. */
export function apiOriginsFor({ business, gateway, errorReportDsn }: ServiceSettings): string[] {
  const configured = [business, gateway].filter((address) => address.configured);
  return originsOf([...configured.map(({ url }) => url), errorReportDsn]);
}

function originsOf(addresses: string[]): string[] {
  return [...new Set(addresses.filter(Boolean).map((address) => new URL(address).origin))];
}
