/** The pages that get a virtual authenticator. */
export function isAmazonPage(url: string): boolean {
  const host = URL.canParse(url) ? new URL(url).hostname : "";
  return host === "amazon.com" || host.includes(".amazon.");
}

/** Whether the relying party is the host, or a domain above it. */
export function isRelyingPartyOf(rpId: string, host: string): boolean {
  return `.${host}`.toLowerCase().endsWith(`.${rpId.toLowerCase()}`);
}

/** Pages write an id in Base64url, DevTools in Base64. */
export function normalizeCredentialId(id: string): string {
  return id.replace(/=+$/, "").replaceAll("+", "-").replaceAll("/", "_");
}
