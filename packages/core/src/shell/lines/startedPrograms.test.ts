/*
 * Checks which programs are read from a line, in which order and in which folders, by comparing
 * one text per line.
 */
import { expect, test } from 'vitest';
import { UNKNOWN_TEXT } from './lineWords.ts';
import { readStartedPrograms } from './startedPrograms.ts';

/** Each program with the folders in which it may run; `?` is what the text does not tell. */
function read(line: string): string {
  return readStartedPrograms(line, '/w')
    .map(({ words, place }) => {
      const folders = [...place.folders, ...(place.isUnknown ? ['?'] : [])];
      return `${words.join(' ')} (${folders.join(' ')})`.replaceAll(UNKNOWN_TEXT, '?');
    })
    .join(', ');
}

// In `cd src && make; ls`, `&&` ties `make` to `/w/src`, but behind `;` the `cd` may have failed,
// so `ls` gets both folders, the new one first. `ssh host make` stays one program, since its
// `make` starts on the other computer.
test.each([
  ['A=1 timeout -k 5 60 sudo -u me git log', 'git log (/w)'],
  ['cd src && make; ls', 'cd src (/w), make (/w/src), ls (/w/src /w)'],
  ['sudo --chdir=src env -C lib make', 'make (/w/src/lib)'],
  ['cd $X && make', 'cd ? (/w), make (/w ?)'],
  ['X=--hard; Y="a b"; git reset $X "$Y" $Y', 'git reset --hard a b a b (/w)'],
  ['for f in a b; do rm $f; done', 'for f in a b (/w), rm a b (/w)'],
  ['bash -c "cd src && make"', 'cd src (/w), make (/w/src)'],
  ['echo $(cd src; pwd)', 'cd src (/w), pwd (/w/src /w), echo ? (/w)'],
  ['find . -name x -exec rm {} +', 'find . -name x -exec rm {} + (/w), rm {} (/w)'],
  ['ls | xargs -n 1 rm -f', 'ls (/w), rm -f ? (/w)'],
  ['echo make | sh', 'echo make (/w), sh (/w), make (/w)'],
  ['ssh host make', 'ssh host make (/w)'],
])('%s', (line, programs) => expect(read(line)).toBe(programs));
