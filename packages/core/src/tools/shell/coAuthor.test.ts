/*
 * Runs `addCoAuthor` over whole command lines, and then the two text scans that it relies on. Rows
 * with a changed line show where the trailer or the last line goes; rows with `undefined` are
 * commands that must come back as they were, such as those whose message the shell has yet to work
 * out.
 */
import { expect, test } from 'vitest';
import { findUnquotedCommentStart, pickOuterLastMatch } from '../../shell/commands/textScans.ts';
import { addCoAuthor, CO_AUTHOR_TRAILER as TRAILER } from './coAuthor.ts';

const both = { commit: true, pr: true };

test.each([
  ['git commit -m "fix: it" && git push', `git commit -m "fix: it\n\n${TRAILER}" && git push`],
  ['git commit -am \'say "hi"!\'', `git commit -am 'say "hi"!\n\n${TRAILER}'`],
  ['git commit -m a -m "b c"', `git commit -m a -m "b c\n\n${TRAILER}"`],
  [
    'git commit -m "x" -m "Signed-off-by: A"',
    `git commit -m "x" -m "Signed-off-by: A\n${TRAILER}"`,
  ],
  ['git commit --message="x" # -m "y"', `git commit --message="x\n\n${TRAILER}" # -m "y"`],
  [`git commit -m "x\n\n${TRAILER}"`, undefined],
  [
    'git add . && git commit -m "$(cat <<\'EOF\'\nx "y"\n\nWhy: z\nEOF\n)" && git push',
    `git add . && git commit -m "$(cat <<'EOF'\nx "y"\n\nWhy: z\n${TRAILER}\nEOF\n)" && git push`,
  ],
  ['git commit -F - <<EOF\nx\nEOF', `git commit -F - <<EOF\nx\n\n${TRAILER}\nEOF`],
  ['git commit -m "x `date`"', undefined],
  ['git commit -m "x"$(date)', undefined],
  ['git commit -F \'-m "x"\'', undefined],
  ['git commit -F file', undefined],
  ['cd .. && git commit -m "x"', undefined],
  ['echo git commit -m "x"', undefined],
  [
    'gh pr create --title "t" --body "What it does"',
    'gh pr create --title "t" --body "What it does\n\nWritten with Tarn Code"',
  ],
  ['gh pr create --body "see $X"', undefined],
])('%s', (command, expected) => {
  expect(addCoAuthor(command, both)).toBe(expected ?? command);
  // With both settings off, each row must come back untouched.
  expect(addCoAuthor(command, { commit: false, pr: false })).toBe(command);
});

// In `echo a#b # note` the `#` at 6 stands inside of a word, so the one at 9 counts. Where there
// is no comment, the result is -1.
test.each([
  ['echo a#b # note', 9],
  ['# all', 0],
  ['echo \'# x\' "# y" \\# z', -1],
  ['echo "it\'s" # x', 12],
])('a comment in %s begins at %i', (text, start) => {
  expect(findUnquotedCommentStart(text)).toBe(start);
});

test('of two quoted texts the outer one counts, else the later', () => {
  // Each pattern gives its first match or undefined, as `changeText` gives its last ones.
  const pick = (text: string) => {
    const { match, isDoubleQuoted } = pickOuterLastMatch(
      /-m "[^"]*"/.exec(text) ?? undefined,
      /-m '[^']*'/.exec(text) ?? undefined,
    );
    return [match?.[0], isDoubleQuoted];
  };
  expect(pick(`-m "a -m 'b'"`)).toEqual([`-m "a -m 'b'"`, true]);
  expect(pick(`-m 'a -m "b"'`)).toEqual([`-m 'a -m "b"'`, false]);
  // Neither text holds the other here, so the one that begins at 7 wins over the one at 0.
  expect(pick(`-m 'a' -m "b"`)).toEqual(['-m "b"', true]);
  expect(pick('')).toEqual([undefined, false]);
});
