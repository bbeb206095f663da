import { ArgumentError, PLACE_OPTIONS, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath, writeStepFile } from '../lib/stepFiles.ts';
import { openPlatform } from '../platforms/platform.ts';
import { readPlace } from '../platforms/pullRequestPlace.ts';

/** The diff as the platform has it, byte for byte. */
export async function runFetchDiff(stepArguments: string[]) {
  const { values, positionals } = readStepArguments(stepArguments, PLACE_OPTIONS, 1);
  const { number, ownerRepo, host } = readPlace(values, positionals[0]);
  if (values.out === undefined) throw new ArgumentError('--out must name a file path');
  assertWritableOutPath(values.out);
  const platform = await openPlatform(host);
  platform.ensureAuthenticated();
  const diff = platform.fetchDiff(number, ownerRepo).replace(/(?<!\n)\n+$/, '');
  const content = Buffer.from(diff === '' ? '' : `${diff}\n`, 'latin1');
  return {
    diffPath: writeStepFile(values.out, content),
    lines: diff === '' ? 0 : diff.split('\n').length,
    chars: diff.length,
  };
}
