/*
 * Checks what the program does with the language servers of a project: which errors reach the
 * model, when servers start and stop, and that none is left running. The scripted model makes the
 * tool calls, and `listResults` reads their answers back from its last request. Servers made by
 * `createServerEntry` log to one file in the home folder, where `listPids` finds the processes
 * that were started, so tests poll that log instead of waiting a fixed time. The first test uses
 * `typescriptServer`, as it needs real type errors.
 */
import { join } from 'node:path';
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import {
  createServerEntry,
  readReceived,
  typescriptServer,
} from '@tarn-code/testkit/lsp/languageServer';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { expect, test } from 'vitest';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import { home, letKeyboardRest, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

// The project starts without trust, so a test either calls `home.trustProject()` or answers the
// question on the screen.
useModelAndHome({ trusted: false });

const askForErrors = () => call('lsp', { operation: 'diagnostics', filePath: 'a.ts' });
const runCommand = (command: string) => call('run_shell_command', { command, description: 'x' });
const logFile = () => join(home.home, 'server.jsonl');
/**
 * This counts starts, not living servers: a process that has ended stays in the log. Tests
 * therefore combine the list with `isRunning`.
 */
const listPids = () => readReceived(logFile()).flatMap(({ started }) => started ?? []);

/** What the model was told about its calls. */
function listResults(): string[] {
  // A request carries the conversation so far, so the last one holds the answers to all calls
  // before it. Content may be a plain string or a list of parts, which are joined.
  const messages = server.requests.at(-1)?.body.messages ?? [];
  return messages
    .filter(({ role }) => role === 'tool')
    .map(({ content }) =>
      typeof content === 'string' ? content : (content?.map(({ text }) => text).join('') ?? ''),
    );
}

test('the model learns what is wrong now, whoever has changed the files', async () => {
  home.trustProject();
  home.write('.lsp.json', { typescript: typescriptServer });
  home.write('tsconfig.json', { compilerOptions: { strict: true } });
  home.write('a.ts', "import { f } from './b';\nf('x');\n");
  home.write('b.ts', 'export function f(x: string) {}\n');
  // The commit is what "git checkout" later restores b.ts from.
  home.git('add', '.');
  home.git('commit', '-qm', 'first');
  // The five checks follow b.ts through its changes: it fits, the edit tool makes the parameter a
  // number, git restores it, sed renames the function, and a folder b with an index.ts takes its
  // place, which './b' also resolves to. Only one of these changes goes through a tool that knows
  // about files. The others happen behind the program's back in a shell.
  server.addSteps(
    askForErrors(),
    call('read_file', { file_path: 'b.ts' }),
    call('edit', { file_path: 'b.ts', old_string: 'x: string', new_string: 'x: number' }),
    askForErrors(),
    runCommand('git checkout -q b.ts'),
    askForErrors(),
    runCommand("sed -i.old 's/function f/function g/' b.ts"),
    askForErrors(),
    runCommand('rm b.ts && mkdir b && echo "export const f = (x: string) => x;" > b/index.ts'),
    askForErrors(),
    { text: 'Done.' },
  );
  // Nobody can answer a question in this mode, so edits and commands have to run without approval.
  const run = await runTarn(['--approval-mode', 'yolo', '-p', 'look'], { home, env: server.env });
  expect(run).toMatchObject({ code: 0, stdout: expect.stringContaining('Done.') });
  // The pattern leaves out the answers of the other tools. It omits the first letter of
  // "diagnostics" to match both spellings at the start of a sentence and within one.
  const answers = listResults().filter(it => /iagnostics (?:found )?for a\.ts/.test(it));
  expect(answers).toEqual([
    'No diagnostics found for a.ts.',
    expect.stringContaining("a.ts:2:3 error Argument of type 'string'"),
    'No diagnostics found for a.ts.',
    expect.stringContaining('no exported member'),
    'No diagnostics found for a.ts.',
  ]);
});

test('a project is asked about before its server starts, and then follows its file', async () => {
  const entry = createServerEntry({ log: logFile() });
  home.write('.lsp.json', { go: entry });
  const terminal = startTarn([], { home, env: server.env, columns: 100, rows: 30 });
  try {
    await terminal.waitForText(/trust/i);
    // A server entry is a command that the project brings along, so it must not run before the
    // user has trusted the folder.
    expect(listPids()).toEqual([]);
    await letKeyboardRest();
    terminal.press('enter');
    await terminal.waitForText('Type a prompt');
    await expect.poll(listPids).toHaveLength(1);

    // The JSON breaks off in the middle, as when an editor is still saving. The program names the
    // file, and the server that runs stays.
    home.write('.lsp.json', '{ "go": ');
    await terminal.waitForText('.lsp.json');
    expect(listPids().every(isRunning)).toBe(true);
    const rust = createServerEntry({ log: logFile(), answersAfterMs: 1 });
    home.write('.lsp.json', { go: entry, rust });
    // Two starts in total, both still running, show that adding "rust" did not restart "go". A
    // restart would have left a third entry in the log.
    await expect.poll(listPids).toHaveLength(2);
    expect(listPids().every(isRunning)).toBe(true);
    await terminal.type('/quit\n');
    expect(await terminal.exit()).toMatchObject({ childrenLeft: [] });
    await expect.poll(() => listPids().some(isRunning)).toBe(false);
  } finally {
    await terminal.close();
  }
});

test('a configuration that comes later brings the tool with it', async () => {
  home.trustProject();
  server.addSteps({ text: 'First.' }, { text: 'Second.' }, { text: 'Third.' });
  // With no request or no list of tools this is undefined, so the checks for false also prove that
  // tools were sent.
  const hasTool = () =>
    server.requests.at(-1)?.body.tools?.some(tool => JSON.stringify(tool).includes('"lsp"'));
  const terminal = startTarn([], { home, env: server.env, columns: 100, rows: 30 });
  try {
    await terminal.waitForText('Type a prompt');
    await terminal.type('one\n');
    await terminal.waitForText('First.');
    expect(hasTool()).toBe(false);
    home.write('.lsp.json', { go: createServerEntry({ log: logFile() }) });
    // The client sends this message at the end of the protocol's handshake. Asked any earlier, the
    // model might not have the tool yet.
    await expect.poll(() => readReceived(logFile()).at(-1)?.method).toBe('initialized');
    await terminal.type('two\n');
    await terminal.waitForText('Second.');
    expect(hasTool()).toBe(true);
    // Without the entry the server has to end, and the next request has to go out without the
    // tool.
    home.write('.lsp.json', {});
    await expect.poll(() => listPids().some(isRunning)).toBe(false);
    await terminal.type('three\n');
    await terminal.waitForText('Third.');
    expect(hasTool()).toBe(false);
  } finally {
    await terminal.close();
  }
});

test('no server outlives a session that is ended by a signal', async () => {
  home.trustProject();
  // A server that would end by itself proves nothing, so this one ignores the request to end.
  home.write('.lsp.json', { go: createServerEntry({ log: logFile(), ignoresEnd: true }) });
  // The answer is held back, so the signal comes while the session is in the middle of its work.
  server.addSteps({ text: 'Never said.', hold: 'forever' });
  const run = startPipedTarn(['-p', 'wait'], { home, env: server.env });
  await expect.poll(listPids).toHaveLength(1);
  run.process.kill('SIGTERM');
  await run.ended;
  await expect.poll(() => listPids().some(isRunning)).toBe(false);
});
