const ADDRESS = /https?:\/\/[^\s"<>`\\，。；、）]+/gi;
/** People leave out the scheme. */
const TYPED_ADDRESS =
  /(?<![\w@./-])(?:https?:\/\/)?(?:localhost|\[[\da-f:.]+\]|[\w-]+(?:\.[\w-]+)+)(?::\d+)?(?:[/?#][^\s"<>`，。；、）]*)?|https?:\/\/\S+/gi;

/** The web addresses in all texts of a value. */
export const addressesIn = (value: unknown) => urlsIn(value, ADDRESS);
export const typedAddressesIn = (value: unknown) => urlsIn(value, TYPED_ADDRESS);

function urlsIn(value: unknown, pattern: RegExp): URL[] {
  // What ends it may belong to the address or to the sentence.
  const found = textsIn(value)
    .flatMap((text) => text.match(pattern) ?? [])
    .flatMap((it) => [it, it.replace(/[.,;:!?')\]]{1,4}$/, "")]);
  return found.flatMap((address) => {
    if (/^https?:/i.test(address)) return URL.parse(address) ?? [];
    const url = URL.parse(`http://${address}`);
    // "127.1 percent" is no address, though a browser would open 127.0.0.1.
    return url && address.toLowerCase().startsWith(url.hostname) ? url : [];
  });
}

function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [];
}
