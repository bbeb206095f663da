/** What earlier rounds of a review have found: nothing is posted twice, and nothing open is forgotten. */
import {
  FINDING_OUTCOMES,
  type FINDING_SEVERITIES,
  type Finding,
} from '@tarn-code/core/tools/findings';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { carriedClaimLine, readClaimHead } from '../posting/commentText.ts';
import type { StopSnapshot } from '../posting/composeInputs.ts';
import { birthRound, isLedgerId, LEDGER_MAX_ROUND } from './ledgerIds.ts';

export interface LedgerFinding {
  /**
   * It tells the round of birth, which may not be later than the round of the marker that lists
   * the finding.
   */
  id: string;
  /** Critical or Suggestion. */
  sev: 'C' | 'S';
  file: string;
  /**
   * Without a line `candidateMatches` can't measure a distance and asks for more similar titles
   * instead.
   */
  line?: number;
  title: string;
  /** `fails-closed` or `fails-open`. */
  d?: 'c' | 'f';
  /** `regression` or `new-surface`. */
  b?: 'r' | 'n';
  /** Nobody has proved it yet. */
  u?: 1;
}

/** A finding that was mended, and the round that has seen it. */
export interface LedgerClosure {
  /**
   * From 1 up to the round of the marker.
   */
  r: number;
  id: string;
  f: string;
}

export const LEDGER_MAX_TITLE = 160;
/**
 * A finding with a longer path has it cut, while a closure with a longer path is refused.
 */
export const LEDGER_MAX_FILE = 400;

/**
 * The axes `d`, `b` and `u` are not looked at here. An odd value there does not cost the finding
 * its place, since `normalizeLedgerFinding` drops it.
 */
export function isLedgerFinding(entry: unknown, markerRound: number): entry is LedgerFinding {
  if (!isRecord(entry)) return false;
  const { id, sev, file, title, line } = entry;
  return (
    isBornBy(id, markerRound) &&
    (sev === 'C' || sev === 'S') &&
    typeof file === 'string' &&
    typeof title === 'string' &&
    (line === undefined || Number.isInteger(line))
  );
}

export function isLedgerClosure(entry: unknown, markerRound: number): entry is LedgerClosure {
  if (!isRecord(entry)) return false;
  const { r, id, f } = entry;
  if (!Number.isInteger(r) || Number(r) < 1 || Number(r) > markerRound) return false;
  if (!isBornBy(id, markerRound)) return false;
  if (typeof f !== 'string' || f === '' || f.length > LEDGER_MAX_FILE) return false;
  // A finding must be older than the round that saw it mended: born in round 3, it can be closed
  // in round 4 but not in 3. From `LEDGER_MAX_ROUND` on this order is no longer demanded.
  return Number(r) >= LEDGER_MAX_ROUND || (birthRound(id) ?? 0) < Number(r);
}

function isBornBy(id: unknown, round: number): id is string {
  const birth = isLedgerId(id) ? birthRound(id) : undefined;
  // Ids without a known birth are refused, and so are those from a round that the marker has not
  // reached.
  return birth !== undefined && birth <= Math.min(round, LEDGER_MAX_ROUND);
}

/** Axes that nobody knows are left out: then the finding counts in full. */
export function normalizeLedgerFinding({ d, b, u, ...entry }: LedgerFinding): LedgerFinding {
  // The three axes were taken out of `entry` by the parameter, so they come back only through the
  // checks below.
  return {
    ...entry,
    title: cutText(entry.title, LEDGER_MAX_TITLE),
    file: cutText(entry.file, LEDGER_MAX_FILE),
    ...((d === 'c' || d === 'f') && { d }),
    ...((b === 'r' || b === 'n') && { b }),
    ...(u === 1 && { u }),
  };
}

const DIRECTION_LETTERS = { 'fails-closed': 'c', 'fails-open': 'f' } as const;
const BASELINE_LETTERS = { regression: 'r', 'new-surface': 'n' } as const;

interface PostedFinding extends Pick<LedgerFinding, 'file' | 'id' | 'title'> {
  severity: (typeof FINDING_SEVERITIES)[number];
  line?: number | undefined;
  isUnverified?: boolean;
}

/**
 * Whatever is not Critical is stored as a Suggestion. The result goes through the same normalizing
 * as other entries, which cuts long titles.
 */
export function toLedgerFinding(
  { severity, file, line, id, title, isUnverified }: PostedFinding,
  { direction, baseline }: Pick<Finding, 'direction' | 'baseline'>,
): LedgerFinding {
  return normalizeLedgerFinding({
    id,
    sev: severity === 'Critical' ? 'C' : 'S',
    file,
    ...(line !== undefined && { line }),
    title,
    ...(direction && { d: DIRECTION_LETTERS[direction] }),
    ...(baseline && { b: BASELINE_LETTERS[baseline] }),
    ...(isUnverified && { u: 1 }),
  });
}

export interface DedupCandidate {
  severity: (typeof FINDING_SEVERITIES)[number];
  file: string;
  line?: number | undefined;
  title: string;
}

