// The program wraps its answers in several ways, so what is wanted of them is searched for by its name.
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

/** The first of these members that says something, as a text. */
export function firstString(value: unknown, keys: readonly string[]): string | undefined {
  if (!isRecord(value)) return undefined;
  for (const key of keys) {
    const member = value[key];
    if (typeof member === 'string' && member.trim()) return member;
    if (typeof member === 'number' && Number.isFinite(member)) return String(member);
  }
  return undefined;
}

/** The first member with one of these names, however deep it lies. */
export function findValue(value: unknown, keys: readonly string[]): unknown {
  return findMember(value, keys, () => true);
}

export function findScalar(
  value: unknown,
  keys: readonly string[],
): string | number | boolean | undefined {
  const found = findMember(value, keys, isScalar);
  return isScalar(found) ? found : undefined;
}

export function findExactOpenChimewellId(value: unknown, userId: string): string | undefined {
  const ids = [...walkRecords(value)]
    .filter(record => firstString(record, ['userId', 'user_id']) === userId)
    .flatMap(record => firstString(record, ['openChimewellId', 'open_chimewell_id']) ?? []);
  const [id, ...others] = new Set(ids);
  return others.length === 0 ? id : undefined;
}

export interface SkivProfile {
  profile: string;
  current: boolean;
  /** Under which messages of this login come back. */
  senderIds: readonly string[];
}

/** The one that is selected, or else the current one. Nothing when that is not clear. */
export function resolveProfile(listing: unknown, selected?: string): SkivProfile | undefined {
  const wanted = collectProfiles(listing).filter(({ profile, current }) =>
    selected === undefined ? current : profile === selected,
  );
  const [first, ...others] = wanted;
  if (!first || others.some(({ profile }) => profile !== first.profile)) return undefined;
  return { ...first, senderIds: wanted.flatMap(({ senderIds }) => senderIds) };
}

function collectProfiles(value: unknown): SkivProfile[] {
  return [...walkRecords(value)].flatMap(record => {
    const profile = firstString(record, ['profile']) ?? firstString(record, ['corpId', 'corp_id']);
    if (profile === undefined) return [];
    const current = record['isCurrent'] === true || record['is_current'] === true;
    const senderIds = OWN_ID_KEYS.flatMap(keys => firstString(record, keys) ?? []);
    return [{ profile, current, senderIds }];
  });
}

const OWN_ID_KEYS = [
  ['userId', 'user_id'],
  ['openChimewellId', 'open_chimewell_id'],
];

export function findConversationList(value: unknown): unknown[] | undefined {
  return unwrap(value, level => readList(level, 'conversationMessagesList'));
}

export function findMarkdown(value: unknown): string | undefined {
  return unwrap(value, level =>
    typeof level === 'string' ? level : firstString(level, ['markdown']),
  );
}

export function findTodoCards(value: unknown): unknown[] | undefined {
  return unwrap(value, level => (Array.isArray(level) ? level : readList(level, 'todoCards')));
}

export function findTodoDetail(value: unknown): Record<string, unknown> | undefined {
  return unwrap(value, level => {
    if (!isRecord(level)) return undefined;
    const detail = level['todoDetailModel'];
    if (isRecord(detail)) return detail;
    return firstString(level, ['taskId', 'task_id']) === undefined ? undefined : level;
  });
}

function readList(value: unknown, key: string): unknown[] | undefined {
  const list = isRecord(value) ? value[key] : undefined;
  return Array.isArray(list) ? list : undefined;
}

/** Answers lie inside of `result`, `data` or `content`, or of several of them. */
function unwrap<Found>(
  value: unknown,
  read: (level: unknown) => Found | undefined,
): Found | undefined {
  const found = read(value);
  if (found !== undefined || !isRecord(value)) return found;
  for (const key of ['result', 'data', 'content']) {
    const inner = value[key];
    const ofInner = inner === undefined ? undefined : unwrap(inner, read);
    if (ofInner !== undefined) return ofInner;
  }
  return undefined;
}

function findMember(
  value: unknown,
  keys: readonly string[],
  isWanted: (member: unknown) => boolean,
): unknown {
  for (const record of walkRecords(value)) {
    const found = Object.entries(record).find(
      ([key, member]) => keys.includes(key) && isWanted(member),
    );
    if (found) return found[1];
  }
  return undefined;
}

/** All objects in the order of the document, the outer ones first. */
function* walkRecords(value: unknown): Generator<Record<string, unknown>> {
  if (isRecord(value)) yield value;
  if (typeof value !== 'object' || value === null) return;
  for (const member of Object.values(value)) yield* walkRecords(member);
}

function isScalar(value: unknown): value is string | number | boolean {
  return ['string', 'number', 'boolean'].includes(typeof value);
}
