import { isIP } from "node:net";
import { domainToASCII, domainToUnicode } from "node:url";

const MAX_LENGTH = 253;
const LABEL = "[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?";
const DOMAIN = new RegExp(`^${LABEL}(?:\\.${LABEL})*$`);
/** Encoded labels must decode, and a name that ends in a number is read as an address. */
const NEEDS_CONVERSION = /xn--|(?:^|\.)\d[^.]*$/;
/** Node.js 24 and later leave a label that doesn't decode as it is, where earlier ones refuse the name. */
const ENCODED_LABEL = /(?:^|\.)xn--/;

/** The lower-case ASCII form that rules and hosts are compared in. Nothing for an address, or for what is no name. */
export function normalizeRoutingDomain(text: string): string | undefined {
  // Nearly every name is in that form already, and converting is what would make a large pack slow.
  if (isDomain(text) && !NEEDS_CONVERSION.test(text)) return text;
  if (text !== text.trim()) return undefined;
  const domain = domainToASCII(text.replace(/\.$/, "")).toLowerCase();
  const isName = isDomain(domain) && !isIP(domain) && !ENCODED_LABEL.test(domainToUnicode(domain));
  return isName ? domain : undefined;
}

const isDomain = (text: string) => text.length <= MAX_LENGTH && DOMAIN.test(text);
