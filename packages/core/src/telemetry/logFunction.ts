import { type EventStamp, onlyGiven } from './events/defineEvent.ts';
import {
  getTelemetryExport,
  type TelemetryAttributes,
  type TelemetryExport,
} from './sdk/telemetrySdk.ts';
import type { TelemetryConfig } from './telemetryConfig.ts';
import { TarnLogger } from './usageLogger/tarnLogger.ts';

/** What is done with one kind of event, in this order. */
export interface LogSteps<Event, Rest extends unknown[]> {
  /** For the statistics that the user sees. */
  ui?: (config: TelemetryConfig, event: Event, ...rest: Rest) => void;
  usage?: (logger: TarnLogger, event: Event, ...rest: Rest) => void;
  /** The exported name, if not the record's own. */
  name?: string;
  /** All fields of the record, if not given. */
  attributes?: (event: Event, config: TelemetryConfig, ...rest: Rest) => TelemetryAttributes;
  /** Which time is exported: that of the call or that of the record. */
  time: 'call' | 'record';
  body: (event: Event) => string;
  metrics?: (sdk: TelemetryExport, config: TelemetryConfig, event: Event) => void;
}

/** Makes the function through which one kind of event is reported. */
export function makeLogFunction<Event extends Partial<EventStamp>, Rest extends unknown[] = []>(
  steps: LogSteps<Event, Rest>,
): (config: TelemetryConfig, event: Event, ...rest: Rest) => void {
  return (config, event, ...rest) => {
    steps.ui?.(config, event, ...rest);
    if (steps.usage) {
      const logger = TarnLogger.getInstance(config);
      if (logger) steps.usage(logger, event, ...rest);
    }
    const sdk = getTelemetryExport();
    if (!sdk) return;
    const time = steps.time === 'call' ? new Date().toISOString() : event['event.timestamp'];
    const attributes = {
      ...sdk.commonAttributes(config),
      ...onlyGiven(steps.attributes ? steps.attributes(event, config, ...rest) : event),
      'event.name': steps.name ?? event['event.name'],
      'event.timestamp': time,
    };
    sdk.emit(steps.body(event), attributes);
    steps.metrics?.(sdk, config, event);
  };
}

/** Leaves out what is missing, empty or 0. */
export function onlyFilled<Fields extends object>(fields: Fields): Partial<Fields> {
  const filled: Partial<Fields> = { ...fields };
  for (const [field, value] of Object.entries(fields)) {
    if (!value) Reflect.deleteProperty(filled, field);
  }
  return filled;
}
