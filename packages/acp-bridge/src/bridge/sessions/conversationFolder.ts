/**
 * Sessions that have a folder of their own. The agent does nothing in one before both sides have looked at
 * it: another folder may stand in its place by now.
 */
import {
  type ConversationDirectoryExpectation,
  sameConversationDirectoryExpectation,
} from '../../protocol/acpMeta.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../../protocol/extMethods.ts';
import { SESSION_META_KEYS } from '../../protocol/metaKeys.ts';
import type { BridgeState } from '../bridgeState.ts';
import { askSession } from './askSession.ts';
import type { SessionEntry } from './sessionEntries.ts';

export interface PreparedFolder {
  expectation?: ConversationDirectoryExpectation;
  /** For the `_meta` of the request that opens the session. */
  meta: Record<string, unknown>;
}

export async function prepareConversationFolder(
  { options }: BridgeState,
  sessionId: string,
  start: 'new' | 'restored',
  parentSessionId?: string,
): Promise<PreparedFolder> {
  const prepare = options.services?.prepareConversationFolder;
  const expectation = await prepare?.(sessionId, start, parentSessionId);
  if (!expectation) return { meta: {} };
  return { expectation, meta: { [SESSION_META_KEYS.managedConversation]: expectation } };
}

/** From now on the session may work. */
export async function bindConversationFolder(
  state: BridgeState,
  entry: SessionEntry,
  { expectation }: PreparedFolder,
): Promise<void> {
  if (!expectation) return;
  const { sessionCommitBinding, sessionReleaseBinding } = SERVE_CONTROL_EXT_METHODS;
  await askSession(state, entry, sessionCommitBinding, { expectation });
  await askSession(state, entry, sessionReleaseBinding, { expectation });
  entry.conversationFolder = expectation;
}

/** A folder that was lost is made anew, and a live session has to learn which one it is. */
export async function renewConversationFolder(
  state: BridgeState,
  entry: SessionEntry,
): Promise<void> {
  if (!entry.conversationFolder) return;
  const folder = await prepareConversationFolder(state, entry.sessionId, 'restored');
  const { expectation, meta } = folder;
  if (!expectation) return;
  if (sameConversationDirectoryExpectation(expectation, entry.conversationFolder)) return;
  const request = { cwd: state.boundWorkspace, mcpServers: [], _meta: meta };
  await askSession(state, entry, 'session/resume', request);
  await bindConversationFolder(state, entry, folder);
}
