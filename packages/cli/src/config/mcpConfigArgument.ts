/*
 * Turns the value of `--mcp-config` into a checked record of servers by name. Whatever goes wrong
 * on the way, from a missing file to a wrong shape, reaches the caller as one `FatalConfigError`.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { validateMcpServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readJsonArgument } from './jsonArgument.ts';

/** Takes a file, in which comments are allowed, or the JSON text itself. */
export function parseMcpConfig(
  argument: string | undefined,
): Record<string, MCPServerConfig> | undefined {
  if (!argument) return undefined;
  try {
    const parsed: unknown = JSON.parse(readJsonArgument(argument));
    // Both forms are taken: `{"mcpServers": {"a": {…}}}` and the bare `{"a": {…}}` give the same
    // servers.
    const servers =
      isRecord(parsed) && isRecord(parsed['mcpServers']) ? parsed['mcpServers'] : parsed;
    if (!validateMcpServerConfig(servers)) {
      // Thrown inside the `try` on purpose of the shared wording: the `catch` below puts the name
      // of the option before it.
      throw new Error(
        'Invalid MCP server configuration format. Expected an object with server names as keys.',
      );
    }
    debugLogger.debug(`Loaded ${Object.keys(servers).length} MCP server(s) from --mcp-config`);
    return servers;
  } catch (error) {
    throw new FatalConfigError(
      `Invalid MCP configuration provided via --mcp-config: ${getErrorMessage(error)}`,
    );
  }
}

const debugLogger = createDebugLogger('CONFIG');
