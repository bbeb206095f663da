/*
 * Fetches the diff of a pull request from its platform, drops closed sections, writes the rest to
 * the path given by --out, and returns that path with its size.
 */
import { createDenialCheck } from '../lib/deniedFiles.ts';
import { findReviewRoot } from '../lib/reviewPaths.ts';
import { ArgumentError, PLACE_OPTIONS, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath, writeStepFile } from '../lib/stepFiles.ts';
import { openPlatform } from '../platforms/platform.ts';
import { readPlace } from '../platforms/pullRequestPlace.ts';
import { dropClosedSections, tellNotSeen } from './localFiles.ts';

/** The diff as the platform has it, byte for byte, without files that a rule closes. */
export async function runFetchDiff(stepArguments: string[]) {
  const { values, positionals } = readStepArguments(stepArguments, PLACE_OPTIONS, 1);
  const { number, ownerRepo, host } = readPlace(values, positionals[0]);
  if (values.out === undefined) throw new ArgumentError('--out must name a file path');
  assertWritableOutPath(values.out);
  const platform = await openPlatform(host);
  platform.ensureAuthenticated();
  const diff = platform.fetchDiff(number, ownerRepo).replace(/(?<!\n)\n+$/, '');
  // Latin-1 maps each byte to one character and back, so text in any encoding survives. A diff
  // that is not empty ends in exactly one line break.
  const whole = Buffer.from(diff === '' ? '' : `${diff}\n`, 'latin1');
  const root = findReviewRoot();
  const { open, notSeen } = dropClosedSections(root, whole, await createDenialCheck(root));
  tellNotSeen(notSeen);
  // Without its last line break, "a\nb\n" counts as 2 lines and not 3. The characters counted are
  // bytes.
  const text = open.toString('latin1').replace(/\n$/, '');
  return {
    diffPath: writeStepFile(values.out, open),
    lines: text === '' ? 0 : text.split('\n').length,
    chars: text.length,
  };
}
