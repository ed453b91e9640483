/** Nothing for a text that is no address, or that has a user name or password to pass for another site with. */
export function parsePageAddress(text: string): URL | undefined {
  const address = URL.canParse(text) ? new URL(text) : undefined;
  return address?.username || address?.password ? undefined : address;
}
