import { readFileSync, statSync } from 'node:fs';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { validateMcpServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { stripComments } from 'jsonc-parser';

/** Takes a file, in which comments are allowed, or the JSON text itself. */
export function parseMcpConfig(
  argument: string | undefined,
): Record<string, MCPServerConfig> | undefined {
  if (!argument) return undefined;
  try {
    const parsed: unknown = JSON.parse(readText(argument));
    const servers =
      isRecord(parsed) && isRecord(parsed['mcpServers']) ? parsed['mcpServers'] : parsed;
    if (!validateMcpServerConfig(servers)) {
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

function readText(argument: string): string {
  if (!isFile(argument)) {
    debugLogger.debug('Parsing MCP config as JSON string');
    return argument;
  }
  debugLogger.debug(`Reading MCP config from file: ${argument}`);
  return stripComments(readFileSync(argument, 'utf8').replace(/^\uFEFF/, ''));
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    // A long JSON text is no possible file name, and the system says so with an error of its own.
    return false;
  }
}

const debugLogger = createDebugLogger('CONFIG');
