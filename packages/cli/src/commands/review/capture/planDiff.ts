/*
 * Plans a review of a diff that is handed over as a file. The path is checked and the file read
 * before the run folder is opened, so a bad name fails early. No tree reader goes along to
 * writeCapture, hence no file is measured for how heavily it was rewritten.
 */
import { basename, resolve } from 'node:path';
import { readRegularFile } from '@tarn-code/core/utils/files/regularFile';
import { fileTarget, findReviewRoot } from '../lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertReadablePath, openRunFolder } from '../lib/stepFiles.ts';
import { type CaptureResult, writeCapture } from './planReport.ts';

/** For a diff that somebody has sent: there is nothing to read but the diff itself. */
export async function runPlanDiff(stepArguments: string[]): Promise<CaptureResult> {
  const [file] = readStepArguments(stepArguments, {}, 1).positionals;
  if (!file) throw new ArgumentError('name the file that holds the diff');
  assertReadablePath(file);
  const diff = readRegularFile(resolve(file));
  const root = findReviewRoot();
  await openRunFolder(root);
  const target = fileTarget('diff', basename(file));
  return writeCapture({ root, diff, facts: { mode: 'diff-only', target } });
}
