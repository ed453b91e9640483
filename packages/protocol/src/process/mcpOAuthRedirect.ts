// Where an MCP server sends the browser after an authorization. The agent names it; the main process listens there.
export const MCP_OAUTH_LOOPBACK_HOST = "127.0.0.1";
/** Fixed, because a server knows the whole address from the client's registration. */
export const MCP_OAUTH_LOOPBACK_PORT = 18790;
export const MCP_OAUTH_CALLBACK_PATH = "/mcp/oauth/callback";
export const MCP_OAUTH_LOOPBACK_REDIRECT_URL = `http://${MCP_OAUTH_LOOPBACK_HOST}:${MCP_OAUTH_LOOPBACK_PORT}${MCP_OAUTH_CALLBACK_PATH}`;
