/**
 * The engine pairs calls with their answers by id, but providers repeat calls, use an id again in a
 * later turn, or give none. A model turn comes through here before it enters the history.
 */
import { createHash, randomUUID } from 'node:crypto';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { Content, FunctionCall, Part } from '../content/contentTypes.ts';
import { isPlaceId } from '../content/placeIds.ts';

/** Every call gets an id that no other call of the conversation has. Updates both sets. */
export function normalizeModelToolCallIds(
  parts: readonly Part[],
  usedIds: Set<string>,
  rawIdsOfTurn: Set<string>,
  reservedIds?: ReadonlyMap<string, string>,
): Part[] {
  return parts.flatMap(part => {
    const call = part.functionCall;
    if (!call) return part;
    const providerId = call.id;
    if (providerId && rawIdsOfTurn.has(providerId)) {
      logger.debug(`Dropping same-turn duplicate functionCall id=${providerId} name=${call.name}`);
      return [];
    }
    if (providerId) rawIdsOfTurn.add(providerId);
    const id = providerId
      ? (reservedIds?.get(providerId) ?? findFreeId(providerId, usedIds))
      : `call_${randomUUID().replaceAll('-', '')}`;
    usedIds.add(id);
    const isOfProvider = providerId !== undefined && !isPlaceId(providerId);
    return {
      ...part,
      functionCall: withProviderId({ ...call, id }, isOfProvider ? providerId : undefined),
    };
  });
}

function findFreeId(providerId: string, usedIds: ReadonlySet<string>): string {
  if (!usedIds.has(providerId)) return providerId;
  let count = 2;
  while (usedIds.has(`${providerId}_${count}`)) count++;
  const id = `${providerId}_${count}`;
  logger.debug(`Cross-turn duplicate functionCall id=${providerId} becomes ${id}`);
  return id;
}

/**
 * The provider's own id travels beside the normalised one under a symbol: copying a call with spread
 * keeps it, writing it as JSON leaves it out.
 */
const PROVIDER_ID: unique symbol = Symbol.for('tarn.providerToolCallId');

type NormalizedCall = FunctionCall & { [PROVIDER_ID]?: string };

function withProviderId(call: FunctionCall, providerId: string | undefined): NormalizedCall {
  return providerId ? { ...call, [PROVIDER_ID]: providerId } : call;
}

export function getProviderToolCallId(call: NormalizedCall): string | undefined {
  return call[PROVIDER_ID];
}

/** A deep copy; `structuredClone` alone would lose the provider's ids. */
export function cloneContents(contents: readonly Content[]): Content[] {
  const copies = structuredClone([...contents]);
  contents.forEach((content, index) => {
    content.parts?.forEach((part, position) => {
      const copy = copies[index]?.parts?.[position];
      if (!copy?.functionCall || !part.functionCall) return;
      copy.functionCall = withProviderId(
        copy.functionCall,
        getProviderToolCallId(part.functionCall),
      );
    });
  });
  return copies;
}

/** The first call of each id; calls without an id all stay. */
export function dedupeToolCallsById(calls: readonly FunctionCall[]): FunctionCall[] {
  const seen = new Set<string>();
  return calls.filter(({ id }) => {
    if (!id) return true;
    if (seen.has(id)) logger.debug(`Dropping duplicate functionCall id=${id}`);
    return !seen.has(id) && seen.add(id);
  });
}

/**
 * The calls that got the latest results, by the provider's ids: it may send one of them again. When others
 * have come in between, the server just counts anew in each answer, and the model wants the same once
 * more, such as another run of the tests.
 */
export function readAnsweredCalls(history: readonly Content[]): Map<string, string> {
  const answered = new Set<string>();
  const fingerprints = new Map<string, string>();
  for (const { role, parts = [] } of history.toReversed()) {
    for (const { functionCall, functionResponse } of parts) {
      if (role === 'user' && functionResponse?.id) answered.add(functionResponse.id);
      if (role !== 'model' || !functionCall?.id || !answered.has(functionCall.id)) continue;
      const providerId = getProviderToolCallId(functionCall) ?? functionCall.id;
      fingerprints.set(providerId, getToolCallFingerprint(functionCall));
    }
    if (fingerprints.size > 0) break;
  }
  return fingerprints;
}

/** Equal for calls of the same tool with equal arguments, in whatever order those stand. */
export function getToolCallFingerprint({ name, args = {} }: FunctionCall): string {
  let digest = argumentDigests.get(args);
  if (digest === undefined) {
    const text = JSON.stringify(canonicalizeForHash(args));
    digest = createHash('sha256').update(text).digest('base64url');
    argumentDigests.set(args, digest);
  }
  return `${digest} ${name}`;
}

/** Arguments may hold whole files, and they are never changed. */
const argumentDigests = new WeakMap<object, string>();

export function canonicalizeForHash(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(canonicalizeForHash);
  if (typeof value !== 'object' || value === null) return value;
  const entries = Object.entries(value).map(([key, item]) => [key, canonicalizeForHash(item)]);
  return Object.fromEntries(entries.sort(([a], [b]) => (String(a) < String(b) ? -1 : 1)));
}

/**
 * One replay of a call that was answered long ago is told so and not run again. This finds the first
 * that keeps coming: twice in one list, or once more after it was told.
 */
export function findRepeatedDuplicateProviderToolCall<T>(
  items: readonly T[],
  getProviderId: (item: T) => string | undefined,
  isReplay: (item: T) => boolean,
  answeredAsDuplicate: ReadonlySet<string>,
): T | undefined {
  const replays = items.flatMap(item => {
    const id = getProviderId(item);
    return id && isReplay(item) ? { item, id } : [];
  });
  const repeated = replays.find(
    ({ id }) => answeredAsDuplicate.has(id) || replays.filter(other => other.id === id).length > 1,
  );
  return repeated?.item;
}

export function duplicateProviderToolCallMessage(providerId: string): string {
  return `Duplicate provider tool call id "${providerId}" was already handled. The duplicate tool call was ignored and not executed again. If you intended to run this tool again, re-issue the call with a new unique tool-call id (or explicitly different arguments).`;
}

const logger = createDebugLogger('TOOL_CALL_IDS');
