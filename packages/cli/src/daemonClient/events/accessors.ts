import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { redactSensitiveFields } from './redaction.ts';

/** The text under the first of these names that has one. */
export function getFirstString(value: unknown, names: readonly string[]): string | undefined {
  for (const name of names) {
    const text = readText(value, name);
    if (text) return text;
  }
  return undefined;
}

export function getNumber(value: unknown, name: string): number | undefined {
  const member = readMember(value, name);
  return typeof member === 'number' && Number.isFinite(member) ? member : undefined;
}

export function stringifyJson(value: unknown): string {
  return JSON.stringify(value) ?? String(value);
}

/** For what is shown of a payload that nothing else draws. */
export function describeRedacted(value: unknown): string {
  return capDetails(stringifyJson(redactSensitiveFields(value)));
}

export function capDetails(text: string): string {
  return text.length > MAX_DETAILS ? `${text.slice(0, MAX_DETAILS)}…` : text;
}

const MAX_DETAILS = 4_000;
