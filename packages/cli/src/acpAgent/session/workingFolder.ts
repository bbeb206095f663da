import { statSync } from 'node:fs';
import { RequestError } from '@agentclientprotocol/sdk';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { changeWorkingDirectory } from '@tarn-code/core/sessions/lifecycle/changeFolder';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { isInWorktree } from '@tarn-code/core/sessions/store/projectMembership';
import { getRealPath } from '@tarn-code/core/utils/paths/paths';
import { isWorkspaceTrusted } from '../../config/trust/trustedFolders.ts';
import { invalidParams } from '../requestErrors.ts';
import type { Session } from './acpSession.ts';

/**
 * Goes on in another folder, if the user trusts it. Below a daemon the session's files stay with its
 * workspace, which would not find it again otherwise.
 */
export async function enterFolder(
  { config, settings, client, managedConversation }: Session,
  wanted: string,
): Promise<string> {
  if (managedConversation) {
    throw invalidParams('A conversation without a project stays in its own folder.');
  }
  if (!isFolder(wanted)) throw invalidParams(`There is no folder ${wanted}`);
  const path = getRealPath(wanted);
  // As it was when the session was let in: no other folder can switch the question off.
  const isAsked = config.getFolderTrust();
  if (isAsked && !isWorkspaceTrusted(settings.merged, undefined, path).isTrusted) {
    throw new RequestError(-32001, `Directory not trusted: ${path}`, {
      errorKind: 'directory_not_trusted',
      path,
    });
  }
  return changeWorkingDirectory(config, path, {
    skipProcessChdir: true,
    keepsRecords: client.isDaemon,
  });
}

/** A stored session comes back where it was left, as far as that is still possible. */
export async function returnToLastFolder(
  session: Session,
  records: readonly ChatRecord[],
): Promise<void> {
  const { config, client } = session;
  const last = records.at(-1)?.cwd;
  const begun = config.getStorage().getProjectRoot();
  const isAtStart = config.getTargetDir() === begun;
  if (!client.isDaemon || !isAtStart || last === undefined || last === begun) return;
  // To a worktree it has found back by itself, or may not go back.
  if (isInWorktree(last) || !isFolder(last)) return;
  await enterFolder(session, last).catch(error =>
    logger.debug(`The session does not go back to ${last}:`, error),
  );
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}

const logger = createDebugLogger('ACP');
