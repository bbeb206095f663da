/** Terms of the project that a recogniser would not expect: names, programs, abbreviations. */
export function buildKeytermsContext(terms: readonly string[]): string | undefined {
  return capKeyterms(terms).join(' ') || undefined;
}

/** A term that is too long makes room for the shorter ones behind it. */
export function capKeyterms(terms: readonly string[]): string[] {
  const kept: string[] = [];
  let bytes = 0;
  for (const term of terms) {
    if (kept.length >= MAX_KEYTERMS) break;
    const withTerm = bytes + Buffer.byteLength(term) + (kept.length > 0 ? 1 : 0);
    if (withTerm > MAX_KEYTERMS_BYTES) continue;
    kept.push(term);
    bytes = withTerm;
  }
  return kept;
}

const MAX_KEYTERMS = 200;
const MAX_KEYTERMS_BYTES = 4096;

/** One term in each line; "#" begins a remark. */
export function parseKeyterms(content: string): string[] {
  const lines = content.split(/\r?\n/).map(line => line.replace(/(?:^|\s)#.*/, '').trim());
  return [...new Set(lines.filter(line => line !== ''))];
}
