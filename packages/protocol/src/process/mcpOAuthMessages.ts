import { nonBlankText, openRecord } from "../checkKit.ts";
import * as z from "../z.ts";

const payload = openRecord({ url: nonBlankText });

/** The agent asks for an authorization page in the user's browser. Only https is opened. */
export const McpOAuthOpenMessage = openRecord({ event: z.literal("mcp.oauth.open"), payload });
export type McpOAuthOpenMessage = z.infer<typeof McpOAuthOpenMessage>;

/** The main process hands on the address with which the browser came back. */
export const McpOAuthCallbackMessage = openRecord({ event: z.literal("mcp.oauth.callback"), payload });
export type McpOAuthCallbackMessage = z.infer<typeof McpOAuthCallbackMessage>;
