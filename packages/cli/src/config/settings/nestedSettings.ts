/**
 * Reading and writing a settings record by dotted key. Names that reach into the machinery of
 * objects are refused, and only own properties count.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

export type SettingsRecord = Record<string, unknown>;

export function pathHasUnsafeSegment(parts: readonly string[]): boolean {
  return parts.some(part => UNSAFE_SEGMENTS.has(part));
}
const UNSAFE_SEGMENTS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype', '']);

export function getNestedProperty(record: unknown, key: string): unknown {
  let value = record;
  for (const part of key.split('.')) {
    if (!isRecord(value) || !Object.hasOwn(value, part)) return undefined;
    value = value[part];
  }
  return value;
}

/** Replaces what stands in the way, so the value is always written. */
export function setNestedPropertyForce(record: SettingsRecord, key: string, value: unknown): void {
  const parts = key.split('.');
  const last = parts.pop();
  if (last === undefined || pathHasUnsafeSegment([...parts, last])) return;
  let parent = record;
  for (const part of parts) {
    const next = Object.hasOwn(parent, part) ? parent[part] : undefined;
    const section: SettingsRecord = isRecord(next) ? next : {};
    parent[part] = section;
    parent = section;
  }
  parent[last] = value;
}

export function deleteNestedPropertySafe(record: SettingsRecord, key: string): void {
  const parts = key.split('.');
  const last = parts.pop();
  if (last === undefined || pathHasUnsafeSegment([...parts, last])) return;
  const parent = parts.length === 0 ? record : getNestedProperty(record, parts.join('.'));
  if (isRecord(parent)) delete parent[last];
}
