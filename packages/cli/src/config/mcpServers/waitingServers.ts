/*
 * Finds the servers of a project that are held back for want of approval, and words the messages
 * about servers that are waiting or have failed. `findWaitingServers` asks `mayServersWait` first,
 * then reads the project's servers and narrows them by approvals and by what the config says of
 * each; its result feeds the text for runs without a user. Failures are described separately, from
 * the config's list of failed names and the last error known for each. The describing functions
 * return undefined when there is nothing to tell.
 */
import { readProjectAgentServers } from '@tarn-code/core/agents/definitions/definitionFolder';
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { getMCPServerLastError, summarizeServerError } from '@tarn-code/core/mcp/mcpStatus';
import { mcpServerRequiresOAuth } from '@tarn-code/core/mcp/oauth/oauthRequirements';
import { type AdmissionConfig, findServersNeedingTrust } from '@tarn-code/core/mcp/serverAdmission';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { loadGatedServers } from './gatedServers.ts';
import { mayServersWait } from './mayServersWait.ts';
import { getPromptableMcpServers } from './mcpGating.ts';

export type WaitingConfig = Pick<
  Config,
  | 'mcpServersPendingApproval'
  | 'getMcpServerUnavailableReason'
  | 'getTargetDir'
  | 'isTrustedFolder'
  | 'getApprovalMode'
  | 'getStorage'
>;

/** The servers that would be connected if only their user had agreed, as the project describes them. */
export function findWaitingServers(config: WaitingConfig): Record<string, MCPServerConfig> {
  if (!mayServersWait(config)) return {};
  const cwd = config.getTargetDir();
  const servers = loadGatedServers(cwd);
  const ofAgents =
    config.getApprovalMode() === ApprovalMode.YOLO ? {} : readProjectAgentServers(cwd);
  // Rejected servers are already filtered out here. One that an agent of the project brings counts
  // without asking the config; the others must be reported as pending approval.
  const waiting = getPromptableMcpServers(servers, cwd).filter(
    name =>
      Object.hasOwn(ofAgents, name) ||
      config.getMcpServerUnavailableReason(name) === 'pending_approval',
  );
  return Object.fromEntries(
    waiting.flatMap(name => (servers[name] ? [[name, servers[name]]] : [])),
  );
}

/** For runs in which nobody can be asked. */
export function describeWaitingServers(
  config: WaitingConfig & AdmissionConfig,
): string | undefined {
  // With no such servers this is `''`, which makes `ofUser` empty too, and the filter below drops
  // it.
  const own = findServersNeedingTrust(config).map(makeVisibleLine).join(', ');
  const ofUser =
    own &&
    `MCP server(s) not started: ${own}. They may run programs of this folder, which you have not trusted yet. Start tarn in it once to decide.`;
  return [describeProjectServers(config), ofUser].filter(Boolean).join('\n') || undefined;
}

function describeProjectServers(config: WaitingConfig): string | undefined {
  const names = Object.keys(findWaitingServers(config)).map(makeVisibleLine);
  if (names.length === 0) return undefined;
  const hint = `Allow one with: tarn mcp approve <name>`;
  // Approval alone does not start a server in a folder that isn't trusted, so the second step is
  // named too.
  const trust = mayRunProjectCode(config.isTrustedFolder())
    ? ''
    : ' The folder has to be trusted as well: start tarn in it once.';
  return `MCP server(s) of this project waiting for approval: ${names.join(', ')}. ${hint}.${trust}`;
}

/** A session goes on without those that could not be started. */
export function describeFailedServers(
  config: Pick<Config, 'getFailedMcpServerNames'>,
): string | undefined {
  const failed = config.getFailedMcpServerNames();
  if (failed.length === 0) return undefined;
  const warning = `Warning: MCP server(s) failed to start: ${failed.map(makeVisibleLine).join(', ')}. Continuing with built-in tools and any servers that did connect.`;
  // Returning `[]` adds no line for a name without a known error: it still stands in the warning.
  // A needed sign-in goes before the last error and replaces it, as it names the step to take.
  const reasons = failed.flatMap(name => {
    if (mcpServerRequiresOAuth.has(name)) {
      return `${makeVisibleLine(name)}: You have to sign in first. Start tarn without a prompt, and open /mcp.`;
    }
    const error = getMCPServerLastError(name);
    return error ? makeVisibleLine(`${name}: ${summarizeServerError(error)}`) : [];
  });
  return [warning, ...reasons].join('\n');
}
