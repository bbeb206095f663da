import { randomUUID } from 'node:crypto';
import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';

let server: ModelServer;
let home: TestHome;

beforeEach(async () => {
  server = await startModelServer();
  home = createTestHome();
  home.trustProject();
  home.write(join(home.tarnHome, 'settings.json'), { ui: { useTerminalBuffer: true } });
  Object.assign(home.env, server.env);
});

afterEach(async () => {
  await server.close();
  home.remove();
});

async function start(options: { columns: number; rows: number }, ...programArguments: string[]) {
  const terminal = startTarn(programArguments, { ...{ home, env: server.env }, ...options });
  await terminal.waitForText('Type a prompt');
  return terminal;
}

/** A session with as many answers as wanted; the first and the last can be told. */
async function recordSession(count: number): Promise<string> {
  server.addSteps({ text: 'Answer 1.' });
  await runTarn(['-p', 'Question 1'], { home });
  const file = readdirSync(home.tarnHome, { recursive: true, encoding: 'utf8' }).find(name =>
    /chats.[^.]*\.jsonl$/.test(name),
  );
  const path = join(home.tarnHome, file ?? 'missing');
  const records = readFileSync(path, 'utf8').trim().split('\n').map(line => JSON.parse(line));
  let parentUuid = records.at(-1).uuid;
  const turn = records.filter(({ type }) => type === 'user' || type === 'assistant');
  const lines: string[] = [];
  for (let number = 2; number <= count; number++) {
    for (const record of turn) {
      const text = JSON.stringify(record)
        .replaceAll('Question 1', `Question ${number}`)
        .replaceAll('Answer 1.', `Answer ${number}.`);
      const uuid = randomUUID();
      lines.push(JSON.stringify({ ...JSON.parse(text), uuid, parentUuid }));
      parentUuid = uuid;
    }
  }
  appendFileSync(path, `${lines.join('\n')}\n`);
  return /([0-9a-f-]{36})\.jsonl$/.exec(path)?.[1] ?? '';
}

test('look', async () => {
  const id = await recordSession(2500);
  const terminal = await start({ columns: 80, rows: 24 }, '--resume', id);
  await terminal.waitForText('Answer 2500.');
  const show = (label: string) => console.log(label, '\n' + terminal.screen().lines.join('\n'));
  show('start');
  terminal.press('pageup');
  await new Promise(r => setTimeout(r, 500));
  show('pageup');
  terminal.press('ctrl+home');
  await new Promise(r => setTimeout(r, 500));
  show('home');
  terminal.press('ctrl+end');
  await new Promise(r => setTimeout(r, 500));
  show('end');
  await terminal.type('/quit\n');
  const exit = await terminal.exit();
  console.log(exit);
  show('left');
  await terminal.close();
});
