// How a prompt ended is kept in the transcript, where a client that was away can ask for it. So each
// of its texts has a limit, and a record that breaks one is neither written nor read.

import { readMember, readText } from '../../utils/json/members.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { TurnResultError, TurnResultPayload } from '../records/recordKinds.ts';

export const MAX_TURN_TEXT_LENGTH = 16_384;
export const MAX_TURN_ERROR_MESSAGE_LENGTH = 2_048;
export const MAX_TURN_ERROR_CODE_LENGTH = 128;
export const TURN_RESULT_CODE_TEXT_TRUNCATED = 'text_truncated';

/**
 * The flag goes by the length before cutting, so a text of exactly 16,384 UTF-16 units counts as
 * whole and one of 16,385 as truncated.
 */
export function truncateTurnText(text: string): { text: string; truncated: boolean } {
  return {
    text: cutText(text, MAX_TURN_TEXT_LENGTH),
    truncated: text.length > MAX_TURN_TEXT_LENGTH,
  };
}

/** What a reader would call the prompt: its texts, and the names of what came with them. */
export function extractTurnPromptText(prompt: readonly unknown[]): string {
  return prompt
    .flatMap(block => {
      const type = readText(block, 'type');
      if (type === 'text') return readText(block, 'text') ?? [];
      if (type === 'resource_link') return `@${readText(block, 'name') ?? readText(block, 'uri')}`;
      if (type === 'resource') return `@${readText(readMember(block, 'resource'), 'uri')}`;
      return type ? `[${type}]` : [];
    })
    .join('\n')
    .trim();
}

export function normalizeTurnResultError(thrown: unknown): TurnResultError {
  // `||` rather than `??`, so that an empty message falls through too: `new Error('')` gives
  // "Error", and a thrown empty string ends as "Unknown error".
  const message = readText(thrown, 'message') || toText(thrown) || 'Unknown error';
  const code = readCode(readMember(thrown, 'code') ?? readMember(thrown, 'rpcCode'));
  // The flags are left out instead of being set to false, because `isFlag` rejects false when the
  // record is checked.
  return {
    message: cutText(message, MAX_TURN_ERROR_MESSAGE_LENGTH),
    ...(message.length > MAX_TURN_ERROR_MESSAGE_LENGTH && { messageTruncated: true }),
    ...(code !== undefined && { code: cutText(code, MAX_TURN_ERROR_CODE_LENGTH) }),
    ...(code !== undefined && code.length > MAX_TURN_ERROR_CODE_LENGTH && { codeTruncated: true }),
  };
}

export function isTurnResultRecordPayload(payload: unknown): payload is TurnResultPayload {
  const error = readMember(payload, 'error');
  // `Number.isFinite` converts nothing, so an `endedAt` given as a string or NaN fails. The state
  // and the error are checked apart from each other: the state "error" passes without error
  // details.
  return (
    readText(payload, 'promptId') !== undefined &&
    ['completed', 'cancelled', 'error'].includes(readText(payload, 'state') ?? '') &&
    Number.isFinite(readMember(payload, 'endedAt')) &&
    ['undefined', 'number'].includes(typeof readMember(payload, 'startedAt')) &&
    isTextUpTo(MAX_TURN_TEXT_LENGTH, payload, 'promptText', 'resultText') &&
    isTextUpTo(Infinity, payload, 'stopReason', 'resultCode', 'originatorClientId') &&
    isFlag(payload, 'promptTextTruncated', 'resultTruncated') &&
    (error === undefined || isTurnResultError(error))
  );
}

function isTurnResultError(error: unknown): boolean {
  return (
    Boolean(readText(error, 'message')) &&
    isTextUpTo(MAX_TURN_ERROR_MESSAGE_LENGTH, error, 'message') &&
    isTextUpTo(MAX_TURN_ERROR_CODE_LENGTH, error, 'code') &&
    isFlag(error, 'messageTruncated', 'codeTruncated')
  );
}

/**
 * An undefined member passes, so whoever requires one has to test for it separately, as is done
 * for `promptId` and the error's `message`. The limit itself is still allowed, and Infinity leaves
 * just the check of the type.
 */
function isTextUpTo(limit: number, value: unknown, ...names: string[]): boolean {
  return names.every(name => {
    const member = readMember(value, name);
    return member === undefined || (typeof member === 'string' && member.length <= limit);
  });
}

function isFlag(value: unknown, ...names: string[]): boolean {
  // A missing flag is read as true and passes; a stored false stays false and fails.
  return names.every(name => (readMember(value, name) ?? true) === true);
}

function readCode(code: unknown): string | undefined {
  // Numbers become text, since `isTextUpTo` accepts a code only as a string: 0 is kept as "0",
  // while an empty string counts as no code.
  if (typeof code === 'number') return String(code);
  return typeof code === 'string' && code ? code : undefined;
}

function toText(value: unknown): string {
  // `String` throws for an object without a prototype, for example. The empty result then lets
  // `normalizeTurnResultError` use its last fallback instead of failing itself.
  try {
    return String(value);
  } catch {
    return '';
  }
}
