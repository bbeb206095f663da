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
  // JSON web tokens.
  [/\beyJ[\w-]+\.[\w-]+\.[\w-]*/g, MASK],
  // Keys that their makers mark with a prefix.
  [
    /\b(?:sk|pk|rk)-[\w-]{16,}|\b(?:gh[opsur]|github_pat|glpat|npm|hf|xox[abeprs])[_-][\w-]{16,}|\b(?:AKIA|ASIA)[A-Z0-9]{16}\b|\bAIza[\w-]{30,}|\bya29\.[\w-]{16,}|\bLTAI[A-Za-z0-9]{12,}/g,
    MASK,
  ],
  // Assignments and query parameters; in JSON and headers the name ends with a colon.
  [
    /((?:key|token|password|passwd|secret)(?:["']?\s*=\s*|["']\s*:\s*))(?:\[redacted\]|"[^"]*"|'[^']*'|[^\s&,;"')\]}]+)/gi,
    `$1${MASK}`,
  ],
  [/((?:api[_-]?key|password|passwd|secret)\s*:\s*)(?:"[^"]*"|'[^']*'|[^\s,;"']+)/gi, `$1${MASK}`],
];
