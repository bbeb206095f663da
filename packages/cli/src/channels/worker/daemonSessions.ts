/*
 * Connects the chat bridge to the daemon over HTTP: it opens or resumes a session for a chat,
 * passes prompts, answers and permission replies through it, and recovers the answer of an earlier
 * turn. One client is shared by all sessions of the process. Opening goes through `openSession`,
 * and the result is wrapped by `describeSession` into the object that the bridge works with.
 * Failures of opening and prompting are turned into errors that a chat can show or that tell the
 * bridge what became of the session.
 */
import { AgentRequestError } from '@tarn-code/acp-bridge/errors/agentRequestError';
import { type DaemonEventEnvelope, SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import {
  isHeldSessionCode,
  isLostSessionCode,
  SessionGoneError,
  SessionHeldError,
  SessionLostError,
} from '@tarn-code/channel-base/bridge/channelBridge';
import type { DaemonBridgeOptions } from '@tarn-code/channel-base/bridge/daemon/daemonChannelBridge';
import type {
  DaemonSession,
  DaemonSessionRequest,
} from '@tarn-code/channel-base/bridge/daemon/daemonSession';
import { CHAT_SOURCE_TYPE } from '@tarn-code/core/sessions/worksForChat';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { DaemonClient } from '../../daemonClient/daemonClient.ts';
import { DaemonHttpError, isSessionLevelNotFound } from '../../daemonClient/daemonClientErrors.ts';
import { followTurn } from '../../daemonClient/prompts/turnWaiter.ts';
import { DaemonSessionClient } from '../../daemonClient/session/daemonSessionClient.ts';
import type { DaemonWorkerEnv } from './workerEnv.ts';

export interface DaemonSessionsOptions {
  daemon: DaemonWorkerEnv;
  /** Of new sessions. */
  model: string | undefined;
  /** Another worker has taken the place of this one. */
  onReplaced: () => void;
}

/** The conversations of the chats as sessions of the daemon that has started this process. */
export function createDaemonSessions(options: DaemonSessionsOptions): DaemonBridgeOptions {
  const { daemonUrl, daemonToken, workspace } = options.daemon;
  const client = new DaemonClient({
    baseUrl: daemonUrl,
    token: daemonToken,
    maxPendingPromptsPerSession: null,
  });
  return {
    // The session errors that `openSession` throws itself pass through `toChatFailure` unchanged,
    // so the bridge can still tell them apart by class.
    sessionFactory: async request => {
      try {
        const session = await openSession(client, workspace, request, options.model);
        return describeSession(session, options);
      } catch (error) {
        throw toChatFailure(error);
      }
    },
    async isLive(sessionId) {
      try {
        await client.sessionStatus(sessionId);
        return true;
      } catch (error) {
        // Just a missing session counts as not live. Any other failure, such as a daemon out of
        // reach, says nothing about the session and is thrown.
        if (isSessionLevelNotFound(error)) return false;
        throw error;
      }
    },
    // Picks up a turn that was begun earlier: loads the session, hands on its open questions,
    // waits if the turn is still queued or running, then reads the answer. Undefined also stands
    // for a turn that the daemon doesn't know.
    async recoverAnswer(sessionId, promptId, onQuestion) {
      const session = await DaemonSessionClient.load(client, sessionId, { cwd: workspace });
      // This comes before the wait below, because a turn may be unable to end until its question
      // is answered.
      for (const data of findOpenQuestions(session.replaySnapshot.liveJournal, promptId)) {
        onQuestion(data);
      }
      const { clientId, lastEventId } = session;
      try {
        const status = await client.getTurnStatus(sessionId, promptId, { clientId });
        if (status.state === 'queued' || status.state === 'running') {
          await followTurn(client, { sessionId, promptId, clientId, lastEventId });
        }
        return await readAnswer(session, promptId);
      } catch (error) {
        if (error instanceof DaemonHttpError && error.status === 404) return undefined;
        throw error;
      } finally {
        // Not awaited, and its failure is dropped, so that it can't delay or replace the answer or
        // the error above.
        session.detach().catch(() => {});
      }
    },
  };
}

/**
 * Replays the journal in order: a request enters the map and its resolution takes it out. Request
 * a, request b, resolved a leaves b alone. Resolutions are applied whatever prompt they name,
 * while requests count for the given prompt only.
 */
function findOpenQuestions(events: readonly DaemonEventEnvelope[], ofPrompt: string): unknown[] {
  const open = new Map<string | undefined, unknown>();
  for (const { type, promptId, data } of events) {
    const requestId = readText(data, 'requestId');
    if (type === SESSION_EVENTS.permissionResolved) open.delete(requestId);
    else if (type === SESSION_EVENTS.permissionRequest && promptId === ofPrompt) {
      open.set(requestId, data);
    }
  }
  return [...open.values()];
}

async function openSession(
  client: DaemonClient,
  workspace: string,
  { sessionId, sourceId, approvalMode, worktree }: DaemonSessionRequest,
  model: string | undefined,
): Promise<DaemonSessionClient> {
  const source = { sourceType: CHAT_SOURCE_TYPE, sourceId };
  if (sessionId === undefined) {
    // Options that aren't set are left out and not sent as undefined. The model is given here
    // alone; a resumed session gets none.
    return DaemonSessionClient.createOrAttach(client, {
      cwd: workspace,
      sessionScope: 'thread',
      ...source,
      ...(model && { modelServiceId: model }),
      ...(approvalMode && { approvalMode }),
      ...(worktree && { worktree: {} }),
    });
  }
  let session: DaemonSessionClient;
  try {
    session = await DaemonSessionClient.resume(client, sessionId, { cwd: workspace, ...source });
  } catch (error) {
    // The held case must be tested before the line below, which would rethrow it as an unknown
    // failure. The successor is undefined when the daemon names none.
    if (error instanceof DaemonHttpError && isHeldSessionCode(error.code)) {
      const successor = readText(error.body, 'replacementSessionId');
      throw new SessionHeldError(error.message, { cause: error, successor });
    }
    if (!isSessionLevelNotFound(error)) throw error;
    throw new SessionGoneError('The session is not there any more.', { cause: error });
  }
  // Resuming sends neither the mode nor the worktree, so what the session reports is compared with
  // the request before anybody can prompt it.
  const { currentApprovalMode, worktreeState } = session.session;
  try {
    if (worktree && worktreeState !== 'persisted-v1') {
      throw new Error('The worktree of this session is not there any more.');
    }
    // Awaited before the session is handed out, so no prompt runs in the old mode. An equal mode
    // costs no request.
    if (approvalMode && currentApprovalMode !== approvalMode) {
      await client.setSessionApprovalMode(sessionId, approvalMode, session.clientId);
    }
    return session;
  } catch (error) {
    // In another mode or another place than was set for the chat it must not work.
    session.detach().catch(() => {});
    throw error;
  }
}

function describeSession(
  session: DaemonSessionClient,
  { daemon, onReplaced }: DaemonSessionsOptions,
): DaemonSession {
  const { client, sessionId } = session;
  return {
    sessionId,
    events: signal => session.events({ signal, resume: true }),
    // A failure is sorted in this order: replaced worker, lost session, anything else.
    // `onReplaced` may end the process; if it returns, the error still reaches the caller.
    async prompt({ promptId, content, displayText }, signal) {
      const _meta = {
        [DAEMON_META_KEYS.channelPromptAuthorization]: daemon.promptAuthorization,
        ...(displayText !== undefined && { [DAEMON_META_KEYS.promptDisplayText]: displayText }),
      };
      // The block is spread last, so its own `type` wins; the empty text fills in when there is
      // none.
      const prompt = content.map(block => ({ type: readText(block, 'type') ?? '', ...block }));
      try {
        return await session.prompt({ promptId, prompt, _meta }, signal);
      } catch (error) {
        const isReplaced =
          error instanceof DaemonHttpError && error.code === 'channel_prompt_unauthorized';
        if (isReplaced) onReplaced();
        // The session is closed before the error is thrown, so the next message doesn't meet it
        // half open. A failed close is ignored, and the caller gets `SessionLostError` all the
        // same.
        if (error instanceof DaemonHttpError && isLostSessionCode(error.code)) {
          // Its end is told to all who follow it, and the next message opens it anew.
          await client.closeSession(sessionId, session.clientId).catch(() => {});
          throw new SessionLostError();
        }
        throw toChatFailure(error);
      }
    },
    getAnswer: promptId => readAnswer(session, promptId),
    async withdraw(promptId) {
      const { clientId } = session;
      const answer = await client.removePendingPrompt(sessionId, promptId, { clientId });
      // Anything but an explicit true counts as not withdrawn, so the caller must expect that the
      // prompt still runs.
      return readMember(answer, 'removed') === true;
    },
    respondToPermission: (requestId, response) =>
      session.respondToSessionPermission(requestId, { ...response }),
    upload: (bytes, name, mimeType) => session.uploadAttachment(bytes, name, mimeType),
    async ask(question, signal) {
      const { clientId } = session;
      return readText(await client.btwSession(sessionId, question, { clientId, signal }), 'answer');
    },
    release: () => session.detach(),
  };
}

/** Members read it: what the daemon has said, and no name of a route. */
function toChatFailure(error: unknown): unknown {
  // Errors that don't come from the daemon's HTTP answers are returned as they are, among them the
  // session errors of `openSession`.
  if (!(error instanceof DaemonHttpError)) return error;
  const message = readText(error.body, 'error');
  // Without a text from the daemon the error stays whole. This check comes first, so the codes
  // below count only together with a message.
  if (message === undefined) return error;
  if (error.code === 'channel_closed') return new Error('The agent has stopped.');
  // The chat says in its own words what its operator has to do.
  return error.code === 'sign_in_required'
    ? new AgentRequestError(AUTH_REQUIRED, message)
    : new Error(message);
}

const AUTH_REQUIRED = -32000;

/**
 * Reads the state once and doesn't wait, which is why `recoverAnswer` follows a running turn
 * first. Undefined means that the turn has no text so far or ended without one.
 */
async function readAnswer(
  { client, sessionId, clientId }: DaemonSessionClient,
  promptId: string,
): Promise<string | undefined> {
  return (await client.getTurnStatus(sessionId, promptId, { clientId })).resultText;
}
