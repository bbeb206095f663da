import { createHash } from 'node:crypto';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

/** Tells whether something has changed at a todo that the agent has to look at. */
export function fingerprintTodo(record: Readonly<Record<string, unknown>>): string {
  return createHash('sha256')
    .update(JSON.stringify(stableTodoValue(record)))
    .digest('hex');
}

/** The same for each order of the members. Comments and times of changes are left out. */
export function stableTodoValue(value: unknown, depth = 0): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (depth >= MAX_TODO_FINGERPRINT_DEPTH) return '[max-depth]';
  if (Array.isArray(value)) return value.map(item => stableTodoValue(item, depth + 1));
  if (!isRecord(value)) return value;
  return Object.entries(value)
    .filter(([key]) => !isPassingKey(key))
    .sort(([a], [b]) => a.localeCompare(b))
    .map(([key, member]) => [key, stableTodoValue(member, depth + 1)]);
}

function isPassingKey(key: string): boolean {
  const name = key.toLowerCase().replace(/[^a-z0-9]/g, '');
  return /comment|unread|^(?:gmt|last)?(?:modify|modified|update|updated)(?:time|at)?$/.test(name);
}

const MAX_TODO_FINGERPRINT_DEPTH = 8;
