/*
 * Pins down how typed text is recognised as a command, found in front of the cursor, marked as
 * valid and split into path and arguments. Two of the tables run against one small command tree,
 * so a changed entry there can shift the expected results of both. The other two need no tree,
 * because they judge the text alone.
 */
import { expect, test } from 'vitest';
import {
  findMidInputSlashCommand,
  findSlashCommandTokens,
  isSlashCommand,
} from './matchSlashCommand.ts';
import { parseSlashCommand } from './parseSlashCommand.ts';
import type { SlashCommand } from './slashCommand.ts';

const command = (name: string, rest: Partial<SlashCommand> = {}): SlashCommand => ({
  name,
  description: name,
  kind: 'built-in',
  ...rest,
});

/**
 * The entries differ in the flags that decide validity: `review` may stand inside a sentence,
 * `tidy` only at a line start or in a stack, and `secret` and `internal` fail at a line start.
 */
const commands = [
  command('memory', { altNames: ['mem'], subCommands: [command('add')] }),
  command('secret', { hidden: true }),
  command('review', { modelInvocable: true, kind: 'skill' }),
  command('tidy', { kind: 'skill' }),
  command('my notes', { kind: 'file' }),
  command('internal', { kind: 'skill', modelInvocable: true, userInvocable: false }),
];

test.each([
  ['/memory add  two  words ', ['memory', 'add'], 'two  words'],
  ['/mem show all', ['memory'], 'show all'],
  // The first "add" is the command, wherever the word stands again.
  ['/memory add add', ['memory', 'add'], 'add'],
  ['/Memory add', [], 'Memory add'],
  ['/nosuch  a  b', [], 'nosuch a b'],
  ['/my notes  a', ['my notes'], 'a'],
  ['/my notesbook', [], 'my notesbook'],
  ['/', [], ''],
])('%s', (query, canonicalPath, args) => {
  const parsed = parseSlashCommand(query, commands);
  expect(parsed).toMatchObject({ canonicalPath, args });
  // With nothing found, both sides are undefined, as `at(-1)` of an empty path is.
  expect(parsed.commandToExecute?.name).toBe(canonicalPath.at(-1));
});

test.each([
  ['/help', true],
  ['/', true],
  ['/help src/a.ts', true],
  ['/tmp/a.txt', false],
  ['// a comment', false],
  ['/* a comment */', false],
  ['say /help', false],
  ['?btw why', true],
  ['?help', false],
])('%s is meant as a command: %s', (text, isCommand) => {
  expect(isSlashCommand(text)).toBe(isCommand);
});

// The emoji is one code point but two UTF-16 units: with the cursor at 3, the slash starts at 3 -
// 1 - 0 = 2.
test.each([
  ['see /mem', 8, { token: '/mem', startPos: 4, partialCommand: 'mem' }],
  ['see /mem', 7, null],
  ['see /mem and', 8, { token: '/mem', startPos: 4, partialCommand: 'mem' }],
  ['😀 /', 3, { token: '/', startPos: 2, partialCommand: '' }],
  ['/mem', 4, null],
  ['a/mem', 5, null],
])('a command that is typed in "%s" at %d', (input, cursor, found) => {
  expect(findMidInputSlashCommand(input, cursor)).toEqual(found);
});

// The third `/tidy` fails because `do it` breaks the stack, the sixth because five are the limit.
test.each([
  ['/MEM x', 'MEM+'],
  ['say /memory', 'memory-'],
  ['say\n/memory', 'memory+'],
  ['/secret', 'secret-'],
  ['/internal', 'internal-'],
  ['use /review here', 'review+'],
  ['/nosuch /tmp/a a/b', 'nosuch-'],
  ['/tidy /tidy do it /tidy', 'tidy+ tidy+ tidy-'],
  ['/memory /tidy', 'memory+ tidy-'],
  ['/tidy '.repeat(6), 'tidy+ tidy+ tidy+ tidy+ tidy+ tidy-'],
])('the commands in "%s"', (text, found) => {
  const tokens = findSlashCommandTokens(text, commands);
  const marks = tokens.map(({ commandName, valid }) => `${commandName}${valid ? '+' : '-'}`);
  expect(marks.join(' ')).toBe(found);
  for (const { start, end, commandName } of tokens) {
    expect(text.slice(start, end)).toBe(`/${commandName}`);
  }
});
