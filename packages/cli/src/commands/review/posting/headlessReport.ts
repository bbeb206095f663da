/** Reports of reviews that ran without a screen. */
import { lstatSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { findReviewRoot, safeTarget } from '../lib/reviewPaths.ts';
import { writeStepFile } from '../lib/stepFiles.ts';

/** Only while `tarn review run` waits for it. */
export function writeHeadlessReport(target: string, text: string): string | undefined {
  if (!process.env['TARN_REVIEW_RUN_ID']) return undefined;
  const root = findReviewRoot();
  const time = new Date().toISOString().slice(0, 19).replace(/[-:]/g, '').replace('T', '-');
  const path = join(root, REPORTS_FOLDER, `${time}-${safeTarget(target)}.md`);
  rejectSymlinkPath(root, path, 'The folder of reports');
  return writeStepFile(path, text);
}

export const REPORTS_FOLDER = '.tarn/reviews';

/** A repository may bring a link that leads out of it. */
function rejectSymlinkPath(root: string, path: string, label: string): void {
  let current = root;
  for (const part of relative(root, path).split(sep)) {
    current = join(current, part);
    if (lstatSync(current, { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw new Error(`${label} must not traverse a symbolic link.`);
    }
  }
}
