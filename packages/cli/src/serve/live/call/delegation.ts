/** Work that the voice model hands to the agent. */
import { randomUUID } from 'node:crypto';
import { setImmediate, setTimeout as wait } from 'node:timers/promises';
import { SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readText } from '@tarn-code/core/utils/json/members';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { limitApprovalMode } from '../../sessions/limitApprovalMode.ts';
import { admitPrompt } from '../../sessions/promptAdmission.ts';
import {
  buildDelegationPrompt,
  MAX_COORDINATOR_REQUEST_CHARS,
} from '../context/delegationPrompt.ts';
import type { LiveCallContext } from './callContext.ts';
import type { AgentSession } from './coordinatorSession.ts';
import type { SessionEvent } from './sessionEventReadings.ts';
import type { EnsureAgent } from './transcriptWriter.ts';

export interface DelegationTerms {
  ensureAgent: EnsureAgent;
  turnTimeoutMs: number;
}

/** Gives what the voice model learns. The work goes on when the call ends. */
export async function delegateToAgent(
  context: LiveCallContext,
  request: string,
  { ensureAgent, turnTimeoutMs }: DelegationTerms,
): Promise<string> {
  try {
    const admission = context.delegations.then(async () => {
      const agent = await ensureAgent(context);
      const text = buildDelegationPrompt(request, context.unheard.splice(0));
      agent.hasWords = true;
      return admitDelegation(agent, request, text);
    });
    context.delegations = admission.catch(() => {});
    const { result, promptId } = await admission;
    if (!result) {
      context.isResultOwed = true;
      return JOINED;
    }
    context.awaitedPrompts.add(promptId);
    const timer = new AbortController();
    const timeout = wait(turnTimeoutMs, STILL_WORKING, { ref: false, signal: timer.signal });
    timeout.catch(() => {});
    const text = await Promise.race([result, timeout]);
    timer.abort();
    if (text === STILL_WORKING) {
      context.awaitedPrompts.delete(promptId);
      context.isResultOwed = true;
    }
    return text;
  } catch (error) {
    return `${FAILED} ${getErrorMessage(error)}`;
  }
}

/** Completes as soon as the agent has the request. Without a result, the turn that runs takes it in. */
async function admitDelegation(
  { runtime, sessionId }: AgentSession,
  request: string,
  text: string,
): Promise<{ result: Promise<string>; promptId: string } | { result?: never; promptId?: never }> {
  const { bridge } = runtime;
  // Somebody may have let the session do more meanwhile, and a voice can be anybody's.
  await limitApprovalMode(runtime, sessionId);
  if (bridge.getPendingPrompts(sessionId, {}).length > 0) {
    bridge.enqueueMidTurnMessage(sessionId, { text, isByAgent: true });
    return {};
  }
  const promptId = randomUUID();
  const admitted = createDeferred<void>();
  const turn = admitPrompt(runtime, sessionId, () =>
    bridge.sendPrompt(
      sessionId,
      {
        prompt: [{ type: 'text', text }],
        _meta: { [DAEMON_META_KEYS.promptDisplayText]: request },
      },
      undefined,
      { promptId, onPromptAdmitted: admitted.resolve, isByAgent: true },
    ),
  );
  const result = turn.then(() => readResult(runtime, sessionId, promptId));
  result.catch(() => {});
  await Promise.race([admitted.promise, turn]);
  return { result, promptId };
}

/**
 * Tells the end of a turn that nobody waits for: it took a request in that came while it ran, or it took too
 * long.
 */
export async function tellOwedResult(
  context: LiveCallContext,
  { runtime, sessionId }: AgentSession,
  { type, data }: SessionEvent,
): Promise<void> {
  const isEnd = type === SESSION_EVENTS.turnComplete || type === SESSION_EVENTS.turnError;
  const promptId = readText(data, 'promptId');
  if (!isEnd || promptId === undefined || !context.isResultOwed) return;
  // A request that came too late for the turn is the next prompt, and that one's end counts.
  await setImmediate();
  if (runtime.bridge.getPendingPrompts(sessionId, {}).length > 0) return;
  context.isResultOwed = false;
  if (context.awaitedPrompts.has(promptId)) return;
  const result = await readResult(runtime, sessionId, promptId);
  if (!context.stopping) context.realtime?.reportLateResult(result);
}

async function readResult(
  { bridge }: AgentSession['runtime'],
  sessionId: string,
  promptId: string,
): Promise<string> {
  const turn = await bridge.getSessionTurnStatus(sessionId, {}, promptId);
  if (turn?.state === 'cancelled') return 'The user has stopped the work.';
  if (turn?.state === 'error') return `${FAILED} ${readText(turn.error, 'message') ?? ''}`.trim();
  const text = readText(turn, 'resultText')?.trim();
  return text ? cutText(text, MAX_COORDINATOR_REQUEST_CHARS) : 'The agent has finished.';
}

const FAILED = 'The agent could not do it:';
const JOINED = 'The agent still works on an earlier request, and takes this one in.';
const STILL_WORKING = 'The agent still works on it. You will get the result.';
