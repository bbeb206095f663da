/*
 * Feeds command lines through `runMcpFastPath` to a small yargs tree and checks the exit status,
 * both output streams and what the `add` handler was given. The streams are spied on, so output
 * gathers in two strings, and the status is read from `process.exitCode`. The tests share all of
 * this, so it is emptied before each test and the status is cleared after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CommandModule } from 'yargs';
import { runMcpFastPath } from './mcpFastPath.ts';

const added: unknown[] = [];
let stdout = '';
let stderr = '';

const tree: CommandModule = {
  command: 'mcp',
  describe: 'Manage tool servers',
  builder: parser =>
    parser
      .command({
        command: 'add <name>',
        describe: 'Add a server',
        // What stands behind the dashes arrives under `--` as a list, so the `-v` of the first
        // test belongs to the program and is not taken for an unknown option.
        handler: ({ name, '--': program }) => {
          added.push([name, program]);
        },
      })
      .command({
        command: 'fail',
        describe: 'Fail',
        handler: async () => {
          throw new Error('No such server.');
        },
      })
      .demandCommand(1),
  handler: () => {},
};

beforeEach(() => {
  stdout = '';
  stderr = '';
  // Emptied in place, because the handler keeps pushing to this same array.
  added.length = 0;
  vi.spyOn(process.stdout, 'write').mockImplementation(text => {
    stdout += text;
    return true;
  });
  vi.spyOn(process.stderr, 'write').mockImplementation(text => {
    stderr += text;
    return true;
  });
});

afterEach(() => {
  vi.restoreAllMocks();
  // A status of 1 left behind would be read by the next `run` and would also fail the test process
  // itself.
  process.exitCode = undefined;
});

const run = async (line: string) => {
  // Split at every single space, so no argument in these lines can contain one.
  await runMcpFastPath(line.split(' '), async () => tree);
  return process.exitCode ?? 0;
};

test('runs the command with its arguments', async () => {
  expect(await run('mcp add x -- node srv.js -v')).toBe(0);
  expect(added).toEqual([['x', ['node', 'srv.js', '-v']]]);
  expect(stdout + stderr).toBe('');
});

test.each(['mcp', 'mcp --help', 'mcp -h'])('%s prints the usage', async line => {
  expect(await run(line)).toBe(0);
  expect(stdout).toContain('tarn mcp add <name>');
  expect(stderr).toBe('');
});

test('help of a command does not run it', async () => {
  expect(await run('mcp add --help')).toBe(0);
  expect(stdout).toContain('Add a server');
  expect(added).toEqual([]);
});

test.each([
  ['mcp nosuch', /^Unknown (?:command|argument): nosuch\n/],
  ['mcp add x --nosuch', /^Unknown argument: nosuch\n/],
  ['mcp add', /^Not enough non-option arguments/],
  ['mcp fail', /^No such server\.\n$/],
])('%s fails', async (line, message) => {
  expect(await run(line)).toBe(1);
  expect(stderr).toMatch(message);
  // Strict parsing comes before the handler: `mcp add x --nosuch` names a server, yet nothing may
  // be added.
  expect(added).toEqual([]);
});
