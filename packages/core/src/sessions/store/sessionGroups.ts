/**
 * Checks what a caller supplies for session groups and session colours, and orders groups and rids
 * them of duplicates. Each normalizer takes an unknown value and either returns the form to keep
 * or throws a SessionOrganizationError, whose code and field say what was refused. Sorting and
 * removing duplicates compare names by one shared key, so both agree on which names are equal. The
 * arrays passed in are left unchanged.
 */
export interface SessionGroup {
  id: string;
  name: string;
  /** A preset name or #rrggbb. */
  color: string;
  order: number;
  createdAt: string;
  updatedAt: string;
}

export type SessionOrganizationErrorCode =
  | 'invalid_group_name'
  | 'invalid_group_color'
  | 'invalid_group_order'
  | 'invalid_session_color'
  | 'group_limit_reached'
  | 'group_not_found'
  | 'group_name_conflict'
  | 'session_organization_store_unreadable';

export class SessionOrganizationError extends Error {
  override name = 'SessionOrganizationError';
  readonly code: SessionOrganizationErrorCode;
  /** The member of the request that is to blame. */
  readonly field: string | undefined;

  constructor(code: SessionOrganizationErrorCode, message: string, field?: string) {
    super(message);
    this.code = code;
    this.field = field;
  }
}

export const PRESET_COLORS = [
  'red',
  'orange',
  'yellow',
  'green',
  'blue',
  'purple',
  'pink',
  'gray',
] as const;

export type PresetColor = (typeof PRESET_COLORS)[number];

export const FALLBACK_GROUP_COLOR: PresetColor = 'gray';
export const MAX_GROUPS = 100;
const MAX_NAME_LENGTH = 64;

export function isPresetColor(value: unknown): value is PresetColor {
  return PRESET_COLORS.some(color => color === value);
}

export function normalizeGroupName(value: unknown): string {
  if (typeof value !== 'string') {
    throw new SessionOrganizationError('invalid_group_name', '`name` must be a string', 'name');
  }
  // Trimmed before it is measured: spaces around a name don't count towards the 64, and a name of
  // nothing but spaces is refused as empty.
  const name = value.trim();
  if (name && name.length <= MAX_NAME_LENGTH && !hasControlCharacter(name)) return name;
  throw new SessionOrganizationError(
    'invalid_group_name',
    '`name` must be 1-64 characters and contain no control characters',
    'name',
  );
}

export function normalizeGroupColor(value: unknown): string {
  const color = typeof value === 'string' ? value.trim() : '';
  if (isPresetColor(color)) return color;
  // `#FFAA00` is kept as `#ffaa00`, while the short `#fff` is refused. Presets must match in case,
  // so `Red` fails both checks.
  if (/^#[0-9a-f]{6}$/i.test(color)) return color.toLowerCase();
  throw new SessionOrganizationError(
    'invalid_group_color',
    '`color` must be a supported preset or a #RRGGBB hex value',
    'color',
  );
}

export function normalizeGroupOrder(value: unknown): number {
  if (typeof value === 'number' && Number.isFinite(value)) {
    // Only the upper end is limited: 1e300 becomes 9007199254740991, while fractions and negative
    // numbers pass unchanged.
    return Math.min(value, Number.MAX_SAFE_INTEGER);
  }
  throw new SessionOrganizationError(
    'invalid_group_order',
    '`order` must be a finite number',
    'order',
  );
}

export function normalizeSessionColor(value: unknown): PresetColor {
  if (isPresetColor(value)) return value;
  throw new SessionOrganizationError(
    'invalid_session_color',
    '`color` must be a supported preset',
    'color',
  );
}

/** Names that look the same to a reader are the same. */
export function getNameKey(name: string): string {
  // NFC makes an é typed as e plus a combining accent equal to the single character.
  return name.normalize('NFC').toLowerCase();
}

export function sortGroups(groups: readonly SessionGroup[]): SessionGroup[] {
  // Copied first, because sort works in place. Equal orders give 0, which lets the name decide.
  return [...groups].sort(
    (a, b) => a.order - b.order || (getNameKey(a.name) < getNameKey(b.name) ? -1 : 1),
  );
}

/** Keeps the first group of each name. */
export function dedupeGroups(
  groups: readonly SessionGroup[],
  onWarning: (message: string) => void,
): SessionGroup[] {
  const seen = new Set<string>();
  return groups.filter(({ id, name }) => {
    const key = getNameKey(name);
    // A Set's add returns the set, which is truthy, so the filter keeps this group.
    if (!seen.has(key)) return seen.add(key);
    onWarning(`Dropped duplicate session group by name: "${name}" (id: ${id})`);
    return false;
  });
}

/** Also those that are invisible or turn the reading direction round. */
function hasControlCharacter(text: string): boolean {
  return CONTROL_CHARACTERS.test(text);
}

/**
 * Without the g flag, test() carries no position from one call to the next.
 */
const CONTROL_CHARACTERS = /[\x00-\x1f\x7f-\x9f\u200b-\u200f\u202a-\u202e\u2066-\u2069\ufeff]/;
