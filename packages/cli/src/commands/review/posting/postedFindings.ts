/** What a review posts now, on lines and in its body, as later rounds will know it. */
import { maskSecrets } from '@tarn-code/core/utils/text/secretPatterns';
import type { RoundCensus } from '../findings/convergence.ts';
import {
  draftedFindingsOf,
  isFreshDraft,
  type LedgerFinding,
  toLedgerFinding,
} from '../findings/findingsLedger.ts';
import { isLedgerId } from '../findings/ledgerIds.ts';
import {
  axesOfClaim,
  type ClaimFacts,
  carriedClaimLine,
  isUnverifiedClaim,
  markUnverified,
  readClaimHead,
  SEVERITY_PREFIXES,
  severityOf,
  withoutUnverifiedMark,
  writeClaimLine,
} from './commentText.ts';
import type { DeferralSplit } from './composeGates.ts';
import type { DraftedComment, ReviewPayload } from './composeInputs.ts';
import { readField } from './inertMarkdown.ts';

export interface PostedFinding {
  severity: 'Critical' | 'Suggestion';
  file: string;
  line?: number;
  title: string;
  /** The first line, with all that stands in front. */
  claim: string;
  /** As a remark would hold it. */
  body: string;
}

/**
 * Inline remarks come first and the Criticals of the body after them, each group in the order it
 * was given.
 */
export function listPostedFindings(
  comments: readonly DraftedComment[],
  bodyCriticals: readonly string[],
): PostedFinding[] {
  const inline = comments.map(({ path, line, body }): PostedFinding => {
    const claim = carriedClaimLine(body) ?? '';
    // Whatever is not read as critical counts as a Suggestion, a body without a severity included.
    const severity = severityOf(body) === 'critical' ? 'Critical' : 'Suggestion';
    // The mark goes before the head is parsed. `readField` then takes back the escapes of a field,
    // so `1\. \[a\]` becomes `1. [a]` again.
    const title = readField(readClaimHead(withoutUnverifiedMark(claim)).title);
    return { severity, file: path, line, title, claim, body };
  });
  return [...inline, ...bodyCriticals.map(readBodyCritical)];
}

/** `R1-2 [fails-open] The call fails (src/a.ts): Call it twice.` */
export function writeBodyCritical(
  facts: ClaimFacts,
  title: string,
  place: string,
  scenario = '',
): string {
  // An empty place is written as `no file`, which the pattern in `readBodyCritical` knows. An
  // empty scenario adds nothing, not even the colon.
  const text = `${title} (${place || 'no file'})${scenario && `: ${scenario}`}`;
  return writeClaimLine(facts, text.replace(/\s+/g, ' ').trim());
}

function readBodyCritical(entry: string): PostedFinding {
  // Nobody has judged what stands under no id.
  const claim = readClaimHead(entry).id ? entry : markUnverified(entry);
  const text = readClaimHead(withoutUnverifiedMark(claim)).title;
  // From `The call fails (src/a.ts:12): Call it twice.` come the title `The call fails`, the file
  // `src/a.ts` and the line `12`. A bracket counts only when a colon and a space or the end
  // follows, so `It (a) fails (b.ts)` keeps `(a)` in its title. Without a match the whole text is
  // the title and the file is empty.
  const [, title = text, file = '', line] =
    /^(.+?) \((?:no file|([^()]+?)(?::(\d+))?)\)(?:: |$)/.exec(text) ?? [];
  // With the prefix in front, the entry reads like an inline remark, and `countCensus` can treat
  // both alike.
  const body = `${SEVERITY_PREFIXES.critical} ${claim}`;
  return { severity: 'Critical', file, title, claim, body, ...(line && { line: Number(line) }) };
}

/**
 * `induced` is left out when fixes are not measured, so a missing number differs from a zero.
 */
export function countCensus(
  findings: readonly PostedFinding[],
  { measuresFixes }: Pick<ReviewPayload, 'measuresFixes'>,
  round: number,
): RoundCensus {
  const remarks = draftedFindingsOf(findings.map(({ file, body }) => ({ path: file, body })));
  const induced = remarks.filter(({ fixInduced }) => fixInduced).length;
  return {
    fresh: remarks.filter(remark => isFreshDraft(remark, round)).length,
    ...(measuresFixes && { induced }),
  };
}

/** Those that the mending of earlier ones has brought. */
export function listInduced(
  findings: readonly PostedFinding[],
): Array<{ file: string; id: string }> {
  return findings.flatMap(({ file, claim }) => {
    const { id, fixInduced } = readClaimHead(claim);
    return id && fixInduced ? [{ file, id }] : [];
  });
}

/**
 * Findings without a ledger id are dropped. Posted ones come before those that wait.
 */
export function toLedgerEntries(
  findings: readonly PostedFinding[],
  { deferred, relocatedEntries }: DeferralSplit,
): LedgerFinding[] {
  const posted = findings.flatMap(finding => {
    const { id } = readClaimHead(finding.claim);
    if (!isLedgerId(id)) return [];
    const isUnverified = finding.severity === 'Critical' && isUnverifiedClaim(finding.claim);
    return [toLedgerFinding({ ...finding, id, isUnverified }, axesOfClaim(finding.claim))];
  });
  const waiting = [...deferred, ...relocatedEntries].flatMap(entry =>
    isLedgerId(entry.id) ? [toLedgerFinding({ ...entry, id: entry.id }, entry)] : [],
  );
  // Masking comes last, so that it covers the titles of posted and waiting findings alike.
  return [...posted, ...waiting].map(it => ({ ...it, title: maskSecrets(it.title, '***') }));
}
