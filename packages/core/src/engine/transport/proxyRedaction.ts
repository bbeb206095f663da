/** Proxy URLs may hold a user's password, and the HTTP client quotes them in its errors. */

import { hideUsedKeys } from '../../secrets/usedKeys.ts';

const REDACTED = '<redacted>';

export function redactProxyCredentials(text: string): string {
  return redactBareCredentials(text.replace(URL_CREDENTIALS, `//${REDACTED}@`));
}

/** Up to the last at sign before the path: a password may hold one itself. */
const URL_CREDENTIALS = /\/\/[^/\s]+@/g;

/** Proxies are often written without a scheme, as `user:password@host:port`. */
function redactBareCredentials(text: string): string {
  return text.replace(/[^\s/()[\]=]+/g, (run, offset: number) => {
    // Behind a path or a bracket, credentials can only begin after a colon.
    const isBehindOther = /[/)\]]/.test(text[offset - 1] ?? '');
    if (isBehindOther && !run.includes(':')) return run;
    const start = isBehindOther ? run.indexOf(':') + 1 : 0;
    const end = run.lastIndexOf('@');
    const host = /^[\w.:-]*/.exec(run.slice(end + 1))?.[0];
    if (end <= start || !host) return run;
    // A name without a password may as well belong to a mail address, so there the host decides.
    const isCredential = run.slice(start, end).includes(':') || hasLocalOrProxyLikeHost(host);
    return isCredential ? run.slice(0, start) + REDACTED + run.slice(end) : run;
  });
}

export function hasLocalOrProxyLikeHost(host: string): boolean {
  const name = host.replace(/:\d{1,5}$/, '').toLowerCase();
  if (name === 'localhost' || /^\d{1,3}(?:\.\d{1,3}){3}$/.test(name)) return true;
  return name.split(/[.-]/).some(label => /^(?:proxy|gateway|gw|squid)\d*$/.test(label));
}

/** How a proxy is named to people. */
export function extractHostnameFromProxyUrl(proxyUrl: string): string {
  const url = URL.canParse(proxyUrl) ? new URL(proxyUrl) : undefined;
  if (url?.hostname) return url.host;
  return /@([^:/\s@]+(?::\d+)?)[^@]*$/.exec(proxyUrl)?.[1] ?? redactProxyCredentials(proxyUrl);
}

/**
 * Takes the credentials out of an error, its causes and the errors it gathers. The error keeps its
 * identity where its fields can be written; else a copy of the same kind stands in for it.
 */
export function redactProxyError<T>(error: T): T {
  return redactRequestError(error, undefined);
}

/** Takes out the key of the request, too: some services quote the one that they refuse. */
export function redactRequestError<T>(error: T, apiKey: string | undefined): T;
export function redactRequestError(error: unknown, apiKey: string | undefined): unknown {
  const isSecret = apiKey !== undefined && apiKey.length >= MIN_KEY_LENGTH;
  const redactText = (text: string) =>
    redactProxyCredentials(hideUsedKeys(isSecret ? text.replaceAll(apiKey, REDACTED) : text));
  return redact(error, { redactText, done: new Map() });
}

/** Local services take any word as a key, which may stand in their errors for other reasons. */
const MIN_KEY_LENGTH = 16;

interface Redaction {
  redactText: (text: string) => string;
  /** What has been looked at, and what stands in for it. */
  done: Map<unknown, unknown>;
}

function redact(value: unknown, redaction: Redaction): unknown {
  const { redactText, done } = redaction;
  if (typeof value === 'string') return redactText(value);
  if (done.has(value)) return done.get(value);
  if (Array.isArray(value)) {
    const copy: unknown[] = [];
    done.set(value, copy);
    for (const item of value) copy.push(redact(item, redaction));
    return copy;
  }
  if (value instanceof DOMException) return redactDomException(value, redaction);
  if (value instanceof Error) return redactError(value, redaction);
  if (!isPlainRecord(value)) return value;
  const copy: Record<string, unknown> = {};
  done.set(value, copy);
  for (const [name, member] of Object.entries(value)) copy[name] = redact(member, redaction);
  return copy;
}

/** Every cancelled request ends with one. Its fields can't be written, not even those of a copy. */
function redactDomException(error: DOMException, redaction: Redaction): DOMException {
  const message = redaction.redactText(error.message);
  const target = message === error.message ? error : new DOMException(message, error.name);
  redaction.done.set(error, target);
  if (target === error) redact(read(error, 'cause'), redaction);
  return target;
}

function redactError(error: Error, redaction: Redaction): Error {
  const fields = REDACTED_FIELDS.filter(field => field in error);
  const isWritable = fields.every(field => canAssign(error, field));
  const target = isWritable ? error : new Error();
  // Known before its causes are looked at, so that circles end here.
  redaction.done.set(error, target);
  if (!isWritable) {
    Object.setPrototypeOf(target, Object.getPrototypeOf(error));
    copyFields(error, target);
  }
  for (const field of fields) {
    const value = redact(read(error, field), redaction);
    if (!isWritable) define(target, field, value, error);
    else if (value !== read(error, field)) Reflect.set(error, field, value);
  }
  return target;
}

/**
 * `input` is where the platform's URL errors quote the whole address, `error` where client libraries
 * keep the body of an answer.
 */
const REDACTED_FIELDS = ['message', 'stack', 'cause', 'errors', 'input', 'error'] as const;

function isPlainRecord(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

function canAssign(target: object, field: string): boolean {
  for (let owner: object | null = target; owner; owner = Object.getPrototypeOf(owner)) {
    const descriptor = Object.getOwnPropertyDescriptor(owner, field);
    if (!descriptor) continue;
    const isOpen = descriptor.writable || descriptor.set !== undefined;
    return isOpen && (owner === target || Object.isExtensible(target));
  }
  return Object.isExtensible(target);
}

function copyFields(source: Error, target: Error): void {
  for (const key of Reflect.ownKeys(source)) {
    const descriptor = Object.getOwnPropertyDescriptor(source, key);
    const isRedacted = REDACTED_FIELDS.some(field => field === key);
    if (descriptor && !isRedacted) Reflect.defineProperty(target, key, descriptor);
  }
}

function define(target: Error, field: string, value: unknown, source: Error): void {
  const { enumerable = false } = Object.getOwnPropertyDescriptor(source, field) ?? {};
  Reflect.defineProperty(target, field, { value, enumerable, writable: true, configurable: true });
}

function read(value: object, field: string): unknown {
  try {
    return Reflect.get(value, field);
  } catch {
    return undefined;
  }
}
