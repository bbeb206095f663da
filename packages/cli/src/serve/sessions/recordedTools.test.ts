/*
 * Checks that RecordedTools gives recorded calls their titles while the session's folder exists,
 * and plain names once it is gone. One model message with all the calls is loaded, then
 * createToolPresentation resolves the titles.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { createToolPresentation } from '@tarn-code/core/sessions/replay/replayPresentation';
import { expect, test } from 'vitest';
import { RecordedTools } from './recordedTools.ts';

const folder = tmpdir();
/**
 * The path lies inside the folder, so its title shows it relative to that folder.
 */
const CALLS: [name: string, args: object, title: string][] = [
  ['read_file', { file_path: join(folder, 'src/a.ts') }, 'Read: src/a.ts'],
  // Needs a running session.
  ['skill', { skill: 'tides' }, 'skill'],
  ['mcp__sea__tides', {}, 'mcp__sea__tides'],
];

test.each([
  ['as the session named them', folder, CALLS.map(([, , title]) => title)],
  ['plainly when its folder is gone', join(folder, 'gone'), CALLS.map(([name]) => name)],
])('calls are named %s', async (_case, cwd, titles) => {
  const parts = CALLS.map(([name, args]) => ({ functionCall: { name, args } }));
  // A copy, because process.env compared with itself would be equal whatever loadFor had changed.
  const env = { ...process.env };
  const tools = new RecordedTools();
  await tools.loadFor([{ cwd, message: { role: 'model', parts } } as ChatRecord]);
  const { resolveToolMetadata } = createToolPresentation({
    sessionId: 's',
    sendUpdate: async () => {},
    config: tools,
  });
  expect(CALLS.map(([name, args]) => resolveToolMetadata(name, args)?.title)).toEqual(titles);
  // The process belongs to many sessions.
  expect(process.env).toEqual(env);
});
