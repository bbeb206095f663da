/**
 * The rules by which older programs switch extensions: for each name a list of folders, of which the
 * last that fits decides. `!` switches off, and `*` at the end takes in everything below.
 */

import { isRecord } from '../../utils/json/isRecord.ts';
import { canonicalJsonStringify } from '../../utils/json/safeJson.ts';
import { hashText } from '../extensionId.ts';
import type { Activation } from './storeState.ts';

export type LegacyProjection = Record<string, { overrides: string[] }>;

export function isLegacyProjection(value: unknown): value is LegacyProjection {
  if (!isRecord(value)) return false;
  const names = Object.keys(value).map(name => name.toLowerCase());
  return (
    new Set(names).size === names.length &&
    Object.values(value).every(entry => {
      const overrides = isRecord(entry) ? entry['overrides'] : undefined;
      return Array.isArray(overrides) && overrides.every(rule => typeof rule === 'string');
    })
  );
}

export function hashProjection(projection: LegacyProjection): string {
  return hashText(canonicalJsonStringify(projection));
}

/** `/home/u/p/` for `/home/u/p`, and `/C:/p/` for `C:\p`. */
export function toRulePath(path: string): string {
  return `/${path.replaceAll('\\', '/')}/`.replace(/\/{2,}/g, '/');
}

export function toPathRule(path: string, activation: Activation): string {
  return `${activation === 'disabled' ? '!' : ''}${toRulePath(path)}`;
}

export function matchesRule(rule: string, rulePath: string): boolean {
  const path = rule.replace(/^!/, '');
  return path.endsWith('*') ? rulePath.startsWith(path.slice(0, -1)) : path === rulePath;
}
