import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  contextForPromptId,
  resolveOpenAILogDir,
  sessionIdFromPromptId,
  writeRequestCapture,
} from './requestCapture.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarn-capture-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('captures are private, sorted by name, and git does not see them', async () => {
  execFileSync('git', ['init', '-q'], { cwd: folder });
  const target = resolveOpenAILogDir(undefined, folder);
  const error = Object.assign(new Error('Bearer abcdefghijkl refused'), { status: 401 });
  const paths = await Promise.all([
    writeRequestCapture(target, {
      context: contextForPromptId('s1########2'),
      request: { model: 'm' },
      response: { id: 'r' },
    }),
    writeRequestCapture(target, { request: {}, error }),
  ]);

  expect(readdirSync(target).filter(name => name.endsWith('.json'))).toHaveLength(2);
  expect([...paths].sort()).toEqual(paths);
  expect(paths[0]).toMatch(/openai-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d\.\d{3}Z-[\da-f]{8}\.json$/);
  expect(JSON.parse(readFileSync(paths[0], 'utf8'))).toMatchObject({
    context: { promptId: 's1########2', sessionId: 's1' },
    request: { model: 'm' },
    response: { id: 'r' },
  });
  const failed = readFileSync(paths[1], 'utf8');
  expect(JSON.parse(failed)).toMatchObject({ error: { status: 401 } });
  expect(failed).not.toContain('abcdefghijkl');
  expect(execFileSync('git', ['status', '--porcelain'], { cwd: folder }).toString()).toBe('');
  if (process.platform !== 'win32') {
    expect(statSync(target).mode & 0o777).toBe(0o700);
    expect(statSync(paths[0]).mode & 0o777).toBe(0o600);
  }
});

test('a folder that was there before stays as it is', async () => {
  const existing = join(folder, 'own');
  mkdirSync(existing);
  await writeRequestCapture(existing, { request: {} });
  expect(readdirSync(existing)).toEqual([expect.stringMatching(/^openai-/)]);
});

test.each([
  [undefined, '/w/logs/openai'],
  ['~', homedir()],
  ['~/logs', join(homedir(), 'logs')],
  ['~bob/logs', '/w/~bob/logs'],
  ['../x', '/x'],
  ['/a//b/./c', '/a/b/c'],
])('captures for the setting %s go to %s', (custom, expected) => {
  expect(resolveOpenAILogDir(custom, resolve('/w'))).toBe(resolve(expected));
});

const UUID = '0b7e2f4a-9c1d-4e5f-8a6b-1c2d3e4f5a6b';
test.each([
  ['s1########12', 's1'],
  ['########12', undefined],
  [UUID, UUID],
  ['s1#agent#3', 's1'],
  ['s1#3', undefined],
])('the session of prompt %s is %s', (promptId, sessionId) => {
  expect(sessionIdFromPromptId(promptId)).toBe(sessionId);
  expect(contextForPromptId(` ${promptId} `)?.promptId).toBe(promptId);
  expect(contextForPromptId(' ')).toBeUndefined();
});
