/** The findings of a review as one sorted list. Steps and runs without a screen go by it. */
import {
  compressFindingSummary,
  FINDING_CONFIDENCES,
  FINDING_OUTCOMES,
  FINDING_SEVERITIES,
  type Finding,
} from '@tarn-code/core/tools/findings';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { ArgumentError } from '../lib/stepArguments.ts';

export interface FindingLocation {
  file: string;
  /** In the file after the change. */
  line?: number;
  /** The code that stands there. */
  anchor?: string;
}

export interface ReviewFinding
  extends Pick<
    Finding,
    | 'severity'
    | 'source'
    | 'summary'
    | 'shortSummary'
    | 'failureScenario'
    | 'direction'
    | 'baseline'
  > {
  /**
   * It breaks the last ties when sorting, and requests for anchors are named after it.
   */
  id: string;
  /**
   * Always present here, although it is optional in the type it comes from.
   */
  confidence: NonNullable<Finding['confidence']>;
  /** The first one is where it is shown. */
  locations: FindingLocation[];
  outcome?: NonNullable<Finding['outcome']>;
  note?: string;
  /** It was no Critical any more when this test turned out to fail without the change, too. */
  heldByMeasurement?: { file: string };
  /** Under which ids reviewers have reported it. */
  reportedAs?: string[];
}

/**
 * `byOutcome` is there exactly when `outcomesRecorded` is true. `held` counts the findings that
 * carry a measurement, whatever their severity is now.
 */
export interface FindingsReport {
  findings: ReviewFinding[];
  counts: {
    total: number;
    bySeverity: Record<string, number>;
    byConfidence: Record<string, number>;
    held: number;
    byOutcome?: Record<string, number>;
  };
  outcomesRecorded: boolean;
}

/** The same findings always give the same report. */
export function buildReport(given: readonly ReviewFinding[]): FindingsReport {
  const findings = sortFindings(given);
  // One finding without an outcome is enough to make this false. The length is asked first because
  // `every` is true for an empty list.
  const outcomesRecorded = findings.length > 0 && findings.every(({ outcome }) => outcome);
  return {
    findings,
    counts: {
      total: findings.length,
      bySeverity: count(FINDING_SEVERITIES, findings, 'severity'),
      byConfidence: count(FINDING_CONFIDENCES, findings, 'confidence'),
      held: findings.filter(({ heldByMeasurement }) => heldByMeasurement).length,
      ...(outcomesRecorded && { byOutcome: count(FINDING_OUTCOMES, findings, 'outcome') }),
    },
    outcomesRecorded,
  };
}

/**
 * Each known value gets a key even if nothing has it, so two Criticals alone give 2 for Critical
 * and 0 for Suggestion.
 */
function count(
  values: readonly string[],
  findings: readonly ReviewFinding[],
  field: 'severity' | 'confidence' | 'outcome',
): Record<string, number> {
  return Object.fromEntries(
    values.map(value => [value, findings.filter(finding => finding[field] === value).length]),
  );
}

/**
 * The order of the constant lists is the ranking of severity and confidence. After that come file
 * and line of the first location, where a missing one sorts first as an empty name or 0, and
 * lastly the id. The given list is not changed.
 */
export function sortFindings(findings: readonly ReviewFinding[]): ReviewFinding[] {
  return findings.toSorted((one, other) => {
    const [here, there] = [one.locations[0], other.locations[0]];
    return (
      FINDING_SEVERITIES.indexOf(one.severity) - FINDING_SEVERITIES.indexOf(other.severity) ||
      FINDING_CONFIDENCES.indexOf(one.confidence) - FINDING_CONFIDENCES.indexOf(other.confidence) ||
      compareText(here?.file ?? '', there?.file ?? '') ||
      (here?.line ?? 0) - (there?.line ?? 0) ||
      compareText(one.id, other.id)
    );
  });
}

/**
 * Compares plain character codes and not by language, so the order does not depend on the settings
 * of the machine.
 */
function compareText(one: string, other: string): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}

/** One line for each finding. */
export function renderFindings({ findings }: Pick<FindingsReport, 'findings'>): string[] {
  return findings.map(finding => {
    const { severity, direction, baseline, locations, shortSummary, confidence, outcome } = finding;
    const axes = [direction, baseline].map(axis => (axis ? ` [${axis}]` : '')).join('');
    const [first, ...more] = locations;
    const line = first?.line === undefined ? '' : `:${first.line}`;
    const place = first ? `${first.file}${line}` : '(no location)';
    const others = more.length > 0 ? ` (+${more.length} more)` : '';
    const low = confidence === 'low' ? ' [low confidence]' : '';
    const end = outcome ? ` [${outcome}]` : '';
    // A full line looks like `Critical [fails-open] [regression] — src/a.ts:12 (+1 more) — short
    // text [low confidence]`, with the outcome in brackets at the end once there is one.
    return `${severity}${axes} — ${place}${others} — ${shortSummary}${low}${end}`;
  });
}

