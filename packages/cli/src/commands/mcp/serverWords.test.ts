/*
 * Checks where `separateServerWords` puts the `--` by comparing whole command lines.
 */
import { expect, test } from 'vitest';
import { separateServerWords } from './serverWords.ts';

// After `node`, `-e start()` belongs to the program, but `-e A=b` stays ours because a variable
// with its value follows. `--nosuch` stays untouched, as only one name precedes it.
test.each([
  ['mcp add fs npx -y pkg /data', 'mcp add fs npx -- -y pkg /data'],
  ['mcp add -s workspace fs npx -y pkg', 'mcp add -s workspace fs npx -- -y pkg'],
  ['mcp add fs node srv.js --env A=b', 'mcp add fs node srv.js --env A=b'],
  ['mcp add fs --env A=b npx -y pkg --port 1', 'mcp add fs --env A=b npx -- -y pkg --port 1'],
  ['mcp add fs -- npx -y pkg', 'mcp add fs -- npx -y pkg'],
  ['mcp add fs node -e start()', 'mcp add fs node -- -e start()'],
  ['mcp add fs node srv.js -v', 'mcp add fs node srv.js -- -v'],
  ['mcp add fs node srv.js -e A=b', 'mcp add fs node srv.js -e A=b'],
  ['mcp add fs --nosuch', 'mcp add fs --nosuch'],
  ['mcp list -x', 'mcp list -x'],
])('%s', (line, expected) => {
  expect(separateServerWords(line.split(' ')).join(' ')).toBe(expected);
});
