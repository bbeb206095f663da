/** Work as a model does it: what it is told must be enough to go on without another look. */
import { randomUUID } from 'node:crypto';
import { createServer } from 'node:net';
import { join } from 'node:path';
import type { ModelRequest, ScriptedToolCall } from '@tarn-code/testkit/modelServer/scriptTypes';
import { expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome();

const call = (name: string, args: object): ScriptedToolCall => ({ name, arguments: args });
const shell = (command: string, more = {}) => call('run_shell_command', { command, ...more });

test('a server is repaired and started again within one answer', async () => {
  const port = await findFreePort();
  home.write('.gitignore', 'logs\n');
  home.write('logs/server.log', 'TypeError: total is not a function\n');
  // It takes its time to end, and keeps the port until then.
  home.write(
    'server.mjs',
    `import http from 'node:http';
process.on('SIGTERM', () => setTimeout(() => process.exit(), 700));
http.createServer((_, response) => response.end('total: ' + undefined)).listen(${port});
`,
  );
  const start = shell('node server.mjs', { is_background: true });
  // Asks up to 50 times with pauses of 0.1 s, since the server needs a moment to listen. A refused
  // `fetch` makes `node` fail, so `break` is reached only after an answer.
  const ask = shell(
    `for i in $(seq 50); do node -e "fetch('http://127.0.0.1:${port}').then(async it => { console.log(await it.text()); process.exit(); })" 2>/dev/null && break; sleep 0.1; done`,
  );
  // The id exists only once the server has been started. The script refers to this very object,
  // and `hasReadLog` fills it in before the step is sent.
  const stopped = { task_id: '' };
  const hasReadLog = ({ bodyText }: ModelRequest) => {
    stopped.task_id = /Its id is (shell-\w+)/.exec(bodyText)?.[1] ?? '';
    return bodyText.includes('total is not a function');
  };
  const change = { file_path: 'server.mjs', old_string: 'undefined', new_string: '3' };
  // The first search meets an ignored log and is told so; the second names the folder and finds
  // the line. `task_stop` must then return only when the old server is gone: it keeps the port for
  // 700 ms, and a `start` in that time would fail while `ask` still reached the old one.
  server.addSteps(
    { toolCalls: [start, ask, call('grep_search', { pattern: 'TypeError', glob: '*.log' })] },
    {
      toolCalls: [
        call('grep_search', { pattern: 'TypeError', path: 'logs' }),
        call('read_file', { file_path: 'server.mjs' }),
      ],
    },
    {
      when: hasReadLog,
      toolCalls: [call('edit', change), call('task_stop', stopped), start, ask],
    },
    { text: 'It works.' },
  );
  const { stdout } = await runTarn(['--yolo', '-p', 'repair the server'], {
    home,
    env: server.env,
  });
  expect(stdout).toContain('It works.');
  const results = server.requests.at(-1)!.body.messages?.slice(2) ?? [];
  // What the model wrote itself is left out, so the matches come from what it was told.
  // Stringified JSON has no raw line breaks, so `.*` reaches from one result into the next.
  const told = JSON.stringify(results.filter(({ role }) => role !== 'assistant'));
  expect(told).toContain('Ignored files were not searched (logs/); name them in `path`');
  expect(told).toMatch(/was stopped\..*total: 3/);
  // It knows what it has stopped.
  expect(told).not.toContain('<task-notification>');
});

test('a build in the background is waited for, however often its state was asked before', async () => {
  const ask = { command: '' };
  const wait = { command: '' };
  // Finds both places in the raw JSON body, where a line break is a backslash and `n`; the path
  // therefore ends at the first backslash. `ask` and `wait` are filled in place because the steps
  // below already refer to them.
  const hasPlaces = ({ bodyText }: ModelRequest) => {
    const [, status = ''] = /status file: ([^\\]+)/.exec(bodyText) ?? [];
    const [command = ''] = /while grep -qs [^"\\]+\.\*/.exec(bodyText) ?? [];
    ask.command = `cat '${status}'`;
    wait.command = command;
    return command !== '';
  };
  // Creates the file that the build waits for. This belongs to the step after the seven questions,
  // so they all find the build still running.
  const letBuildGoOn = (request: ModelRequest) => {
    if (!hasPlaces(request)) return false;
    home.write('sources', '');
    return true;
  };
  // The second of sleep leaves the wait command something to wait for once `sources` is there.
  const build = 'until [ -e sources ]; do sleep 0.1; done; sleep 1; echo built; exit 3';
  server.addSteps(
    { toolCalls: [shell(build, { is_background: true })] },
    ...Array.from({ length: 7 }, () => ({
      when: hasPlaces,
      toolCalls: [call('run_shell_command', ask)],
    })),
    { when: letBuildGoOn, toolCalls: [call('run_shell_command', wait)] },
    { text: 'It failed.' },
  );
  const { stdout, code } = await runTarn(['--yolo', '-p', 'build it'], { home, env: server.env });
  expect({ stdout, code }).toEqual({ stdout: 'It failed.\n', code: 0 });
  expect(server.requests.at(-1)?.bodyText).toMatch(/==>.*built.*==>.*status: failed.*Exit code: 3/);
});

test('a session that goes on begins with the bytes that the provider knows', async () => {
  const id = randomUUID();
  server.addSteps(
    { toolCalls: [call('tool_search', { query: 'select:cron_list' })] },
    { toolCalls: [call('write_file', { file_path: 'new/a.txt', content: 'a' })] },
    { text: 'Written.' },
    { text: 'Nothing else.' },
  );
  const run = (...options: string[]) => runTarn(['--yolo', ...options], { home, env: server.env });
  await run('--session-id', id, '-p', 'write it');
  expect((await run('--resume', id, '-p', 'and now?')).stdout).toBe('Nothing else.\n');
  // The first run makes three requests, so these are its last one and that of the resumed run.
  const [before, after] = server.requests.slice(2).map(({ body }) => body);
  expect(JSON.stringify(after?.tools)).toBe(JSON.stringify(before?.tools));
  // `tool_search` added this tool during the first run; the resumed one has to offer it again in
  // the same place.
  expect(JSON.stringify(before?.tools)).toContain('cron_list');
  // Without its closing bracket the old list is a prefix that can grow: `[a,b]` becomes `[a,b`,
  // with which `[a,b,c]` begins.
  const known = JSON.stringify(before?.messages).slice(0, -1);
  expect(JSON.stringify(after?.messages).slice(0, known.length)).toBe(known);
});

test('a model with a small window mends a fault in a long file', async () => {
  const contextWindowSize = 8_192;
  home.write(join(home.tarnHome, 'settings.json'), {
    model: { generationConfig: { contextWindowSize } },
  });
  // About 25,900 characters, or 6,470 tokens at four characters each: read whole, the file would
  // fill nearly four fifths of the window.
  const lines = Array.from({ length: 900 }, (_, index) => `export const value${index} = ${index};`);
  home.write('values.mjs', lines.join('\n'));
  // Numbers 0 to 699 pass before the fault, which gives the `700 lines` in the shortened output
  // below.
  const tests = `for (let i = 0; i < 900; i++) console.log(i === 700 ? 'not ok 700 value' : \`ok \${i} value\`);`;
  home.write('test.mjs', tests);
  const read = (offset: number) => call('read_file', { file_path: 'values.mjs', offset });
  const change = {
    file_path: 'values.mjs',
    old_string: 'value700 = 700',
    new_string: 'value700 = 7',
  };
  server.addSteps(
    {
      when: { tools: false },
      times: 'always',
      text: 'The value 700 is wrong, all others are right.',
    },
    { toolCalls: [shell('node test.mjs')] },
    { toolCalls: [read(0)] },
    { toolCalls: [read(690)] },
    { toolCalls: [call('edit', change)] },
    { text: 'Mended.' },
  );
  const { stdout } = await runTarn(['--yolo', '-p', 'mend it'], { home, env: server.env });
  expect(stdout).toBe('Mended.\n');
  // The semicolon tells the mended line from `value700 = 700;`, which also contains `value700 =
  // 7`.
  expect(home.read('values.mjs')).toContain('value700 = 7;');
  expect(server.requests[1]?.lastMessage).toMatch(
    /700 lines of passed tests[\s\S]*not ok 700 value/,
  );
  // Four characters count as one token, so each body must stay below 7,192 tokens, or 28,768
  // characters.
  const tokens = server.requests.map(({ bodyText }) => bodyText.length / 4);
  expect(Math.max(...tokens)).toBeLessThan(contextWindowSize - 1_000);
});

test('a careless model gets what it means at once, and most of a window of 16,384 tokens', async () => {
  const contextWindowSize = 16_384;
  home.write(join(home.tarnHome, 'settings.json'), {
    model: { generationConfig: { contextWindowSize } },
  });
  home.write('gulls.txt', 'three gulls\n');
  // Wrong tool names, wrong argument names and a call written as plain text have to work without a
  // second try. `r1n` can only come from a shell that really ran, since the command itself reads
  // `r$((1))n`.
  server.addSteps(
    {
      toolCalls: [
        call('Read', { path: 'gulls.txt' }),
        call('functions.bash', { cmd: 'echo r$((1))n' }),
      ],
    },
    { text: '```\n{"tool": "grep", "args": {"query": "three", "file": "gulls.txt"}}\n```' },
    { text: 'Three.' },
  );
  const { stdout } = await runTarn(['--yolo', '-p', 'count'], { home, env: server.env });
  expect(stdout).toContain('Three.\n');
  const [first, second, last] = server.requests;
  expect(first!.bodyText.length / 4).toBeLessThan(contextWindowSize / 3);
  const results = JSON.stringify(second!.body.messages?.slice(-2));
  expect(results).toMatch(/three gulls.*r1n/);
  expect(last!.lastMessage).toContain('1: three gulls');
  // What it reads of itself teaches it the names.
  expect(second!.bodyText).not.toContain('functions.bash');
});

/**
 * Port 0 lets the system choose. The promise resolves after the probe has closed, for until then
 * the port is taken and the server under test could not listen on it. `address()` may also give a
 * string or null; then the result is 0.
 */
function findFreePort(): Promise<number> {
  return new Promise(resolve => {
    const probe = createServer().listen(0, '127.0.0.1', () => {
      const address = probe.address();
      const port = typeof address === 'object' ? address?.port : undefined;
      probe.close(() => resolve(port ?? 0));
    });
  });
}
