// node scripts/runTs.mjs scripts/build/recordStart.ts: starts the built program as a script, a user and an
// editor do, lets it answer and use the tools that nearly every session uses, and writes down which parts
// of it were loaded, and likewise for short commands. `programFiles.mjs` puts these into files of their own.
// A list that has grown old costs time and breaks nothing.
import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createTestHome, WITH_WAITING_PARENT } from '@tarn-code/testkit/homes/createTestHome';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { nativeNode } from '@tarn-code/testkit/terminal/nativeNode';
import { startTerminal } from '@tarn-code/testkit/terminal/terminalDriver';
import { measureEditor } from '../benchEditor.mjs';
import { buildWhenNeeded, chunkRecord, packageFolder } from './build.mjs';
import { replaceFile } from './freshness.mjs';
import { CHUNK_HEAD, startRecord } from './programFiles.mjs';

/** Loaded before the program. Some ways to end leave no time to write. */
const LOGGER = `const { appendFileSync } = require('node:fs');
globalThis.logChunk = name => appendFileSync(process.env.CHUNK_LOG, name + '\\n');
`;

/** What nearly every piece of work takes. */
const WORK = {
  toolCalls: [
    { name: 'write_file', arguments: { file_path: 'a.txt', content: 'one\n' } },
    { name: 'read_file', arguments: { file_path: 'a.txt' } },
    { name: 'edit', arguments: { file_path: 'a.txt', old_string: 'one', new_string: 'two' } },
    { name: 'run_shell_command', arguments: { command: 'cat a.txt', is_background: false } },
  ],
};

/** Most hold code. */
const ANSWER = 'Hello.\n```js\nlet a = 1;\n```\n';

/** What scripts and reviews call again and again. */
const COMMANDS = [
  ['extensions', 'install', 'notes', '--consent'],
  ['extensions', 'list'],
  ['sessions', 'list'],
  ['ps'],
  ['mcp', 'add', 'notes', 'notes-server'],
  ['mcp', 'list'],
  ['hooks'],
  ['review', 'capture-local'],
];

await buildWhenNeeded();
// From here the program finds its libraries with native code.
const folder = mkdtempSync(join(dirname(packageFolder), 'start-'));
// With all that users have unless they switch it off, such as memories.
const home = createTestHome({ defaults: false });
const model = await startModelServer([{ text: ANSWER }, WORK, { text: ANSWER, times: 'always' }]);
try {
  const program = join(folder, 'package');
  cpSync(packageFolder, program, {
    recursive: true,
    filter: path => !path.endsWith('compiled'),
  });
  const files = readdirSync(join(program, 'dist')).filter(name => name.endsWith('.js'));
  for (const name of files) {
    const path = join(program, 'dist', name);
    const text = readFileSync(path, 'utf8');
    writeFileSync(path, text.replaceAll(CHUNK_HEAD, '$&logChunk("$1");\n'));
  }
  const log = join(folder, 'chunks.txt');
  const logger = join(folder, 'logger.cjs');
  writeFileSync(logger, LOGGER);
  home.trustProject();
  // Most users have chosen something.
  home.write(join(home.tarnHome, 'settings.json'), { general: { vimMode: false } });
  const env = {
    ...home.env,
    ...model.env,
    ...WITH_WAITING_PARENT,
    NODE_OPTIONS: `--require=${logger}`,
    CHUNK_LOG: log,
  };
  const entry = join(program, 'index.js');
  const options = { cwd: home.project, env };

  const answerLog = join(folder, 'answerChunks.txt');
  for (const path of [answerLog, log]) {
    const answer = startTerminal(process.execPath, [entry, '-y', '-p', 'hi'], {
      ...options,
      env: { ...env, CHUNK_LOG: path },
    });
    await answer.exit();
    await answer.close();
  }
  const sessionId = randomUUID();
  const terminal = startTerminal(process.execPath, [entry, '--session-id', sessionId], options);
  await terminal.waitForText('Type a prompt');
  await terminal.type('@a');
  await terminal.waitForText('a.txt');
  terminal.press('ctrl+u');
  await terminal.type('hi\n');
  await terminal.waitForText('Hello.');
  // The session looks for a title after its second answer.
  await terminal.type('again\n');
  await terminal.waitUntil(({ lines }) => lines.join('').split('Hello.').length === 3);
  await leave(terminal);
  const resumed = startTerminal(process.execPath, [entry, '--resume', sessionId], options);
  await resumed.waitForText('Type a prompt');
  await leave(resumed);
  home.write('.tarn/settings.json', { ui: { renderer: 'native' } });
  // On an older Node.js the classic interface starts in its place.
  const native = startTerminal(nativeNode ?? process.execPath, [entry], options);
  await native.waitForText('Type a prompt');
  await leave(native);
  rmSync(join(home.project, '.tarn'), { recursive: true });
  await measureEditor([entry, '--acp'], { ...options, requestCount: 2 });

  home.write('notes/tarn-extension.json', { name: 'notes', version: '1.0.0' });
  const commandLog = join(folder, 'commandChunks.txt');
  for (const command of COMMANDS) {
    spawnSync(process.execPath, [entry, ...command], {
      cwd: home.project,
      env: { ...env, CHUNK_LOG: commandLog },
      stdio: 'ignore',
    });
  }

  const chunks: Record<string, string[]> = JSON.parse(readFileSync(chunkRecord, 'utf8'));
  const listSources = (path: string) => {
    const ran = new Set(readFileSync(path, 'utf8').split('\n'));
    const sources = Object.entries(chunks).flatMap(([name, own]) => (ran.has(name) ? own : []));
    return [...new Set(sources)].sort();
  };
  const answers = listSources(answerLog);
  const record = {
    answers,
    // The file is long enough.
    sessions: listSources(log).filter(source => !answers.includes(source)),
    commands: listSources(commandLog),
  };
  replaceFile(startRecord, `${JSON.stringify(record, null, 2)}\n`);
  const { size } = new Set(Object.values(chunks).flat());
  console.log(
    `Of ${size} sources an answer runs ${answers.length}, a session ${record.sessions.length} more, commands ${record.commands.length}.`,
  );
} finally {
  await model.close();
  home.remove();
  rmSync(folder, { recursive: true, force: true });
}

async function leave(terminal: ReturnType<typeof startTerminal>): Promise<void> {
  terminal.press('ctrl+c');
  await terminal.waitForText('again to leave');
  terminal.press('ctrl+c');
  await terminal.exit();
  await terminal.close();
}
