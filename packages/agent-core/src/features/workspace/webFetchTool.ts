import { openRecord, z } from "@korvane/protocol";
import { openingOf, requireReachable } from "../../conversation/tools/addressReach.ts";
import { defineTool, type Tool } from "../../conversation/tools/Tool.ts";
import { withTimeLimit } from "../../ground/surroundings/withTimeLimit.ts";

const TIME_LIMIT_MS = 30_000;
const KEPT_LENGTH = 50_000;

export const webFetchTool = (): Tool =>
  defineTool({
    name: "web_fetch",
    description: "Fetches the text of a web page, with its links.",
    resultOrigin: "found",
    args: openRecord({ url: z.url({ protocol: /^https?$/ }) }),
    prepare({ url }, scope) {
      const address = new URL(url);
      requireReachable(address, scope);
      return {
        operation: openingOf(address, scope),
        async work() {
          const { fetchPage } = await import("./fetchPage.ts");
          const signal = withTimeLimit(TIME_LIMIT_MS, scope.run.signal);
          const page = await fetchPage(address, signal, (next, hosts) => requireReachable(next, scope, hosts));
          const { status, text } = page;
          const truncated = page.isCut || text.length > KEPT_LENGTH;
          const data = { url: page.url, status, content: text.slice(0, KEPT_LENGTH), truncated };
          const ok = status >= 200 && status < 300;
          return { ok, data, ...(!ok && { errorText: `The server answered ${status}.` }) };
        },
      };
    },
  });
