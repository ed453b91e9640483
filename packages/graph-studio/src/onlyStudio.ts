import { isIP } from "node:net";
import { Auth, HTTPException } from "@langchain/langgraph-sdk/auth";
import { studio } from "./studio.ts";

/**
 * Turns away every web page but the studio. The browser's own rules for foreign origins would only keep the answer from
 * a page: its request runs the agent all the same. A page whose name leads to this computer is known by that name.
 */
export const onlyStudio = new Auth().authenticate(async ({ headers }) => {
  const origin = headers.get("origin");
  const { hostname } = new URL(`http://${headers.get("host")}`);
  const isNamed = isIP(hostname.replace(/^\[|\]$/g, "")) === 0 && hostname !== "localhost";
  if ((origin !== null && origin !== studio.origin) || isNamed) {
    throw new HTTPException(403, { message: "Only the studio may call this server" });
  }
  return "studio";
});
