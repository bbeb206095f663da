/** What a secret looks like, for everything that leaves its user: shared notes, published pages, chats. */

/** JSON web tokens. The limit keeps a text that is made for it from costing seconds, as below. */
export const WEB_TOKEN = /\beyJ[\w-]{1,2000}\.[\w-]+\.[\w-]*/g;

/** Keys that their makers mark with a prefix. */
export const MARKED_KEY =
  /\b(?:sk|pk|rk)-[\w-]{16,}|\b[sr]k_(?:live|test)_\w{16,}|\b(?:gh[opsur]|github_pat|glpat|npm|hf|xox[abeprs]|xapp|dop_v1|shpat|dckr_pat|gsk|nvapi|whsec|pypi|lin_api)[_-][\w-]{16,}|\b(?:SG|hvs)\.[\w.-]{20,}|\bAGE-SECRET-KEY-1\w{16,}|\b(?:AKIA|ASIA)[A-Z0-9]{16}\b|\bAIza[\w-]{30,}|\bya29\.[\w-]{16,}|\bLTAI[A-Za-z0-9]{12,}|\b\d{8,10}:AA[\w-]{33}(?![\w-])/g;

export interface FoundSecret {
  kind: string;
  /** Counted from 1. */
  line: number;
}

/** The first secret of a text; nothing when there is none. */
export function findSecret(text: string): FoundSecret | undefined {
  const lines = text.split('\n');
  for (const [index, line] of lines.entries()) {
    const found = SECRETS.find(([, pattern]) => line.search(pattern) >= 0);
    if (found) return { kind: found[0], line: index + 1 };
  }
  return undefined;
}

/**
 * Puts a mask in the place of each secret. What says that it is one stays: the sign `token=` before a value.
 * A function decides for each secret what is shown of it, and may look at what stands before that.
 */
export function maskSecrets(
  text: string,
  mask: string | ((secret: string, sign: string, before: string) => string),
): string {
  const hide = typeof mask === 'string' ? () => mask : mask;
  return SECRETS.reduce(
    (shown, [, pattern]) =>
      shown.replace(
        new RegExp(pattern, `g${pattern.flags.replace('g', '')}`),
        (found: string, ...details: unknown[]) => {
          const sign = typeof details[0] === 'string' ? details[0] : '';
          const start = Number(details.find(it => typeof it === 'number'));
          const before = shown.slice(Math.max(0, start - CONTEXT_CHARS), start);
          return sign + hide(found.slice(sign.length), sign, before);
        },
      ),
    text,
  );
}

const CONTEXT_CHARS = 200;

/** In the group of a pattern stands what comes before the secret. */
const SECRETS: ReadonlyArray<readonly [string, RegExp]> = [
  [
    'a private key',
    /-----BEGIN (?:[A-Z]+ )*PRIVATE KEY(?: BLOCK)?-----[\s\S]*?(?:-----END [A-Z ]+-----|$)/,
  ],
  ['a web token', WEB_TOKEN],
  ['an access key', MARKED_KEY],
  ['a password in an address', /(:\/\/[^\s/:@"'<>]*:)[^\s/@"'<>]{3,}(?=@)/],
  // `app:s3cretpw99@tcp(db:3306)/shop`
  ['a password in an address', /(\b[\w.-]{1,80}:)[^\s/@:"'<>]{3,}(?=@(?:tcp|unix)\()/],
  [
    // `https://7f3a…@errors.example/42`: a name of a user is not mixed like this.
    'a key in an address',
    /(:\/\/)(?=(?:[^\s/:@]{0,40}?\d[A-Za-z]){2})[\w.~%-]{20,}(?=@)/,
  ],
  [
    // `https://files.example/a.zip?se=2026-01-01&sig=x7…` opens the file to anyone.
    'the signature of an address',
    /([?&](?:sig|(?:x-(?:amz|goog)-)?signature)=)(?=[^\s&"'<>]{0,200}\d)[\w%+/=.~-]{24,}/i,
  ],
  [
    // `https://chat.example/services/T01/B02/x7…`: whoever knows the address may write there.
    'the address of a webhook',
    /(https:\/\/[^\s/"'<>]{1,200}\/(?:[\w.-]{1,40}\/){0,4}(?:services|web-?hooks?|hooks?)\/)(?=[\w@/-]{0,200}\d)[\w@/-]*[\w-]{16,}/i,
  ],
  ['a bearer token', /(\bbearer[ \t]+)[\w.~+/=-]{16,}/i],
  // Names of variables and words of a sentence are no values: those have digits.
  [
    'a password or key',
    /((?:api[_-]?key|access[_-]?key|token|password|passwd|secret)["'`]?[ \t]*(?:[:=]|\bis\b)[ \t]*["'`]?)(?=[^\s"'`]{0,200}\d)(?![$<{%[])[^\s"'`]{8,}/i,
  ],
  // `STRIPE_KEY=Zq7Rt9…`, `--token Zq7Rt9…`: under such names also words stand, but none is mixed like this.
  // `file_path` is no `pat`: folders are often mixed so.
  [
    'a password or key',
    /((?:key|token|secret|pass(?:word|wd|phrase)?|pwd|credentials?|auth|pat(?![a-z])|basic)[\w-]{0,20}["'`]?(?:[ \t]{0,9}:?[:=]>?[ \t]{0,9}|[ \t]{1,9}|>)["'`]?)(?=(?:[^\s"'`]{0,40}?\d[A-Za-z]){2})[\w+/=.~-]{16,}/i,
  ],
];
