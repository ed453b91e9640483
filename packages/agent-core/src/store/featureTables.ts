const MEMORY_TABLES = "";

const TASK_TABLES = "";

const SKILL_TABLES = "";

const PLUGIN_TABLES = "";

const BOARD_TABLES = "";

const MCP_TABLES = "";

const CHANNEL_TABLES = "";

/** The store's second step. A store that has taken it never takes it again: a change needs a step of its own. */
export const FEATURE_TABLES = [
  MEMORY_TABLES,
  TASK_TABLES,
  SKILL_TABLES,
  PLUGIN_TABLES,
  BOARD_TABLES,
  MCP_TABLES,
  CHANNEL_TABLES,
].join("\n");
