/*
 * Stores the user's decision about the servers of the current folder that need approval. The gated
 * servers are loaded first; each chosen name is looked up among them, and its status is saved
 * together with its present config. Problems are printed and set the exit code instead of being
 * thrown to the caller.
 */
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { loadGatedServers } from '../../config/mcpServers/gatedServers.ts';
import { loadMcpApprovals } from '../../config/mcpServers/mcpApprovals.ts';
import { describeWholeProgram } from '../../text/serverProgram.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { describeServer, failCommand } from './settingsServers.ts';

export async function setProjectServerStatus(
  name: string | undefined,
  status: 'approved' | 'rejected',
  all: boolean,
): Promise<void> {
  try {
    decide(name, status, all);
  } catch (error) {
    failCommand(error);
  }
}

function decide(name: string | undefined, status: 'approved' | 'rejected', all: boolean): void {
  const cwd = process.cwd();
  const servers = loadGatedServers(cwd);
  const known = Object.keys(servers);
  if (known.length === 0) {
    writeStdoutLine(
      'No approval-requiring MCP servers found (looked in .mcp.json, .tarn/settings.json and .tarn/agents).',
    );
    // With `--all`, having nothing to decide counts as success; a single name that can't be found
    // does not.
    if (!all) process.exitCode = 1;
    return;
  }
  if (!all && name === undefined) {
    writeStdoutLine('Specify a server name or pass --all.');
    process.exitCode = 1;
    return;
  }
  const approvals = loadMcpApprovals();
  // `all` wins over a given name. The empty string only satisfies the types, since a missing name
  // without `all` has already returned above.
  for (const target of all ? known : [name ?? '']) {
    const shown = makeVisibleLine(target);
    // A plain lookup would find inherited members for a name such as `constructor`.
    const server = Object.hasOwn(servers, target) ? servers[target] : undefined;
    if (!server) {
      const available = known.map(makeVisibleLine).join(', ');
      writeStdoutLine(`Server "${shown}" not found. Available: ${available}`);
      process.exitCode = 1;
      continue;
    }
    approvals.setState(cwd, target, server, status);
    const done = status === 'approved' ? 'Approved' : 'Rejected';
    writeStdoutLine(`${done} MCP server "${shown}" (bound to its current config).`);
    const what = describeWholeProgram(server) || describeServer(server);
    writeStdoutLine(`  ${makeVisibleLine(what)}`);
  }
  if (status === 'approved') {
    writeStdoutLine('Approved servers connect in your next interactive session.');
  }
}
