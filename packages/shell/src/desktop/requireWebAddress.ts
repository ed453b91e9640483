/** Gives the address in its normal form, or throws: any other scheme could start any program. */
export function requireWebAddress(address: string): string {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (url?.protocol === "http:" || url?.protocol === "https:") return url.href;
  throw Object.assign(new Error("Only http and https addresses can be opened."), { code: "UNSUPPORTED_ADDRESS" });
}
