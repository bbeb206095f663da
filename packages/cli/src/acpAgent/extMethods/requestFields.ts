/** What comes with a request, read once. Each reader refuses what it can't use, by the field's name. */
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { invalidParams } from '../requestErrors.ts';
import type { ExtParams } from './extHandler.ts';

/** Without blanks around it. Nothing for an empty one. */
export function readOptionalString(value: unknown, field: string): string | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value !== 'string') throw invalidParams(`Invalid ${field}: expected string`);
  return value.trim() || undefined;
}

export function readRequiredString(value: unknown, field: string): string {
  const text = readOptionalString(value, field);
  if (text === undefined) throw invalidParams(`Missing ${field}`);
  return text;
}

/** Each once, in the order given. */
export function readStringArray(value: unknown, field: string): string[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value) || !value.every(each => typeof each === 'string')) {
    throw invalidParams(`Invalid ${field}: expected string[]`);
  }
  return [...new Set(value.map(each => each.trim()).filter(Boolean))];
}

/** For times: they may have fractions. */
export function readPositiveNumber(value: unknown, field: string): number | undefined {
  if (isAbsent(value)) return undefined;
  if (typeof value === 'number' && Number.isFinite(value) && value > 0) return value;
  throw invalidParams(`Invalid ${field}: expected positive number`);
}

/** A form may send its digits as a text. */
export function normalizeOptionalNumber(value: unknown): number | undefined {
  if (isAbsent(value)) return undefined;
  const digits = typeof value === 'string' && /^\s*\d+\s*$/.test(value);
  const number = digits ? Number(value) : value;
  if (typeof number === 'number' && Number.isSafeInteger(number) && number > 0) return number;
  throw invalidParams('Expected a positive integer');
}

export function readBoolean(value: unknown, field: string): boolean {
  if (typeof value === 'boolean') return value;
  throw invalidParams(`Invalid ${field}: expected boolean`);
}

export function readRecord(value: unknown, field: string): Record<string, unknown> {
  if (isRecord(value)) return value;
  throw invalidParams(`Invalid ${field}: expected object`);
}

export function readChoice<Choice extends string>(
  value: unknown,
  field: string,
  choices: readonly Choice[],
): Choice {
  const choice = choices.find(each => each === value);
  if (choice === undefined) {
    throw invalidParams(`Invalid ${field}: expected one of ${choices.join(', ')}`);
  }
  return choice;
}

/** The folder that a request is about. */
export function readFolder({ cwd }: ExtParams): string {
  return typeof cwd === 'string' && cwd ? cwd : process.cwd();
}

export async function assertFolder(path: string): Promise<void> {
  if (!isAbsolute(path)) throw invalidParams(`The folder has to be an absolute path: ${path}`);
  const isFolder = await stat(path).then(
    status => status.isDirectory(),
    () => false,
  );
  if (!isFolder) throw invalidParams(`There is no folder ${path}`);
}

function isAbsent(value: unknown): boolean {
  return value === undefined || value === null || value === '';
}
