/*
 * Goes through a command line step by step and resolves its words and redirect targets against the
 * folders where each command may run, until one leads to another computer. Substitutions and lines
 * fed to shells get the same check, one level deeper.
 */
import { posix } from 'node:path';
import { createGlobMatcher } from '../../utils/globs/globMatcher.ts';
import { leadsToOtherComputer } from '../../utils/paths/otherComputers.ts';
import { readLineSteps } from './lineSteps.ts';
import { readWords, resolvePath } from './lineWords.ts';

/** Whether a line names a file of another computer, for whatever. */
export function reachesOtherComputer(line: string, directory = process.cwd(), depth = 0): boolean {
  // Nested deeper, nothing is known to read only.
  if (!/[\\/]/.test(line) || depth > MAX_DEPTH) return false;
  // A path may also stand behind `=` or a short option, as in `--file=/net/h/a` and `-I/net/h`. An
  // empty rest is left out, as it would resolve to the folder itself.
  const isElsewhere = (word: string, folder: string) =>
    [word, word.replace(/^[^=]*=/, ''), word.replace(/^-\w/, '')].some(
      it => it !== '' && leadsToOtherComputer(readPattern(resolvePath(it, folder)), directory),
    );
  const steps = readLineSteps(line, { folders: [directory], isUnknown: false });
  // Stepped by hand, since `for…of` would drop the returned `fedLines`.
  let next = steps.next();
  for (; !next.done; next = steps.next()) {
    const { words, command, place, possible, substitutions } = next.value;
    const targets = command.redirects.flatMap(({ operator, target }) =>
      target === undefined || operator.startsWith('<<') ? [] : readWords(target, possible),
    );
    if ([...words, ...targets].some(word => place.folders.some(it => isElsewhere(word, it)))) {
      return true;
    }
    if (substitutions.some(it => reachesOtherComputer(it, directory, depth + 1))) return true;
  }
  return next.value.fedLines.some(it => reachesOtherComputer(it, directory, depth + 1));
}

const MAX_DEPTH = 8;

/** `/n?t/a` is `/net/a`. */
function readPattern(path: string): string {
  // Needs a wildcard in the first folder and a slash behind it: `/n?t/a` gives `n?t` and `/a`,
  // while `/n*` stays as it is.
  const [, top = '', rest = ''] =
    /^\/+([^/*?[]*[*?[][^/]*)(\/.*)$/s.exec(posix.normalize(path)) ?? [];
  // Without its quotes, a set may look like another one.
  const pattern = top.replace(/\[(?<=^[^[]*\[).*\]/s, '*');
  return top && createGlobMatcher(pattern)('net') ? `/net${rest}` : path;
}
