/*
 * Checks the emulated substitution against the real program and against fixed results. The first
 * table is crossed with sample texts: `canCompileSedPattern` picks the pairs that the emulation
 * claims, GNU `sed` edits them as files in a temporary folder, and `applySedSubstitution` must
 * give the same. The later tables need no installed `sed`: they fix exact results, pairs that must
 * be refused, and what the two parsers accept.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { parseSedEditCommand, parseSubstitution } from './sedCommand.ts';
import { canCompileSedPattern } from './sedPattern.ts';
import { applySedSubstitution } from './sedSubstitution.ts';

/**
 * Asked once, while the module loads. A program that is missing or rejects `--version` makes the
 * call throw, which counts as not GNU.
 */
const usesGnuSed = (() => {
  try {
    return execFileSync('sed', ['--version'], { encoding: 'utf8' }).includes('GNU');
  } catch {
    return false;
  }
})();

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarn-sed-'));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Throws for an expression that the parser refuses, so that a slip in a table cannot pass for a
 * refusal by `canCompileSedPattern`. The path `f` only completes the type; nothing opens it.
 */
function edit(expression: string, extendedRegex = false) {
  const substitution = parseSubstitution(expression);
  if (!substitution) throw new Error(`Not accepted: ${expression}`);
  return { filePath: 'f', ...substitution, extendedRegex };
}

/**
 * Between them they have a last line without a line break, an empty line, carriage returns,
 * operators as plain text and letters beyond ASCII.
 */
const TEXTS = [
  'aaa\n',
  'abc abc\nxabcx',
  'a/b+c?d|e(f){2}^g$h\n\nlast\n',
  'one.two [three]\\four\r\nfive\r\n',
  'aabab banana\n',
  'größe 😀abc\n',
];

test.each([
  ['s/a/b/', false],
  ['s/a/b/g', false],
  ['s/a/b/2', false],
  ['s/a/b/2g', false],
  ['s/x*/-/g', false],
  ['s/b*/-/g', false],
  ['s/^/X/', false],
  ['s/$/;/', false],
  ['s/.$/;/', false],
  ['s/^.//', false],
  ['s/\\(ab\\)c/\\1\\1/', false],
  ['s/a/[&]\\&/g', false],
  ['s/a\\/b/c\\/d/', false],
  ['s/^g/G/;'.slice(0, -1), false],
  ['s/d|e/x/', false],
  ['s/+c?/x/', false],
  ['s/a\\+/x/g', false],
  ['s/a\\{2\\}/x/g', false],
  ['s/[.]/x/', false],
  ['s/[^a-c]/x/g', false],
  ['s/[\\n]/x/', false],
  ['s/[\\.]/x/g', false],
  ['s/\\(^a\\)/x/', false],
  ['s/\\w/x/g', false],
  ['s/\\<a/x/g', false],
  ['s/a+/x/g', true],
  ['s/(a)(b)/\\2\\1/g', true],
  ['s/a|ab/x/', true],
  ['s/a?(ab)?/x/', true],
  ['s/a+?/x/', true],
  ['s/a{1,2}/x/g', true],
  ['s/\\(f\\)/x/', true],
  ['s/[[:alpha:]]/x/', true],
  ['s/[]a]/x/', true],
  ['s/\\^g\\$/x/', true],
] as const)('%s gives what sed gives, or is left to it', (expression, extendedRegex) => {
  const info = edit(expression, extendedRegex);
  // Refused pairs drop out instead of failing. For `s/a|ab/x/` with extended syntax no text is
  // left, because alternatives are refused whatever the text, and the test ends without comparing.
  const texts = TEXTS.filter(text => canCompileSedPattern(info, text));
  if (!usesGnuSed || texts.length === 0) return;
  const files = texts.map((text, index) => {
    const file = join(folder, `${index}.txt`);
    writeFileSync(file, text);
    return file;
  });
  // Each file for itself, by one process.
  const args = ['-i', ...(extendedRegex ? ['-E'] : []), expression, ...files];
  // In a UTF-8 locale `sed` takes `ö` for one character, as the engine does. By bytes, `.` would
  // match half of it.
  execFileSync('sed', args, { env: { ...process.env, LC_ALL: 'C.UTF-8' } });
  const expected = files.map(file => readFileSync(file, 'utf8'));
  expect(texts.map(text => applySedSubstitution(text, info))).toEqual(expected);
});

// In `s/a/b/2g` the number and the letter work together: the first `a` of `aaa` stays, the second
// and third change, which gives `abb`.
test.each([
  ['s/a/b/g', 'banana\n', 'bbnbnb\n'],
  ['s/a/b/2g', 'aaa', 'abb'],
  ['s/b*/-/g', 'abc', '-a-c-'],
  ['s/x*/-/g', 'abc', '-a-b-c-'],
  ['s/\\(ab\\)c/\\1\\1/', 'abc', 'abab'],
  ['s/^/X/', 'a\nb\n', 'Xa\nXb\n'],
  ['s/a/b/', '', ''],
])('%s on %j', (expression, text, expected) => {
  expect(canCompileSedPattern(edit(expression), text)).toBe(true);
  expect(applySedSubstitution(text, edit(expression))).toBe(expected);
});

// Some rows are refused for their text: `s/.$/;/` works elsewhere, but here the line ends in a
// carriage return, which `.` does not match in the engine. Others fail on any text, such as `\2`
// with a single group.
test.each([
  ['s/[\\n]/x/', 'banana', false],
  ['s/^.//', '😀abc', false],
  ['s/.$/;/', 'a\r\n', false],
  ['s/\\w/x/', 'größe', false],
  ['s/[a-z]/x/', 'größe', false],
  [`s/[b][${'y'.repeat(600)}a-f]/x/`, 'größe', false],
  ['s/\\(a\\)/\\2/', 'a', false],
  ['s/[[:digit:]]/x/', 'a', false],
  ['s/(a*)*b/x/', 'a', true],
  ['s/(a+)+b/x/', 'a', true],
  // Errors for `sed`.
  ['s/f() {/x/', 'f() {', true],
  ['s/(\\1a)/x/', 'a', true],
])('%s on %j is left to sed', (expression, text, extendedRegex) => {
  expect(canCompileSedPattern(edit(expression, extendedRegex), text)).toBe(false);
});

// `s/a/b/g/` fails at its end: everything behind the third slash counts as flags, and `g/` is
// none.
test.each([
  's|a|b|',
  's/a/b',
  's/a/b/g/',
  's//b/',
  's/a/b\n/',
  's/a/b/w',
  's/a/b/e',
  's/a/\\n/',
  's/a/\\U&/',
])('%j is no expression for us', expression =>
  expect(parseSubstitution(expression)).toBeUndefined(),
);

test.each([
  ["sed -i 's/a/b/' f.txt", true],
  ["sed -E -i -e 's/a/b/g' f.txt", true],
  ["sed --in-place 's/a/b/' 'my file'", true],
  ["sed -i.bak 's/a/b/' f.txt", false],
  ["sed -i 's/a/b/' f.txt g.txt", false],
  ["sed -i 's/a/b/' *.txt", false],
  ['sed -i "s/a/$X/" f.txt', false],
  ["sed -i 's/a/b/' $F", false],
  ["sed -i 's/a/b/' f.txt && make", false],
  ["sed -i 's/a/b/' f.txt > log", false],
  ["A=1 sed -i 's/a/b/' f.txt", false],
  ["sed 's/a/b/' f.txt", false],
])('%s is an edit: %s', (command, expected) => {
  expect(parseSedEditCommand(command) !== undefined).toBe(expected);
});
