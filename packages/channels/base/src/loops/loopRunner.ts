import type { ChannelEnvelope } from '../inbound/envelope.ts';
import type { ResolvedSession } from '../routing/sessionRouter.ts';
import type { TurnRunner } from '../turns/turnRunner.ts';
import type { ChannelLoop } from './loopRecord.ts';

export interface UnattendedRun {
  turns: Pick<TurnRunner, 'runUnasked' | 'stopTurn'>;
  session: ResolvedSession;
  envelope: ChannelEnvelope;
  /** The agent hangs in the session: its chat gets another one. */
  retire: () => void;
  timeoutMs?: number;
}

/** As if the maker of the loop had written its prompt, but marked as written by itself. */
export function makeLoopEnvelope({ id, target, prompt }: ChannelLoop): ChannelEnvelope {
  return {
    ...target,
    isGroup: target.isGroup ?? false,
    isMentioned: true,
    isReplyToBot: true,
    text: `This prompt runs by itself, as loop ${id}. Nobody is there to answer questions.\n\n${prompt}`,
    displayText: prompt,
    syntheticText: true,
    alreadyPrefixed: true,
  };
}

/**
 * Gives the answer, or nothing when the session is at work. A run that hangs must not keep the next ones from
 * their time.
 */
export async function runUnattendedPrompt(run: UnattendedRun): Promise<string | undefined> {
  const { turns, session, envelope, retire, timeoutMs = LOOP_TIMEOUT_MS } = run;
  const work = turns.runUnasked(session, envelope);
  work.catch(() => {});
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<'late'>(resolve => {
    timer = setTimeout(() => resolve('late'), timeoutMs).unref();
  });
  const answer = await Promise.race([work.then(text => ({ text })), timeout]).finally(() =>
    clearTimeout(timer),
  );
  if (answer === 'late') {
    const { sessionId } = session;
    await turns.stopTurn(sessionId, { keepsWaiting: true, reason: 'timeout', onHang: retire });
    throw new Error(LOOP_TIMED_OUT_MESSAGE);
  }
  return answer.text;
}

const LOOP_TIMED_OUT_MESSAGE = 'Loop prompt timed out.';
const LOOP_TIMEOUT_MS = 5 * 60_000;
