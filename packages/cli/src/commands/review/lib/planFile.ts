/** The plan on the disk. Its time of change tells when the run began, so it is written once. */
import { statSync } from 'node:fs';
import { READ_FILE_CHAR_CAP } from '@tarn-code/core/files/content/readLimits';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { PlanReport } from '../diff/planTypes.ts';
import { isOwnPlan, noteOwnPlan } from './ownPlans.ts';
import { safeTarget } from './reviewPaths.ts';
import { assertPlanPath, assertReviewPlace, isInSession, writeStepFile } from './stepFiles.ts';
import { readPositiveInteger } from './validators.ts';

/** Fails for a file that no capture has written. */
export function readPlan(path: string): PlanReport {
  assertPlanPath(path);
  const text = readRegularText(path);
  const plan = parseJson(text);
  if (!isPlanReport(plan) || (isInSession() && !isOwnPlan(path, text))) {
    throw new Error(`${path} is no plan of a review. Capture the change again.`);
  }
  // The checkout may have been moved since: steps make and remove trees beside what the plan names.
  const { diffPathAbsolute, worktreePath } = plan;
  for (const place of [diffPathAbsolute, worktreePath]) if (place) assertReviewPlace(place);
  return plan;
}

export function writePlan(path: string, report: PlanReport): string {
  const text = stringifyPlanReport(report);
  noteOwnPlan(path, text);
  return writeStepFile(path, text);
}

function isPlanReport(value: unknown): value is PlanReport {
  return (
    isRecord(value) &&
    // They become parts of paths and commands.
    (value['prNumber'] === undefined ||
      readPositiveInteger(`${value['prNumber']}`) !== undefined) &&
    /^(?:[\da-f]{40,64}|null|undefined)$/.test(`${value['mergeBaseSha']}`) &&
    typeof value['diffPathAbsolute'] === 'string' &&
    typeof value['target'] === 'string' &&
    value['target'] === safeTarget(value['target']) &&
    Array.isArray(value['files']) &&
    Array.isArray(value['chunks'])
  );
}

/** Whether a file was written after the change was captured: earlier runs leave theirs. */
export function isOfThisRun(planPath: string, path: string): boolean {
  const [capturedAt, writtenAt] = [planPath, path].map(
    it => statSync(it, { throwIfNoEntry: false })?.mtimeMs,
  );
  return writtenAt !== undefined && writtenAt >= (capturedAt ?? 0) - 1;
}

/** Ranges stand on one line each, since models read the plan, too. */
export function stringifyPlanReport(report: object): string {
  const text = JSON.stringify(report, null, 2);
  return `${text.replace(SMALL_OBJECT, joinLines)}\n`;
}

// A text in JSON holds no real line break, so nothing inside of a text can match.
const SMALL_OBJECT = new RegExp(
  [
    ['"start": \\d+', '"end": \\d+'],
    ['"startLine": \\d+', '"endLine": \\d+'],
    ['(?:"path": "(?:[^"\\\\]|\\\\.)*",\\n *)?"newStart": \\d+', '"newEnd": \\d+'],
  ]
    .map(([first, second]) => `\\{\\n *${first},\\n *${second}\\n *\\}`)
    .join('|'),
  'g',
);

function joinLines(object: string): string {
  return object.replace(/\n */g, ' ');
}

export function warnOnReportSize(path: string, cap: number = READ_FILE_CHAR_CAP): void {
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  if (size <= cap) return;
  writeStderrLine(
    `NOTE: the plan report is ${size} bytes, past what one read_file call returns (~${cap}). Page it with offset/limit until isTruncated is false.`,
  );
}
