/** What a document says of that which is missing in it. Runs in the page, too. */
import type { ExportDiagnostic } from '../document/documentTypes.ts';

export type Loss =
  'secrets' | 'linkParts' | 'links' | 'names' | 'texts' | 'pictures' | 'records' | 'ending';

export function countLosses(diagnostics: readonly ExportDiagnostic[]): Map<Loss, number> {
  const counts = new Map<Loss, number>();
  for (const { code, severity, count } of diagnostics) {
    if (severity === 'info') continue;
    const loss = LOSSES[code] ?? 'names';
    counts.set(loss, (counts.get(loss) ?? 0) + count);
  }
  return counts;
}

const LOSSES: Readonly<Record<string, Loss>> = {
  secret_omitted: 'secrets',
  url_sanitized: 'linkParts',
  url_rejected: 'links',
  url_home_path_omitted: 'links',
  encoded_content_omitted: 'texts',
  text_omitted: 'texts',
  markdown_omitted: 'texts',
  array_truncated: 'texts',
  image_omitted: 'pictures',
  record_invalid: 'records',
  record_unknown_excluded: 'records',
  envelope_budget_exceeded: 'ending',
};

/** In one sentence. Exports themselves are written in English. */
export function describeLosses(
  diagnostics: readonly ExportDiagnostic[],
  words: Readonly<Record<Loss, string>> = WORDS,
): string {
  return [...countLosses(diagnostics)]
    .map(([loss, count]) => (loss === 'ending' ? words[loss] : `${words[loss]} (${count})`))
    .join(', ');
}

const WORDS: Readonly<Record<Loss, string>> = {
  secrets: 'passwords and keys',
  linkParts: 'private parts of links',
  links: 'links',
  names: 'names',
  texts: 'long or unreadable texts',
  pictures: 'pictures',
  records: 'unknown records',
  ending: 'the end of the session',
};
