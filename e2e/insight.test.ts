import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { beforeEach, expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome();

beforeEach(() => {
  Object.assign(home.env, server.env);
});

const FACET = {
  goal_categories: { fix: 2 },
  outcome: 'Done',
  user_satisfaction_counts: { pleased: 1, annoyed: 0 },
  friction_counts: {},
  primary_success: 'fault_found',
  summary: 'Ends </script> here',
};

const DAY_MS = 24 * 60 * 60 * 1_000;

/** A transcript with a prompt on each of the given days ago. */
function writeSession(number: number, daysAgo: number[], members: object = {}, ending = ''): void {
  const sessionId = `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
  const folder = join(home.tarnHome, 'projects', `project-${number % 2}`, 'chats');
  const lines = daysAgo.flatMap((ago, index) =>
    (['user', 'assistant'] as const).map(type => ({
      uuid: `${number}-${index}-${type}`,
      parentUuid: type === 'assistant' ? `${number}-${index}-user` : null,
      ...{ sessionId, type, cwd: `/home/user/project-${number % 2}`, version: '1' },
      timestamp: new Date(Date.now() - ago * DAY_MS).toISOString(),
      message: {
        role: type === 'user' ? 'user' : 'model',
        parts: [{ text: `${type} says </script> in ${number}` }],
      },
      ...members,
    })),
  );
  mkdirSync(folder, { recursive: true });
  const text = lines.map(line => `${JSON.stringify(line)}\n`).join('');
  writeFileSync(join(folder, `${sessionId}.jsonl`), text + ending);
}

test('a report of past sessions, of which only new ones are judged the next time', async () => {
  writeSession(1, [2, 1, 0]);
  writeSession(2, [9, 8], {}, '{"uuid":"torn","type":"us');
  writeSession(3, [5]);
  writeSession(4, [30, 29], { forkedFrom: { sessionId: 'x', messageUuid: 'y' } });
  server.addSteps(
    { when: { body: '<session>' }, times: 2, text: JSON.stringify(FACET) },
    { when: { body: '<findings>' }, times: 'always', text: 'You fix <b>faults</b>.' },
  );

  const terminal = startTarn([], { home, env: server.env, columns: 100, rows: 40 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('/insight\n');
  await terminal.waitForText('in 6 requests');
  await terminal.waitForText('The report is ready');
  expect(server.requests).toHaveLength(6);
  await terminal.close();

  const path = join(home.tarnHome, 'insights', 'report.html');
  expect(statSync(path).mode & 0o777).toBe(0o600);
  const shown = drawPage(readFileSync(path, 'utf8'));
  expect(shown).toContain('3 Sessions 6 Prompts 6 Active days 3 Current streak in days');
  expect(shown).toContain('You fix <b>faults</b>.');
  expect(shown).toContain('fix 4');
  expect(shown).toContain('done 2');

  const again = await runTarn(['-p', '/insight'], { home });
  expect(again.stdout).toContain(path);
  expect(server.requests).toHaveLength(10);
});

test('Escape stops, and what was found by then is kept', async () => {
  writeSession(1, [2, 1]);
  writeSession(2, [4, 3]);
  server.addSteps(
    { when: { body: 'in 1' }, text: JSON.stringify(FACET) },
    { when: { body: 'in 2' }, text: JSON.stringify(FACET), hold: 'second' },
  );
  const terminal = startTarn([], { home, env: server.env, columns: 100, rows: 40 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('/insight\n');
  const facets = join(home.tarnHome, 'insights', 'facets');
  await expect.poll(() => existsSync(facets) && readdirSync(facets).length).toBe(1);
  await terminal.waitForText('50%');
  await terminal.type('\x1b');
  await terminal.waitForText('Command cancelled.');
  expect(readdirSync(facets)).toHaveLength(1);
  await terminal.close();
});

/** Runs the scripts of the page as a browser without a network does, and gives what is to be read. */
function drawPage(html: string): string {
  interface Node {
    children: Array<Node | string>;
    style: { setProperty(): void };
    append(...children: Array<Node | string>): void;
  }
  const create = (): Node => ({
    children: [],
    style: { setProperty: () => {} },
    append(...children) {
      this.children.push(...children);
    },
  });
  const report = create();
  const document = { getElementById: () => report, createElement: create };
  const page: Record<string, unknown> = { document, addEventListener: () => {} };
  page['window'] = page;
  const scripts = [...html.matchAll(/<script>([\s\S]*?)<\/script>/g)];
  expect(scripts).toHaveLength(2);
  for (const [, script = ''] of scripts) runInNewContext(script, page);
  const read = (node: Node | string): string =>
    typeof node === 'string' ? node : node.children.map(read).join(' ');
  return read(report).replace(/\s+/g, ' ');
}
