import { isRecord } from '@tarn-code/core/utils/json/isRecord';

/** Whether what stands under such a name may be a key or a password: `X-Api-Key`, `db_password`. */
export function isSensitiveKey(key: string): boolean {
  const name = key.toLowerCase().replaceAll(/[^a-z0-9]/g, '');
  return SENSITIVE_NAME.test(name);
}

/** A copy that can be shown and kept. */
export function redactSensitiveFields(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return '[truncated]';
  if (Array.isArray(value)) return value.map(each => redactSensitiveFields(each, depth + 1));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      key,
      isSensitiveKey(key) ? '[redacted]' : redactSensitiveFields(member, depth + 1),
    ]),
  );
}

const MAX_DEPTH = 16;
const SENSITIVE_NAME = new RegExp(
  [
    '^(?:authorization|auth|cookie|setcookie|credentials?|passphrase|xauthkey)$',
    '(?:password|token|secret|secretkey|accesskey|apikey|privatekey)$',
    'accesstoken|refreshtoken|bearertoken|personalaccesstoken',
  ].join('|'),
);
