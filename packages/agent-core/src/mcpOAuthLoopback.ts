export const MCP_OAUTH_LOOPBACK_HOST = "127.0.0.1";
/** Fixed, because authorization servers keep the redirect address that a client registered with. */
export const MCP_OAUTH_LOOPBACK_PORT = 19_876;
export const MCP_OAUTH_CALLBACK_PATH = "/mcp/oauth/callback";
export const MCP_OAUTH_LOOPBACK_REDIRECT_URL = `http://${MCP_OAUTH_LOOPBACK_HOST}:${MCP_OAUTH_LOOPBACK_PORT}${MCP_OAUTH_CALLBACK_PATH}`;
