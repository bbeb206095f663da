/** What is asked of a session beside its conversation. */
import { readText } from '@tarn-code/core/utils/json/members';
import { ServeError } from '../../errors/serveErrors.ts';
import { WORKSPACE_EVENTS } from '../../events/eventTypes.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../../protocol/extMethods.ts';
import { SESSION_BTW_TIMEOUT_MS, SESSION_RECAP_TIMEOUT_MS } from '../../timeouts/agentTimeouts.ts';
import type { BridgeState, ClientContext } from '../bridgeState.ts';
import { publishWorkspaceEvent } from '../workspace/workspaceBroadcast.ts';
import { askSession, requireAnsweringSession, runSessionOperation } from './askSession.ts';

const { sessionBranchWorkingDirectory, sessionBtw, sessionLanguage, sessionRecap } =
  SERVE_CONTROL_EXT_METHODS;

export async function generateSessionRecap(
  state: BridgeState,
  sessionId: string,
): Promise<{ sessionId: string; recap: string | null }> {
  const { entry } = requireAnsweringSession(state, sessionId);
  const answer = await runSessionOperation(entry, () =>
    askSession(state, entry, sessionRecap, {}, { timeoutMs: SESSION_RECAP_TIMEOUT_MS }),
  );
  return { sessionId, recap: readText(answer, 'recap') ?? null };
}

/** A question whose asker has gone is given up in the agent as well, or it would cost tokens. */
export async function generateSessionBtw(
  state: BridgeState,
  sessionId: string,
  question: string,
  signal?: AbortSignal,
): Promise<{ sessionId: string; answer: string | null }> {
  const { entry } = requireAnsweringSession(state, sessionId);
  if (signal?.aborted) return { sessionId, answer: null };
  const options = { timeoutMs: SESSION_BTW_TIMEOUT_MS, ...(signal && { signal }) };
  const answer = await runSessionOperation(entry, () =>
    askSession(state, entry, sessionBtw, { question }, options),
  );
  return { sessionId, answer: readText(answer, 'answer') ?? null };
}

export interface LanguageRequest {
  language: string;
  /** The model answers in it, too. */
  syncOutputLanguage: boolean;
}

/** It is a setting of the user, so the clients of all sessions are told. */
export async function setSessionLanguage(
  state: BridgeState,
  sessionId: string,
  request: LanguageRequest,
  context?: ClientContext,
): Promise<LanguageRequest & { sessionId: string }> {
  const { entry, clientId } = requireAnsweringSession(state, sessionId, context);
  await runSessionOperation(entry, () => askSession(state, entry, sessionLanguage, request));
  const { language: value, syncOutputLanguage } = request;
  const keys = ['general.language', ...(syncOutputLanguage ? ['general.outputLanguage'] : [])];
  for (const key of keys) {
    publishWorkspaceEvent(state, {
      type: WORKSPACE_EVENTS.settingsChanged,
      data: { key, value, scope: 'user' },
      originatorClientId: clientId,
    });
  }
  return { sessionId, ...request };
}

/** The session goes on in another folder. Its transcript stays with this workspace. */
export function changeSessionCwd(
  state: BridgeState,
  sessionId: string,
  request: { path: string },
  context?: ClientContext,
): Promise<object> {
  const { entry } = requireAnsweringSession(state, sessionId, context);
  return runSessionOperation(entry, () =>
    askSession(state, entry, sessionBranchWorkingDirectory, request),
  );
}

/** Runs as long as its sender waits. Nobody is asked, so the sender has to be a client of the session. */
export function executeShellCommand(
  state: BridgeState,
  sessionId: string,
  command: string,
  signal: AbortSignal,
  context: ClientContext = {},
): Promise<object> {
  const { entry, clientId } = requireAnsweringSession(state, sessionId, context);
  if (clientId === undefined) throw new MissingClientIdError(sessionId);
  const method = SERVE_CONTROL_EXT_METHODS.sessionShellCommand;
  return runSessionOperation(entry, () =>
    askSession(state, entry, method, { command }, { timeoutMs: undefined, signal }),
  );
}

class MissingClientIdError extends ServeError {
  override readonly name = 'MissingClientIdError';

  constructor(sessionId: string) {
    super('Only a registered client of the session may run commands in it.', {
      status: 400,
      code: 'missing_client_id',
      fields: { sessionId },
    });
  }
}
