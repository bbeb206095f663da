/*
 * Turns the raw text of a review request into parsed arguments, writes them as indented JSON to a
 * file and returns the same text. The raw text comes from one positional argument or from standard
 * input, and a wrong mix of the two is refused before anything is read. The repository root found
 * on the way serves the remembered effort, the run folder and the default file name. The run
 * folder is opened before the file is written.
 */
import { fstatSync, readFileSync, statSync } from 'node:fs';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getSkillArgsPath } from '@tarn-code/core/skills/skillArgsFile';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { bundleStalenessNotice } from './lib/bundleStaleness.ts';
import { lastReviewEffortPath } from './lib/effortMemory.ts';
import {
  nameTarget,
  parseReviewArgsWithMemory,
  reviewDefaultsFromSettings,
} from './lib/reviewArguments.ts';
import { findReviewRoot, tmpFile } from './lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from './lib/stepArguments.ts';
import {
  assertWritableOutPath,
  isWrittenInCommand,
  openRunFolder,
  writeStepFile,
} from './lib/stepFiles.ts';

/** The first step of each review: it gives the arguments of the run. */
export async function runParseArgs(stepArguments: string[]): Promise<string> {
  const { values, positionals } = readStepArguments(
    stepArguments,
    { stdin: { type: 'boolean' }, out: { type: 'string' } },
    Number.POSITIVE_INFINITY,
  );
  const [raw, ...extra] = positionals;
  if (raw !== undefined && values.stdin) {
    throw new ArgumentError(
      'parse-args: pass the raw string either as the positional argument or on --stdin, not both',
    );
  }
  // For `-- a b`, raw is `a` and extra is `["b"]`, so the request was split and parsing `a` alone
  // would lose the rest.
  if (extra.length > 0) {
    throw new ArgumentError(
      `parse-args: unexpected extra argument(s) ${JSON.stringify(extra)} — a raw string that begins with a flag must be passed via --stdin, not after --`,
    );
  }
  if (values.out !== undefined) assertWritableOutPath(values.out);
  const typed = values.stdin ? readInput() : (raw ?? '');

  const notice = bundleStalenessNotice(process.argv[1]);
  if (notice) writeStderrLine(notice);
  const root = findReviewRoot();
  const effortPath = lastReviewEffortPath(root);
  const parsed = parseReviewArgsWithMemory(typed, reviewDefaultsFromSettings(), effortPath);
  const text = JSON.stringify(parsed, null, 2);
  await openRunFolder(root);
  writeStepFile(values.out ?? tmpFile(nameTarget(parsed.target), 'args.json', root), text);
  return text;
}

function readInput(): string {
  const sessionId = process.env['TARN_CODE_SESSION_ID'];
  // With a session id, one of the two checks must hold; without one, standard input is read as it
  // is.
  if (sessionId && !isWrittenInCommand() && !isArgsFile(sessionId)) {
    throw new ArgumentError('parse-args: --stdin reads no file but the args file of this session');
  }
  // Only one final line break goes: `a\n\n` becomes `a\n`.
  return readFileSync(0, 'utf8').replace(/\r?\n$/, '');
}

function isArgsFile(sessionId: string): boolean {
  const input = fstatSync(0);
  const session = {
    getSessionId: () => sessionId,
    getSessionRuntimeBaseDir: () => Storage.getRuntimeBaseDir(),
  };
  const own = statSync(getSkillArgsPath(session, 'review'), { throwIfNoEntry: false });
  // Inode and device together identify the file behind descriptor 0, whatever path opened it. A
  // missing args file gives false.
  return own?.ino === input.ino && own.dev === input.dev;
}
