/*
 * Defines a tool that downloads one web address and returns a slice of the page's text. Preparing
 * a call checks the address before anything is sent; the work it returns then fetches under a time
 * limit and cuts out the requested piece. The same reach check goes to the fetcher as a callback,
 * for further addresses.
 */
import { nonBlankText, nonNegativeInteger, openRecord, z } from "@korvane/protocol";
import { openingOf, requireReachable } from "../../conversation/tools/addressReach.ts";
import { completeAddress } from "../../conversation/tools/completeAddress.ts";
import { pieceOf } from "../../conversation/tools/pieceOf.ts";
import { defineTool, type Tool } from "../../conversation/tools/Tool.ts";
import { withTimeLimit } from "../../ground/surroundings/withTimeLimit.ts";

const TIME_LIMIT_MS = 30_000;
const LENGTH = 20_000;

export const webFetchTool = (): Tool =>
  defineTool({
    name: "web_fetch",
    description: `Fetches the text of a web page, with its links: ${LENGTH} characters from the offset on. To search the web, fetch https://html.duckduckgo.com/html/?q=WORDS or https://cn.bing.com/search?q=WORDS.`,
    resultOrigin: "found",
    args: openRecord({
      url: nonBlankText.transform(completeAddress).pipe(z.url({ protocol: /^https?$/ })),
      offset: nonNegativeInteger.default(0),
    }),
    prepare({ url, offset }, scope) {
      const address = new URL(url);
      requireReachable(address, scope);
      return {
        operation: openingOf(address, scope),
        async work() {
          const { fetchPage } = await import("./fetchPage.ts");
          const signal = withTimeLimit(TIME_LIMIT_MS, scope.run.signal);
          const page = await fetchPage(address, signal, (next, hosts) => requireReachable(next, scope, hosts));
          const { status, text } = page;
          // With offset 20000 and a text of 45000 characters, 45000 > 40000 makes this true, and a
          // next call can start at 40000. A set isCut keeps it true whatever the offset.
          const truncated = page.isCut || text.length > offset + LENGTH;
          const data = { url: page.url, status, content: pieceOf(text, { offset, length: LENGTH }), truncated };
          // Any other status still returns its data, beside the error text.
          const ok = status >= 200 && status < 300;
          return { ok, data, ...(!ok && { errorText: `The server answered ${status}.` }) };
        },
      };
    },
  });
