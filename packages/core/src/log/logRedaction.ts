import { MARKED_KEY, WEB_TOKEN } from '../utils/text/secretPatterns.ts';
/** Masks credentials in lines of child processes and in errors that leave the machine's user. */
export function redactLogCredentials(line: string): string {
  return CREDENTIAL_PATTERNS.reduce(
    (text, [pattern, replacement]) => text.replace(pattern, replacement),
    line,
  );
}

const MASK = '[redacted]';

const CREDENTIAL_PATTERNS: ReadonlyArray<readonly [RegExp, string]> = [
  // User information in URLs, up to the last at sign of the authority.
  [/:\/\/[^\s/?#"'<>]*@/g, `://${MASK}@`],
  // Header values with or without a scheme, plain and as JSON.
  [
    /(authorization["']?\s*[:=]\s*["']?)(?:(?:basic|bearer|digest|negotiate|token)\s+)?[^\s"',;]+/gi,
    `$1${MASK}`,
  ],
  [/\b(bearer\s+)[\w.~+/=-]{8,}/gi, `$1${MASK}`],
  [WEB_TOKEN, MASK],
  [MARKED_KEY, MASK],
  // Assignments and query parameters; in JSON and headers the name ends with a colon.
  [
    /((?:key|token|password|passwd|secret)(?:["']?\s*=\s*|["']\s*:\s*))(?:\[redacted\]|"[^"]*"|'[^']*'|[^\s&,;"')\]}]+)/gi,
    `$1${MASK}`,
  ],
  [/((?:api[_-]?key|password|passwd|secret)\s*:\s*)(?:"[^"]*"|'[^']*'|[^\s,;"']+)/gi, `$1${MASK}`],
];
