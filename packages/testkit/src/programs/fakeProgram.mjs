// Plays one fake program: node fakeProgram.mjs <folder> <name> [arguments...]
// The folder holds the behaviour, <name>.json, and gets the record, calls.jsonl.
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';

const [folder = '', name = '', ...programArguments] = process.argv.slice(2);

/** @type {import('./createFakePrograms.ts').FakeBehaviour} */
const usual = JSON.parse(readFileSync(join(folder, `${name}.json`), 'utf8'));
const asksForHelp = usual.help !== undefined && programArguments[0] === '--help';
const behaviour = asksForHelp ? { stdout: usual.help } : (findAnswer() ?? usual);

/** @param {object} members */
const record = members =>
  appendFileSync(
    join(folder, 'calls.jsonl'),
    `${JSON.stringify({ name, pid: process.pid, ...members })}\n`,
  );

record({
  arguments: programArguments,
  cwd: process.cwd(),
  startedAt: Date.now(),
  ...(behaviour.recordsEnv && { env: process.env }),
});
for (const signal of /** @type {const} */ (['SIGTERM', 'SIGINT', 'SIGHUP'])) {
  process.on(signal, () => {
    record({ endedAt: Date.now(), signal });
    process.exit(1);
  });
}

if (behaviour.recordsStdin) record({ stdin: await text(process.stdin) });
const edited = programArguments.at(-1);
if (behaviour.writesFile !== undefined && edited) writeFileSync(edited, behaviour.writesFile);
await wait(behaviour.delayMs ?? 0);
process.stderr.write(behaviour.stderr ?? '');
process.stdout.write(behaviour.stdout ?? '', () => {
  record({ endedAt: Date.now() });
  process.exit(behaviour.exitCode ?? 0);
});

function findAnswer() {
  const line = programArguments.join(' ');
  return usual.answers?.find(({ pattern, times }, index) => {
    if (!new RegExp(pattern, 's').test(line)) return false;
    if (times === undefined) return true;
    const file = join(folder, `${name}.${index}.count`);
    appendFileSync(file, '.');
    return readFileSync(file, 'utf8').length <= times;
  });
}
