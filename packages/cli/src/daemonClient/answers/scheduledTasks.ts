import type { DurableCronTask } from '@tarn-code/core/scheduling/scheduledTaskFile';

/** What the agent does by itself at its time. All times are milliseconds since 1970. */
export interface ScheduledTask extends DurableCronTask {
  /** Missing for one that is switched off. */
  nextFireAt?: number;
  /** What repeats ends then. */
  expiresAt?: number;
  /** Its last run is at work, or waits for an answer. */
  isRunning?: boolean;
}
