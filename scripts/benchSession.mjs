import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Records one turn in a folder, and as many more as make a long session.
 *
 * @param {{ command: string[], env: NodeJS.ProcessEnv, cwd: string, entries: number }} options
 */
export function recordLongSession({ command, env, cwd, entries }) {
  const id = randomUUID();
  const options = { env, cwd, stdio: /** @type {const} */ ('ignore') };
  spawnSync(process.execPath, [...command, '-p', 'hi', '--session-id', id], options);
  const home = env['TARN_HOME'] ?? '';
  const names = readdirSync(home, { recursive: true, encoding: 'utf8' });
  const file = join(home, names.find(name => name.endsWith(`${id}.jsonl`)) ?? 'missing');
  const records = readFileSync(file, 'utf8')
    .trim()
    .split('\n')
    .map(line => JSON.parse(line));
  const turn = records.filter(({ type }) => type === 'user' || type === 'assistant');
  let parentUuid = records.at(-1).uuid;
  const lines = Array.from({ length: entries - turn.length }, (_, index) => {
    const uuid = randomUUID();
    const line = JSON.stringify({ ...turn[index % turn.length], uuid, parentUuid });
    parentUuid = uuid;
    return line;
  });
  appendFileSync(file, `${lines.join('\n')}\n`);
  return id;
}