interface HeldFinding {
  id: string;
  file: string;
}

/** A test that fails without the change as well proves nothing against it. */
export function holdCriticalsFailingOnBase(
  given: readonly ReviewFinding[],
  sharedFiles: readonly string[],
): { findings: ReviewFinding[]; held: HeldFinding[]; readjudicated: HeldFinding[] } {
  // `held` lists what is lowered in this call, `readjudicated` what was lowered before for the
  // same file and has been raised again.
  const [held, readjudicated]: [HeldFinding[], HeldFinding[]] = [[], []];
  const findings = given.map((finding): ReviewFinding => {
    if (finding.severity !== 'Critical') return finding;
    const text = `${finding.summary}\n${finding.failureScenario}`;
    // The first shared file that the summary or the scenario names decides. An empty name is
    // skipped because it would be found in any text.
    const file = sharedFiles.find(it => it !== '' && namesPath(text, it));
    if (file === undefined) return finding;
    // The finding already carries this measurement and is Critical nonetheless, so somebody has
    // insisted on it and it is left alone. A measurement for another file does not protect it.
    if (finding.heldByMeasurement?.file === file) {
      readjudicated.push({ id: finding.id, file });
      return finding;
    }
    held.push({ id: finding.id, file });
    // A copy is changed, not the given finding. The severity drops, so a list sorted before this
    // call may no longer be in order.
    return {
      ...finding,
      severity: 'Suggestion',
      heldByMeasurement: { file },
      failureScenario: `${finding.failureScenario}\n\nHeld back from Critical by measurement: \`test-delta\` reran the failing test command on the merge base and ${file} failed there too, so this is not a passing test the PR turns red. If the PR makes an already-red test fail for a NEW reason, say which test, quote both sides, and file it at Critical again: a finding that already carries this measurement and is raised anyway is left where you put it.`,
    };
  });
  return { findings, held, readjudicated };
}

/** `src/a.ts` stands in "see src/a.ts.", but not in "lib/src/a.ts" or "src/a.tsx". */
export function namesPath(text: string, path: string): boolean {
  // All occurrences are tried, since the first may belong to a longer path: in "lib/src/a.ts and
  // src/a.ts" the first is refused for the slash before it, and the second counts.
  for (let at = text.indexOf(path); at >= 0; at = text.indexOf(path, at + 1)) {
    // Two places before the path are taken because a letter outside the basic range of Unicode
    // fills two. One alone would be half a letter and match nothing.
    const [before, after] = [text.slice(Math.max(0, at - 2), at), text.slice(at + path.length)];
    // A dot after the path ends a sentence unless a letter or digit follows, so `src/a.ts` is not
    // found in "src/a.ts.snap".
    if (!/[\p{L}\p{N}._/-]$/u.test(before) && !/^(?:[\p{L}\p{N}_-]|\.[\p{L}\p{N}])/u.test(after)) {
      return true;
    }
  }
  return false;
}

/** The test files that fail on the merge base, from the root of the repository. */
export function sharedFailingFilesOf(report: unknown): {
  shared: string[];
  unidentifiable: string[];
} {
  const listed = readMember(report, 'entries');
  const [shared, unidentifiable, netNew]: [string[], string[], Set<string>] = [[], [], new Set()];
  for (const entry of Array.isArray(listed) ? listed : []) {
    const workspace = WORKSPACE.exec(readText(entry, 'command') ?? '');
    // The first group holds a folder written in quotes, the second one without.
    const folder = workspace?.[1] ?? workspace?.[2];
    for (const file of readTexts(entry, 'shared')) {
      const path = qualify(file, folder);
      // Files that can't be placed in the repository are handed back under their own names instead
      // of being guessed at.
      if (path === undefined) unidentifiable.push(file);
      else shared.push(path);
    }
    // Gathered over all entries before anything is filtered, since a file may be shared in one
    // command and new in another.
    for (const file of readTexts(entry, 'netNew')) netNew.add(qualify(file, folder) ?? '');
  }
  // New in one entry outweighs shared in another: such a file does not excuse a failure.
  return { shared: [...new Set(shared)].filter(file => !netNew.has(file)), unidentifiable };
}

// Matches `npm test --workspace packages/app`.
const WORKSPACE = / --workspace (?:'([^']+)'|(\S+))/;

