import {
  discoveryTimeoutFor,
  mcpTransportOf,
  populateMcpServerCommand,
} from '@tarn-code/core/mcp/mcpConfigKeys';
import { runWithTimeout, TIMED_OUT_PREFIX } from '@tarn-code/core/mcp/mcpRetry';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { MCPServerStatus } from '@tarn-code/core/mcp/mcpStatus';
import { describeSkippedConnectionReason } from '@tarn-code/core/mcp/serverAdmission';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { loadCommandConfig } from './commandConfig.ts';
import { failCommand } from './settingsServers.ts';

/** Connects only what a session would connect: a project's program must not run for a list. */
export async function listMcpServers(): Promise<void> {
  try {
    const config = await loadCommandConfig();
    const servers = populateMcpServerCommand(
      config.getMergedMcpServers(),
      undefined,
      config.getTargetDir(),
    );
    const entries = Object.entries(servers);
    if (entries.length === 0) return writeStdoutLine('No MCP servers configured.');
    writeStdoutLine('Configured MCP servers:\n');
    const lines = entries.map(async ([name, server]) => {
      const reason = describeSkippedConnectionReason(config, name);
      const state = reason ? `○ Not connected: ${reason}` : await describeTest(name, server);
      return `${makeVisibleLine(`${name}: ${describeServer(server)}`)} - ${state}`;
    });
    for (const line of lines) writeStdoutLine(await line);
  } catch (error) {
    failCommand(error);
  }
}

async function describeTest(name: string, server: MCPServerConfig): Promise<string> {
  const { status, timedOut } = await testMCPConnection(name, server);
  if (status === MCPServerStatus.CONNECTED) return '✓ Connected';
  return timedOut ? '✗ Disconnected (timed out)' : '✗ Disconnected';
}

export interface ConnectionTest {
  status: MCPServerStatus;
  timedOut: boolean;
}

export async function testMCPConnection(
  serverName: string,
  config: MCPServerConfig,
): Promise<ConnectionTest> {
  const [{ createMcpClient }, { createMcpTransport }] = await Promise.all([
    import('@tarn-code/core/mcp/mcpClient'),
    import('@tarn-code/core/mcp/mcpTransport'),
  ]);
  const client = createMcpClient('mcp-test-client', config);
  const timeout = discoveryTimeoutFor(config);
  let transport: Awaited<ReturnType<typeof createMcpTransport>> | undefined;
  try {
    transport = await createMcpTransport(serverName, config);
    const connecting = client.connect(transport, { timeout });
    await runWithTimeout(connecting, timeout, `MCP connection for ${serverName}`);
    return { status: MCPServerStatus.CONNECTED, timedOut: false };
  } catch (error) {
    const timedOut = getErrorMessage(error).startsWith(TIMED_OUT_PREFIX);
    return { status: MCPServerStatus.DISCONNECTED, timedOut };
  } finally {
    await Promise.allSettled([client.close(), transport?.close()]);
  }
}

function describeServer(server: MCPServerConfig): string {
  const { httpUrl, url, tcp, command = '', args = [] } = server;
  const address = httpUrl ?? url ?? tcp ?? [command, ...args].join(' ');
  return `${address} (${mcpTransportOf(server)})`;
}
