import { oneCall } from "../oneCall.ts";

export const mcp = oneCall("mcp_setup", () => ({ action: "list" }));
