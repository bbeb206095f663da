// Plays one fake program: node fakeProgram.mjs <folder> <name> [arguments...]
// The folder holds the behaviour, <name>.json, and gets the record, calls.jsonl.
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';

const [folder = '', name = '', ...programArguments] = process.argv.slice(2);

/** @type {import('./createFakePrograms.ts').FakeBehaviour} */
const usual = JSON.parse(readFileSync(join(folder, `${name}.json`), 'utf8'));
/**
 * Help replaces the behaviour as a whole, and `findAnswer` is not called for it, so a request for
 * help uses up none of an answer's `times`.
 */
const asksForHelp = usual.help !== undefined && programArguments[0] === '--help';
/**
 * A matching answer is not merged with the usual behaviour: if it names no exit code, the call
 * ends with 0 even where the usual one is 1.
 */
const behaviour = asksForHelp ? { stdout: usual.help } : (findAnswer() ?? usual);

/** @param {object} members */
const record = members =>
  appendFileSync(
    join(folder, 'calls.jsonl'),
    `${JSON.stringify({ name, pid: process.pid, ...members })}\n`,
  );

// Comes before anything that can wait, so that a call that hangs or is killed still leaves its
// start. Later entries of the same call share its pid.
record({
  arguments: programArguments,
  cwd: process.cwd(),
  startedAt: Date.now(),
  ...(behaviour.recordsEnv && { env: process.env }),
});
for (const signal of /** @type {const} */ (['SIGTERM', 'SIGINT', 'SIGHUP'])) {
  // A signal with a listener no longer ends the process by itself, hence the explicit exit.
  process.on(signal, () => {
    record({ endedAt: Date.now(), signal });
    process.exit(1);
  });
}

if (behaviour.recordsStdin || behaviour.keeps) {
  const stdin = await text(process.stdin);
  record({ stdin });
  // Without input the options become the value: `--mr 7 --body hi` is kept as
  // `{"mr":7,"body":"hi"}`. `listKept` parses line by line, so input has to be JSON on one line.
  const value = stdin.trim() || JSON.stringify(readOptions());
  if (behaviour.keeps) appendFileSync(keptFile(behaviour.keeps), `${value}\n`);
}
const edited = programArguments.at(-1);
if (behaviour.writesFile !== undefined && edited) writeFileSync(edited, behaviour.writesFile);
// Its loop has no end, so nothing below runs for such a behaviour; a signal stops it.
if (behaviour.streamsFile) await streamLines(behaviour.streamsFile);
await wait(behaviour.delayMs ?? 0);
process.stderr.write(behaviour.stderr ?? '');
const kept = behaviour.prints ? listKept(behaviour.prints) : [];
// Exits only once the output is written, since `process.exit` can cut off what is still on its way
// to a pipe.
process.stdout.write([behaviour.stdout ?? '', ...kept].join(''), () => {
  record({ endedAt: Date.now() });
  process.exit(behaviour.exitCode ?? 0);
});

/** @param {string} file */
async function streamLines(file) {
  const place = `${file}.taken`;
  while (true) {
    const taken = existsSync(place) ? Number(readFileSync(place, 'utf8')) : 0;
    const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
    // Only whole lines go out: of `ab\ncd` the first three characters are sent, and `cd` waits for
    // its line feed.
    const end = text.lastIndexOf('\n') + 1;
    if (end > taken) {
      writeFileSync(place, `${end}`);
      process.stdout.write(text.slice(taken, end));
    }
    await wait(20);
  }
}

/** What follows each `--name`. */
function readOptions() {
  const named = programArguments.flatMap((word, index) => {
    const value = programArguments[index + 1] ?? '';
    return word.startsWith('--')
      ? [[word.slice(2), /^\d+$/.test(value) ? Number(value) : value]]
      : [];
  });
  return Object.fromEntries(named);
}

/** @param {string} kind */
function keptFile(kind) {
  return join(folder, `${name}.${kind}.kept`);
}

/** @param {NonNullable<import('./createFakePrograms.ts').FakeBehaviour['prints']>} wanted */
function listKept({ kept, member, with: added, asList, names = {} }) {
  if (!existsSync(keptFile(kept))) return asList ? ['[]'] : [];
  const values = readFileSync(keptFile(kept), 'utf8')
    .split('\n')
    .filter(Boolean)
    .flatMap(line => (member ? JSON.parse(line)[member] : [JSON.parse(line)]));
  const items = values.map((value, index) => {
    // Members of the value override the counted `id`, and `added` overrides both.
    const members = Object.entries(value).map(([key, it]) => [names[key] ?? key, it]);
    return { id: index + 1, ...Object.fromEntries(members), ...added };
  });
  return asList ? [JSON.stringify(items)] : items.map(item => `${JSON.stringify(item)}\n`);
}

function findAnswer() {
  const line = programArguments.join(' ');
  return usual.answers?.find(({ pattern, times }, index) => {
    if (!new RegExp(pattern, 's').test(line)) return false;
    if (times === undefined) return true;
    // Each call is a new process, so the count lives in a file that grows by one dot per match.
    // With `times: 1` the second call finds two dots and moves on to later answers. The index
    // keeps answers with equal patterns apart.
    const file = join(folder, `${name}.${index}.count`);
    appendFileSync(file, '.');
    return readFileSync(file, 'utf8').length <= times;
  });
}
