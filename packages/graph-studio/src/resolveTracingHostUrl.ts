import type { Variables } from "@korvane/settings";
import { Client } from "langsmith";

const PUBLIC_HOST = "https://smith.langchain.com";

/** Where the tracing service shows its web pages, the studio among them. */
export function resolveTracingHostUrl(env: Variables): string {
  const apiUrl = env.LANGSMITH_ENDPOINT || env.LANGCHAIN_ENDPOINT;
  try {
    return new Client(apiUrl ? { apiUrl } : {}).getHostUrl() || PUBLIC_HOST;
  } catch {
    return PUBLIC_HOST;
  }
}
