import { inspect } from 'node:util';

/** Holds a secret that no log line, JSON text or joined text shows. Only `readSecret` gives it. */
export interface BrandedSecret {
  readonly [brand]: true;
}

export function brandSecret(value: string): BrandedSecret {
  const show = () => REDACTED;
  const secret = Object.freeze({
    [brand]: true as const,
    toString: show,
    toJSON: show,
    [Symbol.toPrimitive]: show,
    [inspect.custom]: show,
  });
  values.set(secret, value);
  return secret;
}

export function readSecret(secret: BrandedSecret): string {
  return values.get(secret) ?? '';
}

const brand: unique symbol = Symbol('secret');
const values = new WeakMap<BrandedSecret, string>();
const REDACTED = '[redacted]';
