import { existsSync } from 'node:fs';
import { isRecord } from '../utils/json/isRecord.ts';
import { maskSecrets } from '../utils/text/secretPatterns.ts';
import { rememberUsedKeys, rememberUsedPassword } from './usedKeys.ts';

/**
 * Of variables, headers, options and whole settings: the name of a value tells whether it is a key. Others
 * may hold one, as the address of a database does.
 */
export function rememberKeysIn(value: unknown, name = ''): void {
  if (typeof value === 'string') rememberNamedKey(name, value);
  else if (Array.isArray(value)) {
    // `--token …`, where the arguments of a program stand.
    for (const [index, item] of value.entries()) {
      const before: unknown = value[index - 1];
      const isOption = typeof before === 'string' && before.startsWith('-');
      rememberKeysIn(item, isOption ? before : '');
    }
  } else if (isRecord(value)) {
    for (const [key, item] of Object.entries(value)) rememberKeysIn(item, key);
  }
}

function rememberNamedKey(name: string, value: string): void {
  const isKey =
    (KEY_NAME.test(name) && KEY_VALUE.test(value)) ||
    (PASSWORD_NAME.test(name) && LONG_WORDS.test(value)) ||
    (PHRASE_NAME.test(name) && PHRASE.test(value));
  if (isKey && !isPath(value)) {
    (/PASS|PW/i.test(name) ? rememberUsedPassword : rememberUsedKeys)(value);
    return;
  }
  if (MIXED_NAME.test(name)) rememberUsedKeys(...(value.match(MIXED_WORD) ?? []));
  for (const address of DATABASE_ADDRESSES) rememberUsedPassword(address.exec(value)?.[1] ?? '');
  maskSecrets(value, (secret, sign) => {
    if (/:\/\/|^[^=\s]+:$|pass|pwd/i.test(sign)) rememberUsedPassword(secret);
    else if (!isPath(secret)) rememberUsedKeys(secret);
    // `Server=db;Password=Xk7mQ9vB2!;Encrypt=True`: programs also tell the password alone.
    if (/pass/i.test(sign)) rememberUsedPassword(secret.split(/[;&]/)[0] ?? '');
    return secret;
  });
}

/** `MYSQL_PWD` is one, and `PWD` the current folder. The session of a password manager opens all that it keeps. */
const KEY_NAME =
  /(?:TOKENS?|SECRETS?|PASS(?:WORD|WD|PHRASE)?|(?<=[a-z]_)(?:BIND)?PWD?|CREDENTIALS?|KEYS?|PAT|AUTH|(?:BW|OP)_SESSION)(?:_|$)|(?:CREDS|SALT)$/i;
/** No address and no sentence. */
const KEY_VALUE = /^(?=.*\d)(?!\w+:\/\/|[a-z]:\\)\S+$/i;

/** `DB_PASSWORD=correct-horse-battery-staple`: long ones need no digits. */
const PASSWORD_NAME = /(?:TOKEN|SECRET|PASS(?:WORD|WD|PHRASE)?|_PWD)$/i;
const LONG_WORDS = /^(?!\w+:\/\/|[a-z]:\\)[^\s${}<>]{16,}$/i;

/** `GMAIL_APP_PASSWORD="abcd efgh ijkl mnop"`, and the twelve words that open a wallet. */
const PHRASE_NAME = /(?:PASS(?:WORD|WD|PHRASE)?|MNEMONIC|SEED_?PHRASE|FASTLANE_SESSION)$/i;
const PHRASE = /^(?!\w+:\/\/|[a-z]:\\)(?=\S+\s+\S)[^${}<>]{12,}$/i;

/**
 * `SONAR_LOGIN` may hold a name, and `SESSION_COOKIE` that of a cookie: `shop_session`. No name is mixed like a key.
 * Of `sid=x7Kq…; theme=dark`, only the first value is one.
 */
const MIXED_NAME = /(?:COOKIE|LOGIN)$/i;
const MIXED_WORD = /(?<![\w.+/%-])(?=(?:[^\s;=]{0,40}?\d[A-Za-z]){2})[\w.+/%-]{16,}/g;

const DATABASE_ADDRESSES = [
  // `shop:Xk7mQ9vB2@tcp(db:3306)/shop`, as programs in Go write it.
  /^[^\s:/@]+:([^\s@]+)@(?:tcp|unix)\(/,
  // `shop/Xk7mQ9vB2@db:1521/XE`, as Oracle does. `actions/checkout@v4` is none.
  /^(?:jdbc:oracle:\w+:)?[\w$#]+\/([^\s/@]+)@(?:\/\/|\(DESCRIPTION|[\w.-]+:\d{2,5}(?:[:/]|$))/i,
];

/** Keys may begin with a slash, too. */
function isPath(value: string): boolean {
  return /^(?:~|\.{1,2}\/)/.test(value) || (value.startsWith('/') && existsSync(value));
}
