/** What clients may say about channels. Refused before anything is changed. */
import { OBSERVED_CONTACT_RETENTION_SECONDS } from '@tarn-code/channel-base/contacts/observedContactStore';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { type ParsedBody, RequestError } from '../http/requestParsing.ts';
import type { ChannelUpsert } from './channelManagementService.ts';
import {
  type ChannelSelection,
  isAllChannelSelectionName,
  normalizeServeChannelSelection,
} from './channelSelection.ts';
import { assertValidChannelSecretUpdates, RESERVED_KEYS } from './secretUpdates.ts';

/** It becomes the name of files, on each system. */
export function parseInstanceName(given = '', { allowsAll = false } = {}): string {
  // Only callers that pass `allowsAll` get "all" back, and trimmed: " all " gives "all". For the
  // others the same text fails the checks below.
  const trimmed = given.trim();
  if (allowsAll && isAllChannelSelectionName(trimmed)) return trimmed;
  // The fixed names are compared with the trimmed text, the patterns with the text as given. With
  // the `u` flag the surrogate test matches only unpaired halves, which UTF-8 can't hold: Buffer
  // would turn different ones into the same bytes. The limit counts bytes, so 64 letters of two
  // bytes each fit and 65 don't.
  const isPortable =
    !/\p{Surrogate}/u.test(given) &&
    !['', '.', '..', 'all'].includes(trimmed) &&
    !RESERVED_KEYS.has(given) &&
    !UNPORTABLE.test(given) &&
    !DEVICE_NAME.test(given) &&
    Buffer.byteLength(given) <= MAX_INSTANCE_NAME_BYTES;
  // A leading space passes the checks and stays part of the name.
  if (isPortable) return given;
  throw new RequestError(
    `Channel instance names must be portable path components, differ from the reserved name "all", and be at most ${MAX_INSTANCE_NAME_BYTES} UTF-8 bytes.`,
    'invalid_channel_instance_name',
  );
}

export function parseExpectedRevision({ expectedRevision }: ParsedBody): string {
  if (typeof expectedRevision === 'string' && expectedRevision) return expectedRevision;
  throw invalidRequest('`expectedRevision` must be a non-empty string.');
}

export function parseUpsert(body: ParsedBody): ChannelUpsert {
  const expectedRevision = parseExpectedRevision(body);
  // Missing `secrets` mean no updates, but null isn't replaced by the default and goes to the
  // check as it is.
  const { config, secrets = {} } = body;
  if (!isRecord(config) || typeof config['type'] !== 'string' || !config['type']) {
    throw invalidRequest('`config` must contain a non-empty Channel type.');
  }
  try {
    assertValidChannelSecretUpdates(secrets);
  } catch {
    // Whatever the check threw is replaced by a fixed text, so that no detail of the secrets gets
    // into the answer.
    throw new RequestError('Secret updates are invalid.', 'channel_settings_invalid_secret');
  }
  return { expectedRevision, config, secrets };
}

export function parseStartup(body: ParsedBody): { expectedRevision: string; enabled: boolean } {
  const expectedRevision = parseExpectedRevision(body);
  const { enabled } = body;
  if (typeof enabled !== 'boolean') throw invalidRequest('`enabled` must be a boolean.');
  return { expectedRevision, enabled };
}

export function parsePairingCode({ code }: ParsedBody): string {
  // Case and outer spaces don't matter: " abcd2345 " becomes "ABCD2345". The alphabet has no I, O,
  // 0 or 1. Anything but a string becomes empty and fails.
  const text = typeof code === 'string' ? code.trim().toUpperCase() : '';
  if (/^[A-HJ-NP-Z2-9]{8}$/.test(text)) return text;
  throw new RequestError(
    '`code` must be an 8-character pairing code.',
    'invalid_channel_pairing_code',
  );
}

export function parsePairingSubject({ senderId, groupId }: ParsedBody): {
  type: 'user' | 'group';
  id: string;
} {
  // Equal means that both or neither were given. Null counts as given, so a lone null `senderId`
  // passes here and is refused below.
  if ((senderId === undefined) === (groupId === undefined)) {
    throw new RequestError(
      'Provide exactly one of `senderId` or `groupId`.',
      'invalid_channel_pairing_subject',
    );
  }
  const [name, id, type] =
    groupId === undefined
      ? (['senderId', senderId, 'user'] as const)
      : (['groupId', groupId, 'group'] as const);
  if (typeof id === 'string' && id.trim()) return { type, id };
  const code = `invalid_channel_pairing_${type === 'user' ? 'sender' : 'group'}_id`;
  throw new RequestError(`\`${name}\` must be a non-empty string.`, code);
}

/** Nothing when the client has no wish. */
export function parseFreshness(given: unknown): number | undefined {
  if (given === undefined) return undefined;
  // Number alone would also take "1e3" or " 5 ". What isn't all digits becomes 0 and fails the
  // lower bound; far too many digits become Infinity and fail the upper one.
  const seconds = typeof given === 'string' && /^\d+$/.test(given) ? Number(given) : 0;
  if (seconds >= 1 && seconds <= OBSERVED_CONTACT_RETENTION_SECONDS) return seconds;
  throw new RequestError(
    `freshWithinSeconds must be an integer from 1 to ${OBSERVED_CONTACT_RETENTION_SECONDS}.`,
    'invalid_freshness',
  );
}

/** `{ mode: "all" }` or `{ mode: "names", names }` */
export function parseSelection({ selection }: ParsedBody): ChannelSelection {
  const { mode, names }: Record<string, unknown> = isRecord(selection) ? selection : {};
  const areNames = Array.isArray(names) && names.every(name => typeof name === 'string');
  if (mode === 'all') return { mode };
  // An empty list gives undefined and is refused. `[" a ", "a"]` becomes one name, and `["all"]`
  // becomes the mode "all".
  const chosen = mode === 'names' && areNames && normalizeServeChannelSelection(names);
  if (chosen) return chosen;
  throw invalidRequest('`selection` must be all channels, or name at least one.');
}

function invalidRequest(message: string): RequestError {
  return new RequestError(message, 'invalid_channel_management_request');
}

const MAX_INSTANCE_NAME_BYTES = 128;
const UNPORTABLE = /[/\\:*?"<>|\u0000-\u001f\u007f-\u009f]|[. ]$/;
/**
 * An extension or another case makes no difference: "nul", "NUL.txt" and "com1 .log" match,
 * "console" doesn't.
 */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]|conin\$|conout\$) *(?:\.|$)/i;
