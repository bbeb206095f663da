import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { BridgeState } from '../bridge/bridgeState.ts';
import type { SessionEntry } from '../bridge/sessions/sessionEntries.ts';
import { drainMidTurnMessages } from '../bridge/turns/midTurnQueue.ts';
import type { PermissionQuestion } from '../permissions/permissionMediator.ts';
import {
  MID_TURN_QUEUE_DRAIN_METHOD,
  SERVE_CONTROL_EXT_METHODS,
  TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD,
} from '../protocol/extMethods.ts';
import { DAEMON_META_KEYS } from '../protocol/metaKeys.ts';
import { EXT_REQUESTS } from './extRequests.ts';
import { LIVE_REQUESTS } from './liveRequests.ts';
import { SUB_SESSION_REQUEST } from './subSessionRequest.ts';

/** What an agent may ask of the daemon about one of its sessions. */
export interface AgentRequestRow {
  /** It is offered only when the service behind it is there. */
  isOffered?: (state: BridgeState) => boolean;
  /** What an agent is told that names no session of its own. */
  callerRefusal?: string;
  answer: (
    state: BridgeState,
    entry: SessionEntry,
    params: unknown,
    signal: AbortSignal,
  ) => unknown;
}

export const AGENT_REQUESTS: Readonly<Record<string, AgentRequestRow>> = {
  ...EXT_REQUESTS,
  ...LIVE_REQUESTS,

  'session/request_permission': {
    answer: ({ permissions }, entry, params, signal) => {
      const options = readMember(params, 'options');
      return permissions.ask(
        {
          sessionId: entry.sessionId,
          ...findOrigin(entry, params),
          toolCall: readMember(params, 'toolCall'),
          options: Array.isArray(options) ? options : [],
        },
        signal,
      );
    },
  },

  'fs/write_text_file': {
    isOffered: hasFileSystem,
    answer: ({ options }, _entry, params) => options.services?.fileSystem?.writeText(params),
  },

  [SERVE_CONTROL_EXT_METHODS.createSubSession]: SUB_SESSION_REQUEST,

  [MID_TURN_QUEUE_DRAIN_METHOD]: {
    answer: async (_state, entry) => ({
      items: await drainMidTurnMessages(entry),
      hasQueuedPrompt: hasQueuedPrompt(entry),
    }),
  },

  /** A turn that has ended with open todo items goes on, unless a prompt of a user is waiting. */
  [TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD]: {
    answer(_state, entry, params) {
      const isWaiting = hasQueuedPrompt(entry);
      const owner = readText(params, 'promptId');
      if (isWaiting && owner) entry.todoStopGuardAwaitingQueuedPromptOwnerPromptId = owner;
      return { claimed: !isWaiting, hasQueuedPrompt: isWaiting };
    },
  },
};

/** An agent in the background may ask in the turn of another prompt than its own, or long after all turns. */
function findOrigin(
  entry: SessionEntry,
  params: unknown,
): Pick<PermissionQuestion, 'promptId' | 'originatorClientId'> {
  const { activePromptId, activePromptOriginatorClientId: originatorClientId } = entry;
  const told = readMember(readMember(params, '_meta'), DAEMON_META_KEYS.invocation);
  const promptId = told === undefined ? activePromptId : readText(told, 'promptId');
  // Who has sent an earlier one may be gone.
  return promptId === activePromptId ? { promptId, originatorClientId } : { promptId };
}

/** Without it the agent reads and writes by itself, as in a terminal. */
function hasFileSystem({ options }: BridgeState): boolean {
  return options.services?.fileSystem !== undefined;
}

function hasQueuedPrompt({ pendingPromptList }: SessionEntry): boolean {
  return pendingPromptList.some(
    ({ state, abortController }) => state === 'queued' && !abortController.signal.aborted,
  );
}
