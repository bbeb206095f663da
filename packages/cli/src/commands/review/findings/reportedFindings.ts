/** The findings in the last answer of a reviewer, in the form for which its brief asks. */
export interface ReportedFinding {
  /** Begins with the key of the reviewer, so it is known who has found it. */
  id: string;
  severity: 'Critical' | 'Suggestion';
  place: string;
  claim: string;
  /** The whole block. */
  text: string;
}

// Matches `### 1a-2 · Critical · fails-open · regression`.
const HEADING =
  /^(\s*#{1,6}\s+[`*]*)([\w.-]*\d)([`*]*\s*[·•|:—–-]+\s*[`*]*(Critical|Suggestion)\b.*)$/i;

/** Ids that a reviewer has made up are replaced: two reviewers may have had the same idea. */
export function normalizeFindingIds(key: string, report: string): string {
  let count = 0;
  return report
    .split(/\r?\n/)
    .map(line => {
      const [, start, , rest] = HEADING.exec(line) ?? [];
      return start === undefined ? line : `${start}${key}-${++count}${rest}`;
    })
    .join('\n');
}

export function parseFindings(key: string, report: string): ReportedFinding[] {
  const findings: ReportedFinding[] = [];
  let block: string[] = [];
  for (const line of normalizeFindingIds(key, report).split('\n')) {
    const [, , id, , severity = ''] = HEADING.exec(line) ?? [];
    if (id !== undefined) {
      block = [line];
      findings.push({
        id,
        severity: severity.toLowerCase() === 'critical' ? 'Critical' : 'Suggestion',
        place: '',
        claim: '',
        text: line,
      });
      continue;
    }
    const finding = findings.at(-1);
    if (!finding) continue;
    const [, field, value = ''] =
      /^\s*[-*]\s+[`*]*(place|claim)[`*]*\s*:[`*]*\s*(.*)/i.exec(line) ?? [];
    if (field?.toLowerCase() === 'place') finding.place ||= value.replaceAll('`', '').trim();
    else if (field) finding.claim ||= value.trim();
    block.push(line);
    finding.text = block.join('\n').trim();
  }
  return findings;
}

/** As they stand there. */
export function readFindingIds(text: string): string[] {
  return text.split(/\r?\n/).flatMap(line => HEADING.exec(line)?.[2] ?? []);
}

/** For reviewers who are to find something else. */
export function listFindings(findings: readonly ReportedFinding[]): string {
  if (findings.length === 0) return 'Nothing so far.\n';
  return `${findings.map(({ id, severity, place, claim }) => `- ${id} · ${severity} · ${place}: ${claim}`).join('\n')}\n`;
}