/** Runners name files from the package in which they run; `app::a.test.ts` belongs to a project of one. */
function qualify(file: string, folder: string | undefined): string | undefined {
  if (file.includes('::') || file.startsWith('../')) return undefined;
  // With the folder `packages/app`, `src/a.test.ts` becomes `packages/app/src/a.test.ts`. A path
  // that already starts with the folder is not given it twice.
  return folder === undefined || file.startsWith(`${folder}/`) ? file : `${folder}/${file}`;
}

function readTexts(entry: unknown, name: string): string[] {
  const list = readMember(entry, name);
  // Entries that are not texts are skipped without an error, and a missing list counts as empty.
  return Array.isArray(list) ? list.filter(it => typeof it === 'string' && it !== '') : [];
}

export interface AnchorRequest {
  id: string;
  path: string;
  anchor: string;
  line?: number;
}

/** What can stand as a remark on a line. */
export function isPostable({ severity, confidence }: ReviewFinding): boolean {
  // A Critical can be posted even with low confidence; a Suggestion can't.
  return severity === 'Critical' || (severity === 'Suggestion' && confidence !== 'low');
}

/** One for each place of a finding that names its code, in their order. */
export function anchorRequestsFor(findings: readonly ReviewFinding[]): AnchorRequest[] {
  // All ids are entered beforehand, also those of findings that can't be posted, so that a
  // numbered request can't take the name of a finding further down the list.
  const owners = new Map(findings.map(({ id }) => [id, id]));
  return findings.filter(isPostable).flatMap(({ id, locations }) => {
    const anchored = locations.filter(({ anchor }) => anchor !== undefined);
    return anchored.map(({ file, anchor = '', line }, index) => {
      // Only places with an anchor are numbered. A finding `x` with two of them asks for `x-1` and
      // `x-2`, and with one just for `x`. If another finding is itself called `x-1`, this throws.
      const requestId = anchored.length > 1 ? `${id}-${index + 1}` : id;
      const owner = owners.get(requestId);
      if (owner !== undefined && owner !== id) {
        throw new Error(
          `findings: anchor request id "${requestId}" is produced twice — findings "${owner}" and "${id}" both claim it; rename one of the findings`,
        );
      }
      owners.set(requestId, id);
      return { id: requestId, path: file, anchor, ...(line !== undefined && { line }) };
    });
  });
}

/**
 * The counterpart to `anchorRequestsFor`: how many places of a finding can't be looked up by their
 * code. Of three places with one anchor, `count` is 2 and `anchored` 1. Findings with an anchor
 * everywhere, or with no place at all, are left out.
 */
export function anchorlessLocationsFor(findings: readonly ReviewFinding[]) {
  return findings.filter(isPostable).flatMap(({ id, locations }) => {
    const anchored = locations.filter(({ anchor }) => anchor !== undefined).length;
    const missing = locations.length - anchored;
    return missing > 0 ? [{ id, count: missing, anchored }] : [];
  });
}

export interface FindingOutcome {
  id: string;
  outcome: (typeof FINDING_OUTCOMES)[number];
  /**
   * Required when the outcome is `skipped`.
   */
  note?: string;
}

/**
 * Stops at the first faulty entry, so no part of a bad list is returned.
 */
export function validateOutcomes(raw: unknown): FindingOutcome[] {
  if (!Array.isArray(raw)) {
    throw new ArgumentError('Outcomes must be a JSON array of {id, outcome} entries.');
  }
  return raw.map((entry: unknown, index) => {
    if (!isRecord(entry)) {
      throw new ArgumentError(
        `Outcome at index ${index} is ${JSON.stringify(entry)}, not an object.`,
      );
    }
    const id = readText(entry, 'id');
    if (!id) throw new ArgumentError(`Outcome at index ${index} is missing a string "id".`);
    const outcome = FINDING_OUTCOMES.find(it => it === entry['outcome']);
    // Trimmed before the check below, so a note of blanks does not pass as a reason.
    const note = readText(entry, 'note')?.trim();
    if (!outcome) {
      const known = FINDING_OUTCOMES.map(it => JSON.stringify(it)).join(', ');
      throw new ArgumentError(
        `Outcome for ${JSON.stringify(id)} is ${JSON.stringify(entry['outcome'])}; expected one of ${known}.`,
      );
    }
    if (outcome === 'skipped' && !note) {
      throw new ArgumentError(
        `Outcome for ${JSON.stringify(id)} is "skipped" with no note — the reader is owed the reason for work not done.`,
      );
    }
    return { id, outcome, ...(note && { note }) };
  });
}

export function shortenSummary(summary: string, given: string | undefined): string {
  // `||` and not `??`, because a blank short text must also give way to the full summary. Either
  // one goes through the same shortening.
  return compressFindingSummary(given?.trim() || summary);
}
