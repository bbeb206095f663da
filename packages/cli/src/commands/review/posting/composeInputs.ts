/** What a review is composed from. Models have drafted it, so what doesn't fit is sent back, not guessed at. */
import { readFileSync } from 'node:fs';
import {
  FINDING_BASELINES,
  FINDING_DIRECTIONS,
  FINDING_SOURCES,
  type Finding,
} from '@tarn-code/core/tools/findings';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { PlanReport } from '../diff/planTypes.ts';
import { type FindingOutcome, validateOutcomes } from '../findings/findingsReport.ts';
import { ArgumentError } from '../lib/stepArguments.ts';
import { MAX_PATH_LENGTH } from '../lib/validators.ts';
import type { PlatformPlace } from '../platforms/pullRequestPlace.ts';
import { SEVERITY_PREFIXES, severityOf, stripTrailingFooter } from './commentText.ts';
import { rendersAsNothing } from './markdownLines.ts';

/** A remark on one line. */
export interface DraftedComment {
  path: string;
  line: number;
  /** Begins with its severity. */
  body: string;
}

/** `payload.json`, from which everything else follows. */
export interface ReviewPayload {
  comments: DraftedComment[];
  /**
   * Still unchecked here; `readReviewState` refuses what doesn't fit.
   */
  state: Record<string, unknown>;
  /** Whether it is known which findings the mending of earlier ones has brought. */
  measuresFixes: boolean;
}

/**
 * Reads the file twice. The first pass checks the comments and explains what is wrong with them,
 * the second takes the remaining members.
 */
export function readPayload(path: string, runId: string): ReviewPayload {
  const comments = readDraftedComments(path);
  const payload: unknown = JSON.parse(readRegularText(path));
  // A bare array gets through `readDraftedComments` but has no `runId`, so it is turned away here.
  if (readMember(payload, 'runId') !== runId) {
    throw new Error('the findings belong to another capture. Call `findings` for this one.');
  }
  const state = readMember(payload, 'state');
  // A missing or malformed state becomes an empty one, and only a literal `true` counts as
  // measured.
  return {
    comments,
    state: isRecord(state) ? state : {},
    measuresFixes: readMember(payload, 'measuresFixes') === true,
  };
}

/**
 * Takes either a bare array or an object with `comments`. Each failure names the file, since the
 * message goes back to whoever drafted it.
 */
function readDraftedComments(path: string): DraftedComment[] {
  let text: string;
  try {
    text = readRegularText(path);
  } catch (error) {
    throw new Error(
      `compose-review: cannot read the comments file ${path}: ${getErrorMessage(error)}. Pass the drafted inline comments — the same array the review payload will carry — or a file containing [] when nothing anchors inline.`,
    );
  }
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch (error) {
    throw new Error(
      `compose-review: the comments file ${path} is not JSON: ${getErrorMessage(error)}`,
    );
  }
  const comments = Array.isArray(parsed) ? parsed : readMember(parsed, 'comments');
  if (!Array.isArray(comments)) {
    throw new Error(
      `compose-review: the comments file ${path} must be a JSON array of comment objects, or a review payload with a \`comments\` array.`,
    );
  }
  // A body that is missing or no text counts as unmarked. All positions are collected before the
  // error is thrown, counted from 0: if only the first of three comments has a prefix, the message
  // names `comments[1, 2]`.
  const unmarked = comments.flatMap((comment: unknown, index) =>
    severityOf(readText(comment, 'body') ?? '') === null ? [index] : [],
  );
  if (unmarked.length > 0) {
    const { critical, suggestion } = SEVERITY_PREFIXES;
    throw new Error(
      `compose-review: comments[${unmarked.join(', ')}] in ${path} open with neither ${critical} nor ${suggestion}. Every inline comment is a finding and carries its severity first — an unmarked body would be counted as neither, and a blocker that weighs nothing approves the review it should block. Fix the draft, not the counts.`,
    );
  }
  return comments;
}

export interface ReviewState {
  /**
   * When it is absent, `criticalFloorKind` works with `auto`.
   */
  severityFloor?: string;
  /** What others have said about the change could not be read. */
  contextUnavailable: boolean;
  /** Criticals that belong to no line. */
  bodyCriticals: string[];
  /** What nobody could decide. */
  cannotTell: string[];
  deferred: DeferredEntry[];
  /** What has become of findings of earlier rounds. */
  outcomes: FindingOutcome[];
}

/**
 * Unknown keys are refused instead of ignored, so a misspelled `bodyCritical` can't make a blocker
 * disappear unnoticed.
 */
export function readReviewState(state: Record<string, unknown>): ReviewState {
  const unknown = Object.keys(state).filter(key => !STATE_KEYS.has(key));
  if (unknown.length > 0) {
    throw new ArgumentError(
      `\`state\` has no ${unknown.join(', ')}; it takes ${[...STATE_KEYS].join(', ')}`,
    );
  }
  // The default stands in for a missing value only; null is no boolean and is refused below.
  const { severityFloor, contextUnavailable = false, deferred, outcomes } = state;
  if (typeof contextUnavailable !== 'boolean') {
    throw new ArgumentError(
      `contextUnavailable must be true or false, got ${JSON.stringify(contextUnavailable)}`,
    );
  }
  return {
    ...(typeof severityFloor === 'string' && { severityFloor }),
    contextUnavailable,
    bodyCriticals: ingestBodyCriticals(state['bodyCriticals']),
    cannotTell: ingestEntryList(state['cannotTell'], 'cannotTell'),
    deferred: readDeferred(deferred),
    outcomes: validateOutcomes(outcomes ?? []),
  };
}

/**
 * A new member of the state has to be added here as well as to the reader, or payloads that carry
 * it are refused.
 */
