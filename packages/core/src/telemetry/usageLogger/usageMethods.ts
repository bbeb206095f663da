import type { TelemetryConfig } from '../telemetryConfig.ts';
import { USAGE_EVENTS, type UsageEvent } from './usageEvents.ts';

type UsageMethods = {
  [Method in keyof typeof USAGE_EVENTS]: (
    event: Parameters<(typeof USAGE_EVENTS)[Method]>[0],
  ) => void;
};

abstract class UsageQueue {
  protected abstract readonly config: TelemetryConfig;
  abstract enqueueLogEvent(event: UsageEvent): void;
  protected abstract flushIfNeeded(): void;

  protected report(toUsageEvent: ToUsageEvent, event: never): void {
    this.enqueueLogEvent(toUsageEvent(event, this.config.getTelemetryLogPromptsEnabled()));
    this.flushIfNeeded();
  }
}

type ToUsageEvent = (event: never, mayLogPrompts: boolean) => UsageEvent;

// The loop gives the class what the type promises.
for (const [method, toUsageEvent] of Object.entries<ToUsageEvent>(USAGE_EVENTS)) {
  Object.defineProperty(UsageQueue.prototype, method, {
    value(this: UsageQueue, event: never) {
      this.report(toUsageEvent, event);
    },
  });
}

/** A queue of usage events with one method for each event that can be reported. */
export const UsageQueueWithMethods = UsageQueue as abstract new () => UsageQueue & UsageMethods;
