/** What the user does about the connection to a tool server, in the running session. */
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { loadMcpApprovals } from '../../../config/mcpServers/mcpApprovals.ts';
import { updateSessionMcpServers } from '../../../config/mcpServers/sessionMcpServers.ts';
import { t } from '../../../i18n/translate.ts';
import {
  collectMcpServers,
  describeMcpServerState,
} from '../../../slashCommands/shared/mcpServerRecords.ts';
import type { DialogStatus } from '../parts/DialogFrame.tsx';
import type { SwitchedSession } from './serverSwitch.ts';

export async function reconnectServer(
  { config }: Pick<SwitchedSession, 'config'>,
  name: string,
): Promise<DialogStatus> {
  await config.getToolRegistry()?.discoverToolsForServer(name);
  await config.getLlmClient()?.setTools();
  // Where a server may not be connected, nothing was tried and nothing has failed.
  const found = (await collectMcpServers(config)).find(each => each.name === name);
  if (found?.status === 'connected') return { text: t('{{name}} is connected.', { name }) };
  return { text: found ? describeMcpServerState(found) : t('not connected'), isError: true };
}

export async function forgetSignIn(
  { config }: Pick<SwitchedSession, 'config'>,
  name: string,
): Promise<DialogStatus> {
  const { mcpOAuthProvider } = await import('@tarn-code/core/mcp/oauth/oauthProvider');
  await mcpOAuthProvider.deleteToken(name);
  config.getToolRegistry()?.forgetServer(name);
  await config.getMcpClientManager()?.disconnectServer(name);
  await config.getLlmClient()?.setTools();
  return { text: t('The sign-in to {{name}} is forgotten.', { name }) };
}

/** The answer counts for what the project's file said when the user was asked, and for nothing else. */
export async function answerForServer(
  { config, settings }: SwitchedSession,
  name: string,
  declared: MCPServerConfig,
  answer: 'approved' | 'rejected',
): Promise<undefined> {
  loadMcpApprovals().setState(config.getTargetDir(), name, declared, answer);
  await updateSessionMcpServers(config, settings);
  return undefined;
}
