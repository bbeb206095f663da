/*
 * Finds for each daemon event the normalizer of its type and returns the screen events it makes.
 * Types without one are tried against the fact guards, and a payload that passes is handed on
 * unchanged as a fact. What neither table knows, or what a guard refuses, becomes a diagnostic, so
 * a caller also learns of events that could not be read.
 */
import { type DaemonEventEnvelope, SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { normalizeSessionUpdate } from './agentUpdates.ts';
import { createBase, type NormalizeOptions } from './baseFields.ts';
import { deviceFlowEvents } from './deviceFlowEvents.ts';
import { mcpEvents } from './mcpEvents.ts';
import { FACT_GUARDS } from './payloadGuards.ts';
import { normalizePermissionRequest, normalizePermissionResolved } from './permissionEvents.ts';
import {
  normalizeMidTurnMessages,
  normalizePromptCancelled,
  normalizeTurnComplete,
  normalizeTurnError,
  shapedSessionEvents,
} from './sessionEvents.ts';
import { fallbackDebug, type Normalize } from './shapedEvents.ts';
import type { DaemonUiEvent } from './uiEvents.ts';
import { workspaceEvents } from './workspaceEvents.ts';

/** What an event of the daemon means for a screen. It never throws, whatever the event holds. */
export function normalizeDaemonEvent(
  event: DaemonEventEnvelope,
  options?: NormalizeOptions,
): DaemonUiEvent[] {
  // Made before the type is looked up, so that diagnostics carry the same ids and time as proper
  // events.
  const base = createBase(event, options);
  const { type, data } = event;
  // A normalizer goes before a guard: a type that stood in both tables would never reach
  // `FACT_GUARDS`.
  const normalize = NORMALIZERS.get(type);
  if (normalize) return normalize(event, base);
  const isFact = FACT_GUARDS.get(type);
  if (!isFact) return fallbackDebug(event, base, `unknown event ${type}`, 'unknown_event');
  return isFact(data)
    ? [{ ...base, type: 'session.fact', fact: type, data }]
    : fallbackDebug(event, base, `malformed ${type} payload`);
}

/**
 * A Map and not a plain object, on which an event called `constructor` would find an inherited
 * function. In the spreads, a later table replaces an earlier entry of the same type.
 */
const NORMALIZERS: ReadonlyMap<string, Normalize<DaemonUiEvent>> = new Map(
  Object.entries<Normalize<DaemonUiEvent>>({
    [SESSION_EVENTS.update]: normalizeSessionUpdate,
    [SESSION_EVENTS.permissionRequest]: normalizePermissionRequest,
    [SESSION_EVENTS.permissionResolved]: normalizePermissionResolved,
    [SESSION_EVENTS.turnComplete]: normalizeTurnComplete,
    [SESSION_EVENTS.turnError]: normalizeTurnError,
    [SESSION_EVENTS.promptCancelled]: normalizePromptCancelled,
    [SESSION_EVENTS.midTurnMessageInjected]: normalizeMidTurnMessages,
    ...shapedSessionEvents,
    ...workspaceEvents,
    ...mcpEvents,
    ...deviceFlowEvents,
  }),
);
