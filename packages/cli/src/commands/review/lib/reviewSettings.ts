/** How the user wants his reviews. A repository under review has no say in that. */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { loadSettings } from '../../../config/settings/settingsLoader.ts';

/**
 * Loads the review settings without those of the workspace and keeps only values of the right
 * type. They are loaded anew on each call. When loading fails, a note goes to standard error and
 * the defaults come back, so a broken settings file doesn't stop a review. A missing key means
 * that nothing usable was set.
 */
export interface OperatorReviewSettings {
  attribution: boolean;
  comment: boolean;
  effort?: string;
  severityFloor?: string;
  sandbox?: string;
  reverseAuditRounds?: number;
  approachRounds?: number;
}

export function operatorReviewSettings(): OperatorReviewSettings {
  let review: Readonly<Record<string, unknown>>;
  try {
    const options = { skipWorkspaceSettings: true, skipLoadEnvironment: true };
    review = { ...loadSettings(process.cwd(), options).merged.review };
  } catch (error) {
    const [reason] = getErrorMessage(error).split('\n');
    writeStderrLine(
      `NOTE: review settings could not be loaded (${reason}); this review uses the defaults — attribution on, no auto-posting, no effort or round-cap override. Fix the settings file to restore them.`,
    );
    return { attribution: true, comment: false };
  }
  // Both switches compare strictly: attribution stays on unless it is exactly false, and posting
  // needs exactly true, so the text "true" doesn't turn it on.
  return {
    attribution: review['attribution'] !== false,
    comment: review['comment'] === true,
    ...readTexts(review, ['effort', 'severityFloor', 'sandbox']),
    ...readRounds(review, ['reverseAuditRounds', 'approachRounds']),
  };
}

function readTexts(review: Readonly<Record<string, unknown>>, names: readonly string[]) {
  return Object.fromEntries(
    names.flatMap(name => (typeof review[name] === 'string' ? [[name, review[name]]] : [])),
  );
}

function readRounds(review: Readonly<Record<string, unknown>>, names: readonly string[]) {
  // Accepts 3, but not 0, -1, 2.5 or the text "3", which isInteger refuses without converting it.
  const isRounds = (value: unknown) => Number.isInteger(value) && Number(value) > 0;
  return Object.fromEntries(
    names.flatMap(name => (isRounds(review[name]) ? [[name, review[name]]] : [])),
  );
}
