import { SERVE_CONTROL_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { readText } from '@tarn-code/core/utils/json/members';
import { invalidParams } from '../requestErrors.ts';
import type { SpokenEntry } from '../session/daemon/liveConversation.ts';
import {
  managedConversationBindingError,
  readExpectation,
} from '../session/daemon/managedConversation.ts';
import { type ExtHandlers, ofSession } from './extHandler.ts';
import { readBoolean, readRequiredString } from './requestFields.ts';

const {
  sessionCommitBinding,
  sessionLiveConversation,
  sessionLiveTranscript,
  sessionReleaseBinding,
} = SERVE_CONTROL_EXT_METHODS;

/** Only a parent that is trusted may call them. */
export const SESSION_DAEMON_HANDLERS: ExtHandlers = {
  [sessionCommitBinding]: ofSession(async ({ managedConversation }, { expectation }) => {
    if (!managedConversation) throw managedConversationBindingError();
    await managedConversation.commit(readExpectation(expectation));
    return {};
  }),
  [sessionReleaseBinding]: ofSession(async ({ managedConversation }, { expectation }) => {
    if (!managedConversation) throw managedConversationBindingError();
    await managedConversation.release(readExpectation(expectation));
    return {};
  }),
  [sessionLiveConversation]: ofSession(async ({ liveConversation }, { active }) => {
    await liveConversation.setActive(readBoolean(active, 'active'));
    return {};
  }),
  [sessionLiveTranscript]: ofSession(async ({ liveConversation }, { entries, model }) => {
    await liveConversation.append(readEntries(entries), readRequiredString(model, 'model'));
    return {};
  }),
};

function readEntries(given: unknown): SpokenEntry[] {
  const entries = Array.isArray(given) ? given.flatMap(readEntry) : [];
  if (!Array.isArray(given) || entries.length < given.length) {
    throw invalidParams('Invalid entries: expected { role, text }[]');
  }
  return entries;
}

function readEntry(given: unknown): SpokenEntry[] {
  const role = (['user', 'assistant'] as const).find(each => each === readText(given, 'role'));
  const text = readText(given, 'text');
  return role && text !== undefined ? [{ role, text }] : [];
}
