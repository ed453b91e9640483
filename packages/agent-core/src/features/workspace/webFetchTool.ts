import { openRecord } from "@korvane/protocol";
import * as z from "zod";
import { defineTool, type Tool } from "../../conversation/tools/Tool.ts";
import { withTimeLimit } from "../../ground/surroundings/withTimeLimit.ts";

const TIME_LIMIT_MS = 30_000;
const KEPT_LENGTH = 100_000;

export const webFetchTool = (): Tool =>
  defineTool({
    name: "web_fetch",
    description: "Fetches the text of a web page.",
    args: openRecord({ url: z.url({ protocol: /^https?$/ }) }),
    prepare: ({ url }, { run }) => ({
      async work() {
        const response = await fetch(url, { signal: withTimeLimit(TIME_LIMIT_MS, run.signal) });
        let content = "";
        for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
          content += text;
          if (content.length > KEPT_LENGTH) break;
        }
        const { ok, status } = response;
        const data = { url, status, content: content.slice(0, KEPT_LENGTH), truncated: content.length > KEPT_LENGTH };
        return { ok, data, ...(!ok && { errorText: `The server answered ${status}.` }) };
      },
    }),
  });
