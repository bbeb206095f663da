/*
 * Turns the daemon's permission payloads into the request and resolution events that a screen
 * works with. Both normalisers need a requestId and give a diagnostic without one, as nothing else
 * ties a resolution to its request. Other members may be missing: titles, labels and outcomes each
 * have a chain of fallbacks that ends in some text.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { getFirstString, stringifyJson } from './accessors.ts';
import { redactSensitiveFields } from './redaction.ts';
import { fallbackDebug, type Normalize } from './shapedEvents.ts';
import type {
  PermissionOption,
  PermissionRequestEvent,
  PermissionResolvedEvent,
} from './uiEvents.ts';

export const normalizePermissionRequest: Normalize<PermissionRequestEvent> = (event, base) => {
  const { data } = event;
  const requestId = readText(data, 'requestId');
  if (!isRecord(data) || !requestId) return fallbackDebug(event, base, event.type);
  const sessionId = readText(data, 'sessionId');
  // Redacted before the title is derived, so that both `title` and `toolCall` come from the
  // cleaned copy and not from the daemon's value.
  const toolCall = redactSensitiveFields(data['toolCall']);
  return [
    {
      ...base,
      type: 'permission.request',
      requestId,
      ...(sessionId !== undefined && { sessionId }),
      title: describeToolCall(toolCall),
      options: normalizePermissionOptions(data['options']),
      ...(toolCall !== undefined && { toolCall }),
    },
  ];
};

export const normalizePermissionResolved: Normalize<PermissionResolvedEvent> = (event, base) => {
  const { data } = event;
  const requestId = readText(data, 'requestId');
  if (!requestId) return fallbackDebug(event, base, event.type);
  // When the payload names no voter, the client that the base fields give as originator stands for
  // it.
  const voterClientId = readText(data, 'voterClientId') ?? base.originatorClientId;
  return [
    {
      ...base,
      type: 'permission.resolved',
      requestId,
      outcome: describePermissionOutcome(data),
      ...(voterClientId && { voterClientId }),
    },
  ];
};

export function normalizePermissionOptions(given: unknown): PermissionOption[] {
  if (!Array.isArray(given)) return [];
  // An option without an id is dropped. The label falls back on the id: `{ optionId: 'a' }` is
  // shown as "a". `raw` keeps the whole record, with the members that aren't read here.
  return given.filter(isRecord).flatMap(raw => {
    const optionId = readText(raw, 'optionId');
    if (!optionId) return [];
    const description = readText(raw, 'description');
    return {
      optionId,
      label: getFirstString(raw, ['label', 'title', 'name']) ?? optionId,
      ...(description && { description }),
      raw,
    };
  });
}

/** "selected:proceed_once", "cancelled", or whatever the daemon says instead. */
export function describePermissionOutcome(data: unknown): string {
  const outcome = readMember(data, 'outcome');
  if (typeof outcome === 'string') return outcome;
  if (isRecord(outcome)) {
    // A record without a kind of its own counts as a selection: `{ optionId: 'proceed_once' }`
    // gives "selected:proceed_once", and `{ outcome: 'cancelled' }` gives "cancelled".
    const kind = readText(outcome, 'outcome') ?? 'selected';
    const optionId = readText(outcome, 'optionId');
    return optionId ? `${kind}:${optionId}` : kind;
  }
  return getFirstString(data, ['status', 'reason']) ?? stringifyJson(data);
}

/**
 * The call's own title wins, then the tool name under `_meta`, then plainer names. The fixed text
 * at the end keeps `title` a string even when there is no call.
 */
function describeToolCall(toolCall: unknown): string {
  return (
    getFirstString(toolCall, ['title']) ??
    getFirstString(readMember(toolCall, '_meta'), ['toolName']) ??
    getFirstString(toolCall, ['toolName', 'name', 'kind']) ??
    'Tool call'
  );
}
