/** Secrets of a channel go in and never come out: clients say what becomes of each one. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { ChannelWorkerControlError } from './channelErrors.ts';

export type SecretUpdate =
  { operation: 'preserve' | 'clear' } | { operation: 'replace'; value: string };

/**
 * Shared with the check of the other channel fields, so both refuse the same names.
 */
export const RESERVED_KEYS: ReadonlySet<string> = new Set([
  '__proto__',
  'constructor',
  'prototype',
]);

/**
 * Stops at the first bad update. Callers may use the updates as typed ones once this returns.
 */
export function assertValidChannelSecretUpdates(
  updates: unknown,
): asserts updates is Record<string, SecretUpdate> {
  if (!isRecord(updates)) throw invalidSecret('Secret updates must be objects.');
  for (const [key, update] of Object.entries(updates)) {
    if (RESERVED_KEYS.has(key)) {
      throw invalidSecret(`Secret update ${JSON.stringify(key)} is invalid.`);
    }
    validateSecretUpdate(update);
  }
}

export function validateSecretUpdate(update: unknown): asserts update is SecretUpdate {
  if (!isRecord(update)) throw invalidSecret('Secret updates must be objects.');
  const { operation, value } = update;
  // Sorted and joined, the keys show any surplus member at once: "clear" with a value gives
  // "operation,value" and fails, whatever the order of the keys.
  const keys = Object.keys(update).sort().join();
  const isPlain = keys === 'operation' && (operation === 'preserve' || operation === 'clear');
  // An empty text can't replace a secret; "clear" is the way to remove one.
  const hasText = typeof value === 'string' && value !== '';
  if (isPlain || (keys === 'operation,value' && operation === 'replace' && hasText)) return;
  throw invalidSecret('Secret updates contain an invalid operation.');
}

/** The new value; nothing where there is none any more. */
export function applySecretUpdate(current: unknown, update: SecretUpdate): unknown {
  if (update.operation === 'replace') return update.value;
  // Preserving where nothing is stored also gives undefined, the same result as clearing.
  return update.operation === 'preserve' ? current : undefined;
}

function invalidSecret(message: string): ChannelWorkerControlError {
  return new ChannelWorkerControlError('channel_settings_invalid_secret', message);
}
