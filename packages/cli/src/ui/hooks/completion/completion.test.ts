/*
 * Checks the path from typed text to an accepted completion: ranking commands, finding the range
 * to replace, and writing the chosen row into a text buffer. Further tests cover the state of the
 * mention search, the scrolling window of rows and the matching of server names. The command tests
 * share one small list, whose order and hidden entry matter to the expected results.
 */
import { matchMcpServerPrefix } from '@tarn-code/core/engine/mentions/mentionSyntax';
import { expect, test } from 'vitest';
import { suggestionWindow } from '../../../mentions/suggestion.ts';
import type { SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import { TextBufferStore } from '../../textBuffer/useTextBuffer.ts';
import { atCompletionReducer, INITIAL_AT_COMPLETION } from './atCompletion.ts';
import { rankCommands } from './commandRanking.ts';
import { acceptSuggestion, findCompletionTarget } from './completionTarget.ts';
import { isPerfectSlashMatch, parseSlashQuery, slashCompletionPositions } from './slashQuery.ts';

const action = async () => undefined;

/**
 * The description must not be empty, since the ranking leaves out commands without one.
 */
function command(name: string, more: Partial<SlashCommand> = {}): SlashCommand {
  return { name, description: name, kind: 'built-in', action, ...more };
}

const COMMANDS = [
  command('compress', { altNames: ['summarize'] }),
  command('copy'),
  command('help', { altNames: ['?'] }),
  command('hello'),
  command('tool-help'),
  command('mcp', { subCommands: [command('list'), command('login')] }),
  command('model', { completion: async () => ['fast one'] }),
  command('quiet', { hidden: true }),
];

const rank = (query: string, recent = new Map<string, { usedAt: number }>()) =>
  rankCommands(COMMANDS, query, recent).map(match => match.command.name);

test('commands are ranked by how well they fit and by their last use', () => {
  // Both match as prefixes and tie until the length decides: 4 characters come before 8.
  expect(rank('co')).toEqual(['copy', 'compress']);
  // In "tool-help" the match begins at 5, after a hyphen, so it ranks below the true prefixes.
  expect(rank('he')).toEqual(['help', 'hello', 'tool-help']);
  // A use just now scores about 1 against 0, and that is compared before length, so "hello"
  // overtakes the shorter "help".
  expect(rank('he', new Map([['hello', { usedAt: Date.now() }]]))[0]).toBe('hello');
  expect(rank('help')).toEqual(['help', 'tool-help']);
  expect(rankCommands(COMMANDS, 'summ')[0]).toMatchObject({ matchedAlias: 'summarize' });
  expect(rank('quiet')).toEqual([]);
  // With nothing typed the lengths are set to 0, so the order of the list remains.
  expect(rank('')).toEqual(['compress', 'copy', 'help', 'hello', 'tool-help', 'mcp', 'model']);
});

// Each row gives the range that an accepted value replaces. "/mcp" has an empty range at its end
// because its subcommands come next, while "/model fast o" replaces 7 to 13, blank included, as
// one argument.
test.each([
  ['/he', [1, 3], false],
  ['/help', [1, 5], true],
  ['/help ', [6, 6], false],
  ['/mcp', [4, 4], true],
  ['/mcp li', [5, 7], false],
  ['/model fast o', [7, 13], false],
  ['/', [1, 1], false],
])('completing %j', (query, [start, end], isPerfect) => {
  const parsed = parseSlashQuery(query, COMMANDS);
  expect(slashCompletionPositions(query, parsed)).toEqual({ start, end });
  expect(isPerfectSlashMatch(parsed)).toBe(isPerfect);
});

// A "|" marks the cursor and is removed from the text. A directory gets no blank after it, so that
// typing can go on into it; a file gets one unless a blank already follows.
test.each([
  ['see @sr', 'src/', true, 'see @src/'],
  ['see @REA', 'README.md', false, 'see @README.md '],
  ['😀 @REA|, now', 'README.md', false, '😀 @README.md , now'],
  ['@REA| now', 'README.md', false, '@README.md now'],
  ['/he', 'help', false, '/help '],
  ['/mcp', 'list', false, '/mcp list '],
  ['first\n@REA', 'README.md', false, 'first\n@README.md '],
])('accepting a row in %j', (given, value, isDirectory, result) => {
  // Counted in code points: the emoji is one, which puts the cursor at 6, where a plain string
  // index would give 7.
  const offset = given.includes('|') ? Array.from(given).indexOf('|') : undefined;
  const buffer = new TextBufferStore({
    initialText: given.replace('|', ''),
    ...(offset !== undefined && { initialCursorOffset: offset }),
    viewportWidth: 80,
    viewportHeight: 10,
  });
  const target = findCompletionTarget(buffer, false)!;
  const range =
    target.kind === 'mention'
      ? target
      : slashCompletionPositions(target.query, parseSlashQuery(target.query, COMMANDS));
  acceptSuggestion(buffer, target, range, { label: value, value, isDirectory });
  expect(buffer.text).toBe(result);
});

test('old rows stay until a search has taken too long', () => {
  const rows = [{ label: 'a', value: 'a' }];
  const found = atCompletionReducer(INITIAL_AT_COMPLETION, {
    type: 'SEARCH_SUCCESS',
    payload: rows,
  });
  // Without a running search the loading flag is ignored, and the very same state object comes
  // back.
  expect(atCompletionReducer(found, { type: 'SET_LOADING', payload: true })).toBe(found);
  const searching = atCompletionReducer(found, { type: 'SEARCH', payload: 'b' });
  expect(searching.suggestions).toBe(rows);
  expect(atCompletionReducer(searching, { type: 'SET_LOADING', payload: true })).toMatchObject({
    isLoading: true,
    suggestions: [],
  });
});

test('the list scrolls with the active row', () => {
  const rows = Array.from({ length: 20 }, (_, index) => index);
  expect(suggestionWindow(rows, 10)).toMatchObject({
    startIndex: 3,
    hasMoreAbove: true,
    hasMoreBelow: true,
  });
  expect(suggestionWindow(rows, 0).startIndex).toBe(0);
});

test('the longest server name counts', () => {
  // "a" fits too and would leave "b:c", so the longer name must win although it stands later in
  // the list.
  expect(matchMcpServerPrefix('a:b:c', ['a', 'a:b'])).toEqual({ serverName: 'a:b', rest: 'c' });
  expect(matchMcpServerPrefix('x', ['a'])).toBeUndefined();
});
