/** What is said stands in the agent's session, each sentence as soon as it is finished. */
import { setTimeout as wait } from 'node:timers/promises';
import { MAX_COORDINATOR_REQUEST_CHARS } from '../context/delegationPrompt.ts';
import type { RealtimeTranscriptEntry } from '../realtime/spokenOrder.ts';
import type { LiveCallContext } from './callContext.ts';
import type { AgentSession } from './coordinatorSession.ts';

export type EnsureAgent = (context: LiveCallContext) => Promise<AgentSession>;

/** A failure also fails all later writes: a conversation with holes would tell something else. */
export function queueRealtimeTranscript(
  context: LiveCallContext,
  entries: readonly RealtimeTranscriptEntry[],
  ensureAgent: EnsureAgent,
): Promise<unknown> {
  if (entries.length === 0) return context.transcriptPersistence;
  context.unheard.push(...entries);
  keepNewest(context.unheard);
  const write = context.transcriptPersistence.then(() =>
    persistRealtimeTranscript(context, entries, ensureAgent),
  );
  context.transcriptPersistence = write;
  write.catch(() => {});
  return write;
}

async function persistRealtimeTranscript(
  context: LiveCallContext,
  entries: readonly RealtimeTranscriptEntry[],
  ensureAgent: EnsureAgent,
): Promise<void> {
  const model = context.credential?.realtimeModel ?? '';
  const append = async ({ runtime, sessionId }: AgentSession) => {
    await runtime.bridge.appendSessionLiveTranscript(sessionId, { entries, model });
  };
  let agent = await ensureAgent(context);
  try {
    await append(agent);
  } catch (error) {
    // When its process has ended, the session learns of it a moment later, and goes on in another one. What
    // was just being written may stand there twice.
    await wait(AGENT_END_MS);
    if (agent.runtime.bridge.hasSession(agent.sessionId)) throw error;
    agent = await ensureAgent(context);
    await append(agent);
  }
  agent.hasWords = true;
}

const AGENT_END_MS = 250;

/** After a long talk, the last words say best what a request means. */
function keepNewest(unheard: RealtimeTranscriptEntry[]): void {
  let length = 0;
  const first = unheard.findLastIndex(({ role, text }) => {
    length += role.length + text.length + 3;
    return length > MAX_COORDINATOR_REQUEST_CHARS;
  });
  // A single long text is cut where it is used.
  unheard.splice(0, Math.min(first + 1, unheard.length - 1));
}