/** Whether a finding repeats one that stands on the pull request. */
export function candidateMatches(candidate: DedupCandidate, entry: LedgerFinding): boolean {
  // A Critical is not held to repeat a mere Suggestion, or the graver finding would go unposted. A
  // Suggestion may well repeat a Critical.
  if (candidate.severity === 'Critical' && entry.sev !== 'C') return false;
  if (normalizePath(candidate.file) !== normalizePath(entry.file)) return false;
  const [ofCandidate, ofEntry] = [toTokens(candidate.title), toTokens(entry.title)];
  const shared = [...ofCandidate].filter(token => ofEntry.has(token)).length;
  // Shared words divided by all different words of both titles. Titles of 5 and 6 words with 4 in
  // common give 4 / 7, about 0.57: enough for lines close together, too little when a line is
  // missing. The `|| 1` avoids dividing by zero when neither title has a word.
  const similarity = shared / (ofCandidate.size + ofEntry.size - shared || 1);
  // Very short titles can be wholly alike and still say too little, so three common words are
  // needed in any case.
  if (shared < DEDUP_MIN_SHARED_TOKENS) return false;
  if (candidate.line === undefined || entry.line === undefined) {
    return similarity >= DEDUP_LINELESS_SIMILARITY;
  }
  const distance = Math.abs(candidate.line - entry.line);
  return distance <= DEDUP_LINE_TOLERANCE && similarity >= DEDUP_MIN_SIMILARITY;
}

const DEDUP_MIN_SHARED_TOKENS = 3;
const DEDUP_LINE_TOLERANCE = 8;
const DEDUP_MIN_SIMILARITY = 0.5;
const DEDUP_LINELESS_SIMILARITY = 0.7;

/**
 * `.\src\a.ts` and `src/a.ts` become the same path. Upper and lower case stay different.
 */
function normalizePath(path: string): string {
  return path.replaceAll('\\', '/').replace(/^(?:\.\/)+/, '');
}

/** Chinese has no blanks between its words, so each of its characters counts as one. */
function toTokens(title: string): Set<string> {
  // A title without any word gives null from `match`, and a `Set` made from null is empty.
  return new Set(title.toLowerCase().match(/\p{Script=Han}|[\p{L}\p{N}_]+/gu));
}

/**
 * Without a `carriedId`, `fixInduced` is always false, since it is taken over only together with
 * an id.
 */
export interface DraftedRemark {
  file: string;
  carriedId?: string;
  fixInduced: boolean;
}

/** Of several remarks with one id only the first keeps it. */
export function draftedFindingsOf(comments: unknown): DraftedRemark[] {
  const seen = new Set<string>();
  return (Array.isArray(comments) ? comments : []).flatMap((comment: unknown): DraftedRemark[] => {
    const { path, body } = isRecord(comment) ? comment : {};
    const claimLine = typeof body === 'string' ? carriedClaimLine(body) : null;
    // A remark without a claim line is no finding and is not counted.
    if (claimLine === null) return [];
    const { id, fixInduced } = readClaimHead(claimLine);
    // A repeated id is not thrown away with its remark: the remark stays in the list without one,
    // and `isFreshDraft` then counts it as new.
    const carriedId = isLedgerId(id) && !seen.has(id) ? id : undefined;
    if (carriedId) seen.add(carriedId);
    const file = typeof path === 'string' ? path : '';
    if (!carriedId) return [{ file, fixInduced: false }];
    return [{ file, carriedId, fixInduced }];
  });
}

/** Whether a finding is new in this round. */
export function isFreshDraft({ carriedId, fixInduced }: DraftedRemark, round: number): boolean {
  const birth = carriedId === undefined ? undefined : birthRound(carriedId);
  // A remark without an id of the ledger is new by definition. One that a mending has brought is
  // new whatever its id says.
  if (birth === undefined || fixInduced) return true;
  // Once both birth and round have reached the highest number, they no longer show which came
  // first. The finding then counts as an old one.
  const isSaturated = Math.min(birth, round) >= LEDGER_MAX_ROUND;
  return !isSaturated && birth >= round;
}

export interface OpenCritical {
  id: string;
  title?: string;
  file?: string;
  isUnverified?: true;
}

/** Of earlier rounds over local changes. Null when nobody can say what is open. */
export function openLedgerCriticalEntries({ cache }: StopSnapshot): OpenCritical[] | null {
  // No cache means that no earlier round left anything open. This differs from a cache that can't
  // be understood, which gives null.
  if (cache.kind === 'missing') return [];
  const content = cache.kind === 'bytes' ? parseJson(cache.bytes.toString('utf8')) : undefined;
  if (!isRecord(content)) return null;
  const listed = content['findings'] ?? [];
  if (!Array.isArray(listed)) return null;
  const entries = new Map<string, Record<string, unknown>>();
  for (const entry of listed) {
    // One malformed entry or repeated id makes the whole answer null. Skipping it could hide a
    // Critical that is still open.
    if (!isRecord(entry) || !isCacheEntry(entry) || entries.has(String(entry['id']))) return null;
    entries.set(String(entry['id']), entry);
  }
  return [...entries].flatMap(([id, { severity, status, title, file, u }]) => {
    // Suggestions and settled findings are dropped only now, after each entry has passed the
    // check.
    if (severity !== 'Critical' || status !== 'open') return [];
    const shown = typeof title === 'string' ? title.trim() : '';
    return [
      {
        id,
        ...(shown && { title: shown }),
        ...(typeof file === 'string' && file && { file }),
        ...(u === 1 && { isUnverified: true as const }),
      },
    ];
  });
}

function isCacheEntry({ id, severity, status }: Record<string, unknown>): boolean {
  return (
    typeof id === 'string' &&
    id !== '' &&
    (severity === 'Critical' || severity === 'Suggestion') &&
    FINDING_OUTCOMES.some(outcome => outcome === status)
  );
}
