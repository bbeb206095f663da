/** What is found in code, as those who look for it and those who show it agree on. */
import { cutText } from '../utils/text/formatters.ts';

/** In the order of a report. */
export const FINDING_SEVERITIES = ['Critical', 'Suggestion', 'Note'] as const;
/**
 * Leaving the confidence out is a third state, which `rankConfidence` places between these two.
 */
export const FINDING_CONFIDENCES = ['high', 'low'] as const;
export const FINDING_SOURCES = ['review', 'test', 'tool'] as const;
export const FINDING_DIRECTIONS = ['fails-open', 'fails-closed'] as const;
export const FINDING_BASELINES = ['regression', 'new-surface'] as const;
export const FINDING_OUTCOMES = ['fixed', 'skipped', 'open'] as const;
/** How thoroughly the agent has looked. */
export const REPORT_FINDINGS_LEVELS = ['low', 'medium', 'high'] as const;

export const REPORT_FINDINGS_MAX = 50;
export const REPORT_FINDINGS_FILE_MAX = 1_024;
/**
 * The ellipsis is included in this length.
 */
export const SHORT_SUMMARY_MAX = 100;

export interface Finding {
  id?: string;
  severity: (typeof FINDING_SEVERITIES)[number];
  confidence?: (typeof FINDING_CONFIDENCES)[number];
  source?: (typeof FINDING_SOURCES)[number];
  file: string;
  line?: number;
  summary: string;
  shortSummary: string;
  /** How the problem shows itself. */
  failureScenario: string;
  category?: string;
  direction?: (typeof FINDING_DIRECTIONS)[number];
  baseline?: (typeof FINDING_BASELINES)[number];
  outcome?: (typeof FINDING_OUTCOMES)[number];
  outcomeNote?: string;
}

/**
 * What a caller may hand in: the short summary is optional here, and `normalizeFinding` fills it
 * in.
 */
export type GivenFinding = Omit<Finding, 'shortSummary'> & { shortSummary?: string };

/**
 * Trims the texts and leaves out optional fields that are missing or blank, so that their keys do
 * not appear at all. `line` is compared with `undefined` instead, which keeps a 0. A blank short
 * summary is replaced by one made from the summary.
 */
export function normalizeFinding(given: GivenFinding): Finding {
  const { id, severity, confidence, source, file, line, summary, shortSummary } = given;
  const { failureScenario, category, direction, baseline, outcome, outcomeNote } = given;
  return {
    ...(id?.trim() && { id: id.trim() }),
    severity,
    ...(confidence && { confidence }),
    ...(source && { source }),
    file: file.trim(),
    ...(line !== undefined && { line }),
    summary: summary.trim(),
    shortSummary: compressFindingSummary(shortSummary?.trim() || summary),
    failureScenario: failureScenario.trim(),
    ...(category?.trim() && { category: category.trim() }),
    ...(direction && { direction }),
    ...(baseline && { baseline }),
    ...(outcome && { outcome }),
    ...(outcomeNote?.trim() && { outcomeNote: outcomeNote.trim() }),
  };
}

/** One line, cut between two words where that loses little. */
export function compressFindingSummary(text: string, limit: number = SHORT_SUMMARY_MAX): string {
  const line = text.replace(/\s+/g, ' ').trim();
  if (line.length <= limit) return line;
  // One character is held back for the ellipsis, so the result never exceeds the limit.
  const head = cutText(line, limit - 1);
  const lastBlank = head.lastIndexOf(' ');
  // With a limit of 100, a last blank at index 60 or later ends the text there. An earlier one, or
  // none (-1), would cost too much text, so the word is cut instead.
  const kept = lastBlank >= 0.6 * limit ? head.slice(0, lastBlank) : head;
  return `${kept.trimEnd()}…`;
}

export function sortReportedFindings(findings: readonly Finding[]): Finding[] {
  return findings.toSorted(
    (a, b) =>
      FINDING_SEVERITIES.indexOf(a.severity) - FINDING_SEVERITIES.indexOf(b.severity) ||
      rankConfidence(a) - rankConfidence(b) ||
      compareText(a.file, b.file) ||
      (a.line ?? 0) - (b.line ?? 0) ||
      compareText(a.id ?? '', b.id ?? ''),
  );
}

/** Two reports with the same identity name the same findings. */
export function reportIdentity(findings: readonly Finding[]): ReadonlySet<string> | undefined {
  const ids = findings.map(({ id }) => id?.trim() ?? '');
  // An empty report or a single missing id makes the comparison impossible, hence `undefined`. As
  // a set, the ids a, b and b, a amount to the same identity.
  return ids.length === 0 || ids.includes('') ? undefined : new Set(ids);
}

function rankConfidence({ confidence }: Finding): number {
  // Not stated lies in the middle: 0 for high, 1 for none, 2 for low.
  if (confidence === undefined) return 1;
  return confidence === 'high' ? 0 : 2;
}

/** By code units: the order must not change with the user's language. */
function compareText(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
