import { lookup } from "node:dns/promises";
import { get as getHttp, type IncomingMessage } from "node:http";
import { get as getHttps } from "node:https";
import type { LookupFunction } from "node:net";
import { pipeline, type Readable } from "node:stream";
import { createGunzip } from "node:zlib";
import { decodeAs, decodeText } from "@korvane/protocol";
import { textOfHtml } from "./textOfHtml.ts";

const MOST_REDIRECTS = 10;
const READ_BYTES = 2 * 1024 * 1024;
const HEADERS = { accept: "text/html, */*;q=0.8", "accept-encoding": "gzip", "user-agent": "Korvane" };

/** Throws to refuse. It is asked with each address's own host, and again with the numbers that will be connected to. */
type Admit = (address: URL, hosts: string[]) => void;

/** Not `fetch`: that can't be told which numbers to connect to, and a name may stand for another one a moment later. */
export async function fetchPage(first: URL, signal: AbortSignal, admit: Admit) {
  let address = first;
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const response = await request(address, signal, admit);
    const { statusCode: status = 0, headers } = response;
    if (status < 300 || status >= 400 || !headers.location) {
      const { bytes, isCut } = await bodyOf(response);
      return { url: address.href, status, isCut, text: textOf(bytes, headers["content-type"] ?? "", address) };
    }
    response.destroy();
    address = new URL(headers.location, address);
  }
  throw new Error("The page redirects without end.");
}

function request(address: URL, signal: AbortSignal, admit: Admit): Promise<IncomingMessage> {
  admit(address, [address.hostname]);
  const admittedLookup: LookupFunction = (hostname, options, done) => {
    lookup(hostname, { ...options, all: true })
      .then((found) => {
        admit(
          address,
          found.map((it) => it.address),
        );
        return found;
      })
      .then(
        (found) => done(null, options.all ? found : (found[0]?.address ?? ""), found[0]?.family),
        (error) => done(error, []),
      );
  };
  const get = address.protocol === "https:" ? getHttps : getHttp;
  return new Promise((resolve, reject) => {
    // No connection is kept: the next session that used it would skip the check.
    get(address, { headers: HEADERS, lookup: admittedLookup, agent: false, signal }, resolve).on("error", reject);
  });
}

async function bodyOf(response: IncomingMessage) {
  // A failure of either stream ends the reading below.
  const body: Readable =
    response.headers["content-encoding"] === "gzip" ? pipeline(response, createGunzip(), () => {}) : response;
  const pieces: Buffer[] = [];
  let length = 0;
  for await (const piece of body) {
    pieces.push(piece);
    length += piece.length;
    if (length > READ_BYTES) break;
  }
  return { bytes: Buffer.concat(pieces), isCut: length > READ_BYTES };
}

function textOf(bytes: Buffer, contentType: string, address: URL): string {
  const start = bytes.toString("latin1", 0, 2048);
  if (start.includes("\0") || start.startsWith("%PDF"))
    throw new Error(`This is no text but ${contentType || "a file"}.`);
  const isHtml = /html/i.test(contentType) || (!contentType && /^\s*<(!doctype )?html/i.test(start));
  const charset = /charset=["']?([\w-]+)/i.exec(isHtml ? `${contentType} ${start}` : contentType)?.[1];
  const text = decode(bytes, charset);
  return isHtml ? textOfHtml(text, address) : text;
}

function decode(bytes: Buffer, charset?: string): string {
  try {
    if (charset) return decodeAs(charset, bytes);
  } catch {
    // Nobody knows it.
  }
  return decodeText(bytes);
}
