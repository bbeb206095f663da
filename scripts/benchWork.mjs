// What whole sessions cost: work whose price once grew with its square is measured in two sizes.
import { spawn } from 'node:child_process';
import { readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { recordLongSession } from './benchSession.mjs';

/** Seen when the prompt can be used. The cursor colours the first letter of the line, so that is left out. */
export const PROMPT = '/ for commands';
const END = 'All of it is done.';
const ROUNDS = 3;
const SETTLING_MS = 1500;
const CALLS = 100;
const FILES_PER_PROMPT = 10;
const WRITES_AT_ONCE = [100, 1000];
const RESUMED_RECORDS = 50_000;
const MOST_FILES = 400;
const CODE_LINE = 'export const value: number = compute(1, "two"); // why this one\n';

/**
 * What the model answers to the prompts below, and to any other.
 *
 * @returns {import('../packages/testkit/src/modelServer/scriptTypes.ts').ModelStep[]}
 */
export function createWork() {
  const list = (/** @type {number} */ length) => Array.from({ length }, (_, index) => index);
  const writing = list(MOST_FILES / FILES_PER_PROMPT).map(prompt => ({
    when: { lastMessage: writePrompt(prompt) },
    times: /** @type {const} */ ('always'),
    toolCalls: list(FILES_PER_PROMPT).map(file => ({
      name: 'write_file',
      arguments: { file_path: `written/${prompt}-${file}.txt`, content: 'new' },
    })),
  }));
  const writingAtOnce = WRITES_AT_ONCE.map(count => ({
    when: { lastMessage: writeAtOncePrompt(count) },
    times: /** @type {const} */ ('always'),
    toolCalls: list(count).map(file => ({
      name: 'write_file',
      arguments: { file_path: `at-once/${count}-${file}.txt`, content: 'new' },
    })),
  }));
  return [
    ...writing,
    ...writingAtOnce,
    {
      when: { lastMessage: READ_PROMPT },
      times: 'always',
      toolCalls: list(CALLS).map(line => ({
        name: 'read_file',
        arguments: { file_path: 'read.txt', offset: line, limit: 1 },
      })),
    },
    ...[0.5, 1].map(size => ({
      when: { lastMessage: codePrompt(size) },
      times: /** @type {const} */ ('always'),
      text: [
        '```ts\n',
        ...list((size * 1_000_000) / CODE_LINE.length / 10).map(() => CODE_LINE.repeat(10)),
        `\`\`\`\n\n${END}`,
      ],
    })),
    { text: END, times: 'always' },
  ];
}

const READ_PROMPT = 'read every line';
const writePrompt = (/** @type {number} */ index) => `write part ${index} of the files`;
const writeAtOncePrompt = (/** @type {number} */ count) => `write the ${count} files at once`;
const codePrompt = (/** @type {number} */ megabytes) => `show ${megabytes} MB of code`;

/** The model below is stubborn. */
export const workSettings = { model: { skipLoopDetection: true } };

/**
 * The files of 40 extensions, by their paths.
 *
 * @returns {Record<string, string>}
 */
export function createExtensions() {
  /** @type {Record<string, string>} */
  const files = {};
  for (let index = 0; index < 40; index++) {
    const name = `ext-${index}`;
    files[`${name}/tarn-extension.json`] = JSON.stringify({ name, version: '1.0.0' });
    for (let part = 0; part < 5; part++) {
      const skill = `${name}-${part}`;
      files[`${name}/commands/do-${part}.md`] = '---\ndescription: Do it\n---\nDo it now.\n';
      files[`${name}/skills/${skill}/SKILL.md`] =
        `---\nname: ${skill}\ndescription: All about it\n---\nRead this.\n`;
    }
  }
  return files;
}

/** What has to lie in the project. */
export const workFiles = { 'read.txt': 'a line\n'.repeat(CALLS) };

/**
 * @typedef {{
 *   command: string[],
 *   env: Record<string, string | undefined>,
 *   cwd: string,
 *   startInTerminal: (command: string[]) => {
 *     see: (text: string) => Promise<void>, type: (text: string) => void, end: () => Promise<void>,
 *   },
 *   nextRequest: (text: string) => Promise<SeenRequest>,
 * }} Bench
 * @typedef {{ at: number, size: number }} SeenRequest
 */

/**
 * Prints a line for each kind of work. `nextRequest` tells when the model is asked for the next time
 * with such a last message.
 *
 * @param {Bench} bench
 */
export async function measureWork(bench) {
  /** @type {number[]} */
  const durations = [];
  /** @type {number[]} */
  const drawnDurations = [];
  // Taking turns, because other work on the machine slows both alike.
  for (let round = 0; round < ROUNDS; round++) {
    durations.push(await measureCalls(bench, 'a line', () => runHeadless(bench, READ_PROMPT)));
    drawnDurations.push(await measureCalls(bench, 'a line', () => submit(bench, READ_PROMPT)));
  }
  const headless = median(durations);
  const drawn = median(drawnDurations);
  print(`${CALLS} tool calls, -p`, `${headless.toFixed(0)} ms`);
  print(
    `${CALLS} tool calls, interface`,
    `${drawn.toFixed(0)} ms`,
    `x ${(drawn / headless).toFixed(2)} of -p  (goal: 1.5)`,
  );
  for (const count of WRITES_AT_ONCE) {
    const prompt = writeAtOncePrompt(count);
    const duration = await measureCalls(bench, 'Created', () => runHeadless(bench, prompt));
    const goal = count === 1000 ? '(goal: 5000)' : '';
    print(`${count} files written at once`, `${duration.toFixed(0)} ms`, goal);
  }
  const asked = bench.nextRequest('');
  await runHeadless(bench, 'hello');
  print('first request, characters', String((await asked).size), '(goal: 27000)');
  const resumed = await measureResume(bench);
  print(`${RESUMED_RECORDS} records shown again`, `${resumed.toFixed(0)} ms`, '(goal: 1000)');
  for (const size of [0.5, 1]) {
    const duration = await submit(bench, codePrompt(size));
    print(
      `${size} MB in one code block`,
      `${duration.toFixed(0)} ms`,
      size === 1 ? '(goal: 3000)' : '',
    );
  }
  for (const files of [MOST_FILES / 2, MOST_FILES]) {
    const size = await measureTranscript(bench, files);
    print(
      `transcript, ${files} changed files`,
      `${(size / 1000).toFixed(0)} kB`,
      files === MOST_FILES ? '(goal: 1000)' : '',
    );
  }
}

/**
 * From the start of the program to the end of the conversation on the screen.
 *
 * @param {Bench} bench
 */
async function measureResume({ command, env, cwd, startInTerminal }) {
  const id = recordLongSession({ command, env, cwd, entries: RESUMED_RECORDS });
  const startedAt = performance.now();
  const terminal = startInTerminal([...command, '--resume', id]);
  await terminal.see(END);
  const duration = performance.now() - startedAt;
  await terminal.end();
  return duration;
}

/**
 * @param {Bench} bench
 * @param {string} prompt
 */
async function runHeadless({ command, cwd, env }, prompt) {
  const run = spawn(process.execPath, [...command, '-y', '-p', prompt], {
    cwd,
    env,
    stdio: 'ignore',
  });
  await new Promise(resolve => run.once('close', resolve));
}

export function median(/** @type {number[]} */ values) {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0;
}

/** @param {string[]} cells */
function print(name = '', value = '', ...cells) {
  console.log([name.padEnd(32), value.padStart(9), ...cells].join('  ').trimEnd());
}

/**
 * From the model's answer to the request that brings all results.
 *
 * @param {Bench} bench
 * @param {string} result What the last result says.
 * @param {() => Promise<unknown>} run
 */
async function measureCalls({ nextRequest }, result, run) {
  const asked = nextRequest('');
  const answered = asked.then(() => nextRequest(result));
  await run();
  return (await answered).at - (await asked).at;
}

/**
 * From Enter to the end of the answer on the screen.
 *
 * @param {Bench} bench
 * @param {string} prompt
 */
async function submit({ command, startInTerminal }, prompt) {
  const terminal = startInTerminal([...command, '-y']);
  await terminal.see(PROMPT);
  // What the session still prepares behind the prompt is no part of the work.
  await new Promise(resolve => setTimeout(resolve, SETTLING_MS));
  terminal.type(prompt);
  await terminal.see(prompt);
  const startedAt = performance.now();
  terminal.type('\r');
  await terminal.see(END);
  const duration = performance.now() - startedAt;
  await terminal.end();
  return duration;
}

/**
 * @param {Bench} bench
 * @param {number} files
 */
async function measureTranscript({ command, cwd, env }, files) {
  rmSync(join(cwd, 'written'), { recursive: true, force: true });
  const child = spawn(process.execPath, [...command, '-y', '--input-format', 'stream-json'], {
    cwd,
    env,
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  let answered = 0;
  const ask = () => {
    if (answered * FILES_PER_PROMPT >= files) return child.stdin.end();
    const message = { role: 'user', content: writePrompt(answered) };
    return child.stdin.write(`${JSON.stringify({ type: 'user', message })}\n`);
  };
  let session = '';
  createInterface({ input: child.stdout }).on('line', line => {
    const { type, session_id } = JSON.parse(line);
    session = session_id ?? session;
    if (type !== 'result') return;
    answered++;
    ask();
  });
  ask();
  await new Promise(resolve => child.once('close', resolve));
  const home = env['TARN_HOME'] ?? '';
  const transcripts = readdirSync(home, { recursive: true, encoding: 'utf8' });
  const transcript = transcripts.find(path => path.endsWith(`${session}.jsonl`));
  if (!transcript) throw new Error('The session has left no transcript.');
  return statSync(join(home, transcript)).size;
}
