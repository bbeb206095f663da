/** Checks of texts that strangers or models have written. */
import { ArgumentError } from './stepArguments.ts';

export const MAX_PATH_LENGTH = 1_024;
export const MAX_ARRAY_ITEMS = 200;

/** Whether a path can be used below the root of a repository. */
export function isSafeRepositoryRelativePath(path: string): boolean {
  return (
    path !== '' &&
    path.length <= MAX_PATH_LENGTH &&
    isControlFree(path) &&
    !/^(?:\/|[A-Za-z]:)|\\/.test(path) &&
    path.split('/').every(segment => !['', '.', '..'].includes(segment))
  );
}

export function validateBoundedStringArray(
  value: unknown,
  field: string,
  maxLength: number,
  prefix: string,
  pattern?: RegExp,
): asserts value is string[] {
  const isValid =
    Array.isArray(value) &&
    value.length <= MAX_ARRAY_ITEMS &&
    value.every(
      item =>
        typeof item === 'string' &&
        item !== '' &&
        item.length <= maxLength &&
        isControlFree(item) &&
        (!pattern || pattern.test(item)),
    );
  if (!isValid) throw new Error(`${prefix}${field} is invalid`);
}

function isControlFree(text: string): boolean {
  return !/[\x00-\x1f\x7f-\x9f]/.test(text);
}

export function assertOwnerRepo(ownerRepo: string, kind: 'github' | 'dova'): void {
  if (isOwnerRepo(ownerRepo, kind)) return;
  throw new ArgumentError(`expected owner/repo, got ${JSON.stringify(ownerRepo)}`);
}

/** Each part goes into command lines for the model, so there is no room for anything else. */
export function isOwnerRepo(ownerRepo: string, kind: 'github' | 'dova'): boolean {
  const parts = ownerRepo.split('/');
  const isComplete = kind === 'dova' ? parts.length >= 2 : parts.length === 2;
  return isComplete && parts.every(isNamePart);
}

export function assertHost(host: string): void {
  if (/^[A-Za-z\d](?:[A-Za-z\d.-]*[A-Za-z\d])?(?::\d{1,5})?$/.test(host)) return;
  throw new ArgumentError(`--host must name a host, got ${JSON.stringify(host)}`);
}

/** A dash in front would be an option. */
function isNamePart(part: string): boolean {
  return /^[\w.-]+$/.test(part) && !/^(?:-|\.{1,2}$)/.test(part);
}

export function readPositiveInteger(text: string | undefined): number | undefined {
  const number = /^[1-9]\d*$/.test(text ?? '') ? Number(text) : 0;
  return Number.isSafeInteger(number) && number > 0 ? number : undefined;
}
