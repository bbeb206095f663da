/** The user has ended the call: nothing is heard any more, but what was said is answered and kept. */
import { setTimeout as wait } from 'node:timers/promises';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import type { StopOutcome } from '../host/callLifecycle.ts';
import type { RealtimeTranscriptEntry } from '../realtime/spokenOrder.ts';
import type { LiveCallContext } from './callContext.ts';

export interface StopTerms {
  drainMs: number;
  isActive: (context: LiveCallContext) => boolean;
  write: (
    context: LiveCallContext,
    entries: readonly RealtimeTranscriptEntry[],
  ) => Promise<unknown>;
  close: (context: LiveCallContext) => void;
}

export function beginGracefulStop(
  context: LiveCallContext,
  terms: StopTerms,
): Promise<StopOutcome | undefined> {
  const stopped = createDeferred<StopOutcome | undefined>();
  context.stopping = true;
  context.finishStop = stopped.resolve;
  // The microphone is off, so the model would wait for the end of the sentence for ever.
  context.speechInProgress = false;
  const finish = () => void finishGracefulStop(context, terms);
  if (!context.realtime || !context.isTurnPending) finish();
  else context.stopDrainTimer = setTimeout(finish, Math.max(1, terms.drainMs));
  return stopped.promise;
}

/** Once for each stop. */
export async function finishGracefulStop(
  context: LiveCallContext,
  { isActive, write, close }: StopTerms,
  outcome?: StopOutcome,
): Promise<void> {
  const { finishStop, realtime } = context;
  if (!isActive(context) || !finishStop) return;
  context.finishStop = undefined;
  clearTimeout(context.stopDrainTimer);
  const tail = realtime?.takeTranscriptTail() ?? [];
  // An agent that hangs must not keep the call. Its session gets the words later.
  const written = Promise.race([
    write(context, tail),
    wait(MAX_WRITE_MS, undefined, { ref: false }),
  ]);
  const failure = await written.then(
    () => undefined,
    () => ({ error: 'Live Voice could not persist the final transcript.' }),
  );
  close(context);
  finishStop(outcome ?? failure);
}

const MAX_WRITE_MS = 5_000;