const STATE_KEYS: ReadonlySet<string> = new Set([
  'severityFloor',
  'contextUnavailable',
  'bodyCriticals',
  'cannotTell',
  'deferred',
  'outcomes',
]);

/**
 * An entry that shows nothing would still go on as a Critical, and the reader would see no reason
 * for it.
 */
function ingestBodyCriticals(value: unknown): string[] {
  const entries = ingestEntryList(value, 'bodyCriticals');
  if (entries.some(rendersAsNothing)) {
    throw new ArgumentError(
      "compose-review: a body Critical renders as nothing (marker-only, empty comment, or otherwise invisible) — redraft it with the finding's description",
    );
  }
  return entries;
}

/** Each entry becomes one line. */
function ingestEntryList(value: unknown, field: 'bodyCriticals' | 'cannotTell'): string[] {
  // Null and a missing field both mean an empty list.
  const entries = value ?? [];
  if (!Array.isArray(entries) || entries.some(entry => typeof entry !== 'string')) {
    throw new ArgumentError(`${field} must be a list of texts, got ${JSON.stringify(value)}`);
  }
  return entries.map((entry: string) => {
    const lines = entry.split(/\r\n|\r|\n/);
    // A fence works only at the start of a line, so it would break once the lines are joined.
    // Three or more backticks or tildes count, indented or not.
    if (lines.some(line => /^\s*(?:`{3,}|~{3,})/.test(line))) {
      const what = field === 'bodyCriticals' ? 'a body Critical' : 'a cannot-tell entry';
      throw new ArgumentError(
        `compose-review: ${what} quotes a code fence its one-line render cannot carry — redraft it quoting the code inline or indented instead`,
      );
    }
    // Line breaks and runs of blanks become one blank before the footer is looked for: `Leak`, a
    // break and `  in  loop` give `Leak in loop`.
    return stripTrailingFooter(lines.join(' ').replace(/\s+/g, ' ').trim());
  });
}

/** What is worth a change, but not now. */
export interface DeferredEntry {
  id?: string;
  file: string;
  /**
   * Without it the entry is about the whole file, and only the path is shown.
   */
  line?: number;
  /** How many more places there are. */
  locations?: number;
  severity: 'Critical' | 'Suggestion';
  direction?: NonNullable<Finding['direction']>;
  baseline?: NonNullable<Finding['baseline']>;
  source: NonNullable<Finding['source']>;
  title: string;
}

/**
 * Strict about what an entry can't do without, a title and a file, and lenient about the rest,
 * which is left out or replaced by a default.
 */
function readDeferred(value: unknown): DeferredEntry[] {
  const entries = value ?? [];
  if (!Array.isArray(entries)) {
    throw new ArgumentError(`deferred must be a list, got ${JSON.stringify(value)}`);
  }
  return entries.map((entry: unknown, index) => {
    // `summary` stands in only when `title` is missing; a blank title is not replaced and is
    // refused below.
    const title = (readText(entry, 'title') ?? readText(entry, 'summary'))?.trim();
    const file = readText(entry, 'file');
    if (!title || file === undefined || file.length > MAX_PATH_LENGTH) {
      throw new ArgumentError(`deferred[${index}] needs a \`file\` and a \`title\``);
    }
    // Only safe integers are taken over below. A line given as the text `"12"` is dropped, and the
    // entry keeps its file.
    const [id, line, locations] = ['id', 'line', 'locations'].map(key => readMember(entry, key));
    // Looking the value up in the list gives it its narrow type; an unknown one becomes undefined
    // and is left out.
    const direction = FINDING_DIRECTIONS.find(it => it === readMember(entry, 'direction'));
    const baseline = FINDING_BASELINES.find(it => it === readMember(entry, 'baseline'));
    // The severity has to be exactly `Critical`, anything else is a suggestion. An unknown source
    // becomes `review`.
    return {
      ...(typeof id === 'string' && { id }),
      file,
      ...(Number.isSafeInteger(line) && { line: Number(line) }),
      ...(Number.isSafeInteger(locations) && { locations: Number(locations) }),
      severity: readMember(entry, 'severity') === 'Critical' ? 'Critical' : 'Suggestion',
      ...(direction && { direction }),
      ...(baseline && { baseline }),
      source: FINDING_SOURCES.find(it => it === readMember(entry, 'source')) ?? 'review',
      title,
    };
  });
}

/** What was known when a review ended because there was nothing to look at. */
export interface StopSnapshot {
  cache: { kind: 'no-path' | 'missing' | 'unreadable' } | { kind: 'bytes'; bytes: Buffer };
}

/**
 * Failing to read the cache is a result here and no error: a file that doesn't exist is `missing`,
 * any other failure, such as a denied permission, is `unreadable`. An empty file still counts as
 * `bytes`.
 */
export function readStopSnapshot({ cachePath }: Pick<PlanReport, 'cachePath'>): StopSnapshot {
  if (!cachePath) return { cache: { kind: 'no-path' } };
  try {
    return { cache: { kind: 'bytes', bytes: readFileSync(cachePath) } };
  } catch (error) {
    return { cache: { kind: hasErrorCode(error, 'ENOENT') ? 'missing' : 'unreadable' } };
  }
}

/** Null for a review of no pull request. */
export function planPrIdentity({
  prNumber,
  ownerRepo,
  host,
}: Pick<PlanReport, 'prNumber' | 'ownerRepo' | 'host'>): PlatformPlace | null {
  if (prNumber === undefined || !ownerRepo) return null;
  // An empty host is left out, not passed on, because `linkifyCommentRefs` falls back to another
  // host only when the member is absent.
  return { number: prNumber, ownerRepo, ...(host && { host }) };
}
