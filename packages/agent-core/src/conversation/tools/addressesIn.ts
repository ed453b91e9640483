import { uniq } from "es-toolkit";

const ADDRESS = /https?:\/+[^\s"<>`\\，。；、）]+/gi;
const WHOLE_ADDRESS = /^https?:\/\/\S+$/i;
/** People leave out the scheme. */
const TYPED_ADDRESS =
  /(?<![\w@./-])(?:https?:\/\/)?(?:localhost|\[[\da-f:.]+\]|[\w-]+(?:\.[\w-]+)+)(?::\d+)?(?:[/?#][^\s"<>`，。；、）]*)?|https?:\/\/(?:[^\s/?#]*@)?[^\s"<>`]+/gi;

/** The web addresses in all texts of a value, also those that a link names as its goal, as search engines have them. */
export const addressesIn = (value: unknown) =>
  urlsIn(value, ADDRESS).flatMap((address) => [
    address,
    ...(address.search ? urlsIn([...address.searchParams.values()], WHOLE_ADDRESS) : []),
  ]);
export const typedAddressesIn = (value: unknown) => urlsIn(value, TYPED_ADDRESS);

/** A Chinese sentence has no spaces, so it may be one word with an address. In one that was copied, such letters are codes. */
export const holdsOnlyAddresses = (text: string) =>
  !/\p{L}/u.test(text.replace(TYPED_ADDRESS, (address) => address.replace(/[!-~]+/g, "")));

/** Those that a service could open if it is given the value. A bare name, such as "report.csv", is none. */
export const addressesToldBy = (value: unknown) => [
  ...addressesIn(value),
  ...typedAddressesIn(value).filter(({ pathname, search }) => pathname !== "/" || search !== ""),
];

function urlsIn(value: unknown, pattern: RegExp): URL[] {
  // What ends it may belong to the address or to the sentence, which in Chinese goes on without a space.
  const found = textsIn(value)
    .flatMap((text) => text.match(pattern) ?? [])
    .flatMap((it) => [it, it.replace(/[^!-~].*$/, "")])
    .flatMap((it) => [it, it.replace(/[.,;:!?')\]]{1,4}$/, "")]);
  return uniq(found).flatMap((address) => {
    if (/^https?:/i.test(address)) return URL.parse(address) ?? [];
    const url = URL.parse(`http://${address}`);
    // "127.1 percent" is no address, though a browser would open 127.0.0.1.
    return url && address.toLowerCase().startsWith(url.hostname) ? url : [];
  });
}

export function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [];
}
