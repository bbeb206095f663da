/*
 * Prints each configured server with the outcome of a real connection attempt. The settings give
 * the merged servers, those that a session would skip get their reason instead of a test, and the
 * others go through `testMCPConnection`, whose result `describeTest` turns into words. A failed
 * connection is a normal line of the list; only errors outside the test reach `failCommand`.
 */
import { discoveryTimeoutFor, populateMcpServerCommand } from '@tarn-code/core/mcp/mcpConfigKeys';
import { runWithTimeout, TIMED_OUT_PREFIX } from '@tarn-code/core/mcp/mcpRetry';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { MCPServerStatus, summarizeServerError } from '@tarn-code/core/mcp/mcpStatus';
import { mcpServerRequiresOAuth } from '@tarn-code/core/mcp/oauth/oauthRequirements';
import { describeSkippedConnectionReason } from '@tarn-code/core/mcp/serverAdmission';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { getWrittenServer } from '../../config/mcpServers/writtenServer.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { loadCommandSettings } from '../commandSettings.ts';
import { loadCommandConfig } from './commandConfig.ts';
import { describeServer, failCommand } from './settingsServers.ts';

/** Connects only what a session would connect: a project's program must not run for a list. */
export async function listMcpServers(): Promise<void> {
  try {
    const settings = loadCommandSettings();
    const config = await loadCommandConfig(settings);
    const folder = config.getTargetDir();
    const merged = config.getMergedMcpServers();
    const servers = populateMcpServerCommand(merged, undefined, folder);
    const entries = Object.entries(servers);
    if (entries.length === 0) return writeStdoutLine('No MCP servers configured.');
    writeStdoutLine('Configured MCP servers:\n');
    // `map` starts all tests at once, and the loop below prints them in the order of the
    // configuration. Three servers that take 1, 5 and 2 seconds thus need about 5 seconds, not 8.
    const lines = entries.map(async ([name, server]) => {
      const reason = describeSkippedConnectionReason(config, name);
      const state = reason ? `○ Not connected: ${reason}` : await describeTest(name, server);
      // The test uses the populated `server`, while the printed line describes the written one,
      // with the merged entry as fallback.
      const written = getWrittenServer(settings, folder, name, merged[name] ?? server);
      return `${makeVisibleLine(`${name}: ${describeServer(written)}`)} - ${state}`;
    });
    for (const line of lines) writeStdoutLine(await line);
  } catch (error) {
    failCommand(error);
  }
}

async function describeTest(name: string, server: MCPServerConfig): Promise<string> {
  const { status, timedOut, reason } = await testMCPConnection(name, server);
  if (status === MCPServerStatus.CONNECTED) return '✓ Connected';
  if (timedOut) return '✗ Disconnected (timed out)';
  // Stands after the check for a timeout, so a server that ran out of time is shown as such even
  // if it is known to need a sign-in.
  if (mcpServerRequiresOAuth.has(name)) {
    return '✗ Disconnected: needs a sign-in. Start tarn and open /mcp';
  }
  return makeVisibleLine(`✗ Disconnected${reason ? `: ${summarizeServerError(reason)}` : ''}`);
}

export interface ConnectionTest {
  status: MCPServerStatus;
  timedOut: boolean;
  /** Why there is no connection. */
  reason?: string;
}

export async function testMCPConnection(
  serverName: string,
  config: MCPServerConfig,
): Promise<ConnectionTest> {
  // Loaded only when a server is really tested, so an empty list or one of skipped servers does
  // without the client and transport modules.
  const [{ createMcpClient }, { createMcpTransport }, { explainServerFailure }] = await Promise.all(
    [
      import('@tarn-code/core/mcp/mcpClient'),
      import('@tarn-code/core/mcp/mcpTransport'),
      import('@tarn-code/core/mcp/serverFailure'),
    ],
  );
  const client = createMcpClient('mcp-test-client', config);
  const timeout = discoveryTimeoutFor(config);
  // Declared outside `try` because `catch` needs it to explain the failure and `finally` to close
  // it. It stays undefined when creating the transport fails.
  let transport: Awaited<ReturnType<typeof createMcpTransport>> | undefined;
  try {
    transport = await createMcpTransport(serverName, config);
    const connecting = client.connect(transport, { timeout });
    await runWithTimeout(connecting, timeout, `MCP connection for ${serverName}`);
    return { status: MCPServerStatus.CONNECTED, timedOut: false };
  } catch (error) {
    // The prefix alone tells a timeout from other failures, so the raw error is read here, before
    // `explainServerFailure` can put it into other words.
    const timedOut = getErrorMessage(error).startsWith(TIMED_OUT_PREFIX);
    const reason = getErrorMessage(explainServerFailure(error, transport));
    return { status: MCPServerStatus.DISCONNECTED, timedOut, reason };
  } finally {
    // `allSettled` keeps a failing close from replacing the result, and one failure does not stop
    // the wait for the other.
    await Promise.allSettled([client.close(), transport?.close()]);
  }
}
