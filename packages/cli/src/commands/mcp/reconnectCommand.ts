/*
 * Tries a single server with the services a session uses, then shuts them down again. `reconnect`
 * loads the config, starts the client manager and the tool registry, lets the registry discover
 * the server's tools and asks the manager for the status. Errors travel through the `finally` that
 * shuts down, and only then does `reconnectMcpServer` print them.
 */
import { getMCPServerLastError } from '@tarn-code/core/mcp/mcpStatus';
import { describeSkippedConnectionReason } from '@tarn-code/core/mcp/serverAdmission';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { loadCommandConfig } from './commandConfig.ts';
import { failCommand } from './settingsServers.ts';

export async function reconnectMcpServer(name: string): Promise<void> {
  try {
    await reconnect(name);
  } catch (error) {
    failCommand(error);
  }
}

async function reconnect(name: string): Promise<void> {
  const config = await loadCommandConfig();
  try {
    if (!Object.hasOwn(config.getMergedMcpServers(), name)) {
      throw new Error(`Error: Server "${name}" not found in configuration.`);
    }
    writeStdoutLine(`Reconnecting to server "${name}"...`);
    try {
      await config.startService('mcpClientManager');
      await config.startService('toolRegistry');
      await config.getToolRegistry()?.discoverToolsForServer(name);
      // Discovery can end without an error and still leave no connection, so the status decides. A
      // missing manager counts as disconnected.
      const status = config.getMcpClientManager()?.getServerStatus(name) ?? 'disconnected';
      if (status !== 'connected') {
        // The reason why a server was skipped comes before its last error, since a skipped one was
        // never tried.
        throw new Error(
          describeSkippedConnectionReason(config, name) ?? describeFailure(name, status),
        );
      }
    } catch (error) {
      writeStdoutLine(SESSION_NOTE);
      throw new Error(`Failed to reconnect to server "${name}": ${getErrorMessage(error)}`);
    }
    writeStdoutLine(`Successfully reconnected to server "${name}".`);
    writeStdoutLine(SESSION_NOTE);
  } finally {
    await config.shutdown();
  }
}

function describeFailure(name: string, status: string): string {
  const reason = getMCPServerLastError(name);
  return `connection attempt finished without a live connection (status: ${status})${reason ? `: ${reason}` : ''}`;
}

const SESSION_NOTE =
  'Note: this only tests the connection. Running sessions keep theirs; reconnect there with /mcp.';
