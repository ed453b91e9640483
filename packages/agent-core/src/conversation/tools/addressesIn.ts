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

/** A page decodes what it is given once, and perhaps a second page once more. */
const MOST_DECODINGS = 4;
/** Those that a service could open if it is given the value. A bare name, such as "report.csv", is none. */
export const addressesToldBy = (value: unknown) => [
  ...addressesIn(value),
  ...typedAddressesIn(value).filter(({ pathname, search }) => pathname !== "/" || search !== ""),
];

/** Wherever one begins, also within another, and as far as any reader may take it to go. */
const EACH_ADDRESS = [TYPED_ADDRESS, ADDRESS, /https?:\/+[^\s"<>`]+/].map(
  ({ source }) => new RegExp(`(?=(${source}))`, "gi"),
);

/** All that a text may stand for once a page gives it back: searched words come back decoded, and as links. */
export function addressesHiddenIn(value: unknown): URL[] {
  const texts = textsIn(value).flatMap((text) => [decodingsOf(text), decodingsOf(text, plain)]);
  const found = uniq(texts.flat()).flatMap((text) => EACH_ADDRESS.flatMap((pattern) => [...text.matchAll(pattern)]));
  return uniq(found.map(([, address]) => address)).flatMap((address) => urlsIn(address, /.+/));
}

/** Some pages show letters in their common forms, and leave out what can't be seen. */
const plain = (text: string) => text.normalize("NFKC").replace(/\p{DI}/gu, "");

function decodingsOf(text: string, shown = (it: string) => it): string[] {
  const decodings = [shown(text)];
  for (let times = 0; times < MOST_DECODINGS; times++) decodings.push(shown(decodedOnce(decodings[times] ?? "")));
  return decodings;
}

function decodedOnce(text: string): string {
  const bytes = (codes: string) => Buffer.from(codes.replaceAll("%", ""), "hex").toString();
  return text.replaceAll("+", " ").replace(/(?:%[\da-f]{2})+/gi, bytes);
}

function urlsIn(value: unknown, pattern: RegExp): URL[] {
  // What ends it may belong to the address or to the sentence.
  const found = textsIn(value)
    .flatMap((text) => text.match(pattern) ?? [])
    .flatMap((it) => [it, it.replace(/[.,;:!?')\]]{1,4}$/, "")]);
  return uniq(found).flatMap((address) => {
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
