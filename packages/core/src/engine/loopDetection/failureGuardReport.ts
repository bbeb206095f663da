import { RepeatedToolFailureGuardEvent } from '../../telemetry/events/toolEvents.ts';
import { logRepeatedToolFailureGuard } from '../../telemetry/loggers.ts';
import { ADVISE_AFTER, type RepeatedToolFailureGuardState } from './repeatedToolCalls.ts';

/** Tells what has been done about a call that fails again and again. */
export function reportFailureGuard(
  { failures, batches, lastFailure }: RepeatedToolFailureGuardState,
  decision: 'advise' | 'stop',
  promptId: string,
): void {
  const event = new RepeatedToolFailureGuardEvent({
    prompt_id: promptId,
    route: 'session',
    mode: 'enforce',
    phase_before: failures > ADVISE_AFTER ? 'advised' : 'watching',
    phase_after: decision === 'stop' ? 'stopped' : 'advised',
    decision,
    failure_count_bucket: toBucket(failures),
    batch_count_bucket: toBucket(batches),
    candidate_ordinal: failures,
    terminal_status: 'error',
    execution_error_type: lastFailure?.type,
  });
  logRepeatedToolFailureGuard(event);
}

/** Few different values, as figures that are grouped by them need. */
function toBucket(count: number): string {
  if (count < 3) return String(count);
  if (count < 5) return '3-4';
  return count < 10 ? '5-9' : '10+';
}
