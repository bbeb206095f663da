import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { describeRedacted } from './accessors.ts';
import type { UiEventBase } from './baseFields.ts';
import { pickShaped, type Shape, type Shaped } from './shapes.ts';
import type { DebugEvent } from './uiEvents.ts';

/** Makes an event for the screen of one of the daemon's. What it can't use becomes a diagnostic. */
export type Normalize<Event> = (
  event: DaemonEventEnvelope,
  base: UiEventBase,
) => (Event | DebugEvent)[];

export interface ShapedOptions<More extends Shape> {
  /** Members that are passed on when they are good, and left out when not. */
  extras?: More;
  reason?: string;
}

/** For events whose members are only checked and passed on. */
export function shapedEvent<
  const Type extends string,
  Fields extends Shape,
  More extends Shape = Record<never, never>,
>(
  type: Type,
  shape: Fields,
  { extras, reason }: ShapedOptions<More> = {},
): Normalize<UiEventBase & { type: Type } & Shaped<Fields> & Partial<Shaped<More>>> {
  return (event, base) => {
    const fields = pickShaped(event.data, shape);
    if (!fields) return fallbackDebug(event, base, reason ?? `malformed ${event.type} payload`);
    return [{ ...base, type, ...fields, ...pickGood(event.data, extras) }];
  };
}

export function fallbackDebug(
  { data }: DaemonEventEnvelope,
  base: UiEventBase,
  reason: string,
  debugReason = 'malformed_payload',
): DebugEvent[] {
  return [{ ...base, type: 'debug', debugReason, text: `${reason}: ${describeRedacted(data)}` }];
}

function pickGood<More extends Shape>(data: unknown, extras?: More): Partial<Shaped<More>> {
  const good = Object.entries(extras ?? {}).flatMap(([name, check]) => {
    const value = isRecord(data) ? data[name] : undefined;
    return value !== undefined && check(value) ? [[name, value]] : [];
  });
  return Object.fromEntries(good);
}
