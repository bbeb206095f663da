/*
 * Checks how single search words are cleaned and which tools a whole query finds, with two tables
 * of cases run over one small made-up list. Results are compared in order, so the ranking is
 * tested as well as the matches.
 */
import { expect, test } from 'vitest';
import { findTools, normalizeSearchTerm } from './toolSearchRanking.ts';

// Undefined means that the word is dropped: a lone plus, a single letter and a filler word carry
// nothing to search for.
test.each([
  ['"grep"', 'grep'],
  ['+web', '+web'],
  ['+', undefined],
  ['a', undefined],
  ['the', undefined],
  ['db+', 'db+'],
  ['#hash', '#hash'],
  ['(größe)', 'größe'],
])('%s is searched as %s', (term, expected) => {
  expect(normalizeSearchTerm(term)).toBe(expected);
});

/**
 * Nine cron tools match `cron` equally, so that query shows the cut to five.
 */
const tools = [
  {
    name: 'mcp__hub__issue_create',
    searchHint: 'hub issue_create',
    description: 'Opens a ticket.',
  },
  {
    name: 'mcp__hub__pull_list',
    searchHint: 'hub pull_list',
    description: 'Shows each issue too.',
  },
  { name: 'mcp__mail__send', searchHint: 'mail send letter issue', description: 'Sends.' },
  ...Array.from({ length: 9 }, (_, index) => ({
    name: `cron_${index}`,
    searchHint: undefined,
    description: 'Plans a task.',
  })),
];

test.each([
  ['issues', ['mcp__hub__issue_create']],
  ['create pull request', []],
  ['tas', []],
  ['task image', []],
  ['+hub issue', ['mcp__hub__issue_create', 'mcp__hub__pull_list']],
  ['issue create', ['mcp__hub__issue_create']],
  ['+nowhere issue', []],
  ['the tool', []],
  ['cron', ['cron_0', 'cron_1', 'cron_2', 'cron_3', 'cron_4']],
])('%s finds %j', (query, expected) => {
  expect(findTools(tools, query).map(({ name }) => name)).toEqual(expected);
});
