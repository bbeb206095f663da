/** For adding and removing a tool server while the agent runs. */
export const MCP_RESTART_SERVER_DEADLINE_MS = 300_000;
/** For finding the tools of a workspace's servers. */
export const MCP_RESTART_TIMEOUT_MS = 180_000;
