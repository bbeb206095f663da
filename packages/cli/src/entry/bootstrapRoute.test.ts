/*
 * Checks how bare arguments are sorted: which route they lead to, and which output format, if any,
 * they ask for. Each table row is a command line that is split at spaces, so no argument in it can
 * contain one. One more test guards the caller's array against changes.
 */
import { expect, test } from 'vitest';
import { normalizeServeFastPathArgv } from '../runtime/launcherArguments.ts';
import { resolveBootstrapRoute } from './bootstrapRoute.ts';
import { findProgramFormat } from './programFormat.ts';

// The version is looked for before the names, so `serve -v` gives `version`; help needs a line
// without positionals, so `serve --help` stays with `serve`.
test.each([
  ['--help', 'help'],
  ['-h --yolo --model x', 'help'],
  ['--help -- some words', 'help'],
  ['why --help', 'default'],
  ['--nosuch --help', 'default'],
  ['--help=yes', 'default'],
  ['', 'default'],
  ['-', 'default'],
  ['--version serve', 'version'],
  ['serve -v', 'version'],
  ['mcp add files node server.js -v', 'mcp'],
  // It belongs to the program behind the dashes, or is what the user asks.
  ['mcp add x -- node srv.js -v', 'mcp'],
  ['-p -v', 'default'],
  ['serve --help', 'serve'],
  ['mcp --help', 'mcp'],
  ['--model x mcp', 'default'],
  ['C:\\tarn\\dist\\cli.js serve', 'serve'],
  ['/opt/dist/tarn-cli/cli.js mcp list', 'mcp'],
  ['/my/cli.js serve', 'default'],
])('tarn %s -> %s', (line, route) => {
  // Without the filter the empty line would become one empty argument instead of none.
  expect(resolveBootstrapRoute(line.split(' ').filter(Boolean))).toBe(route);
});

test('the given arguments stay as they are', () => {
  const argv = ['/opt/dist/cli.js', 'serve'];
  expect(normalizeServeFastPathArgv(argv)).toEqual(['serve']);
  expect(argv).toHaveLength(2);
});

test.each([
  ['-p hi -o json', 'json'],
  ['hi --output-format=stream-json', 'stream-json'],
  ['-ojson -p hi', 'json'],
  ['-p hi -o text', undefined],
  ['-p -o json', undefined],
  ['-p hi -- -o json', undefined],
  ['--input-format stream-json -o stream-json', undefined],
])('%s asks for %s', (line, format) => {
  expect(findProgramFormat(line.split(' '))).toBe(format);
});
