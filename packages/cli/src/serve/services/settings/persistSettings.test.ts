import { withFileLock } from '@tarn-code/core/utils/files/fileLock';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { parseJsoncObject } from '../../../utils/jsoncEditor.ts';
import { openWorkspaceSettings, persistEntry, persistSettings } from './persistSettings.ts';
import { prepareServersWrite, readEffectiveValue } from './settingsWrites.ts';

const files = useTestHome();
const project = () => ({ workspaceCwd: files.project, trusted: true });
const write = (scope: 'User' | 'Workspace', key: string, value: unknown) => ({ scope, key, value });

test('while another program has the file, the daemon does other things', async () => {
  files.write(files.userFile, {});
  let ticks = 0;
  const timer = setInterval(() => ticks++, 5);
  const holding = withFileLock(files.userFile, () => new Promise(end => setTimeout(end, 300)));
  await persistSettings(project(), [write('User', 'ui.theme', 'x')]);
  clearInterval(timer);
  await holding;
  expect(ticks).toBeGreaterThan(15);
  expect(parseJsoncObject(files.read(files.userFile))).toEqual({ ui: { theme: 'x' } });
});

test('a write that comes half through says which half; a broken file is left alone', async () => {
  const writes = [write('User', 'ui.theme', 'x'), write('Workspace', 'ui.theme', 'y')];
  let checks = 0;
  const closeBeforeSecondFile = () => {
    if (++checks > 2) throw new Error('closed');
  };
  await expect(persistSettings(project(), writes, closeBeforeSecondFile)).rejects.toMatchObject({
    message: expect.stringMatching(
      /committed=1\/2, failedKey=ui.theme, failedScope=Workspace\): closed/,
    ),
    committedWrites: writes.slice(0, 1),
  });
  files.write(files.userFile, '{ half');
  await expect(persistSettings(project(), writes)).rejects.toMatchObject({
    code: 'settings_unreadable',
  });
  expect(files.read(files.userFile)).toBe('{ half');
});

test('secrets come back to where they stood, and references stay references', async () => {
  const stored = {
    url: 'https://u:hidden@h.test/?key=hidden',
    headers: { A: 'hidden', B: '$TOKEN' },
    oauth: { clientId: 'me', clientSecret: 'hidden' },
  };
  const text = JSON.stringify({ mcpServers: { a: stored, b: { command: 'x', args: ['$HOME'] } } });
  files.write(files.userFile, text);
  const shown = readEffectiveValue(openWorkspaceSettings(project()), 'mcpServers');
  expect(JSON.stringify(shown)).not.toContain('hidden');
  expect(shown).toMatchObject({ b: { args: ['$HOME'] } });
  await persistEntry(project(), prepareServersWrite('User', shown));
  expect(parseJsoncObject(files.read(files.userFile))).toEqual(JSON.parse(text));

  const renamed = { env: { K: '[redacted]' }, command: 'x', args: ['--token', '[redacted]'] };
  const mutation = { operation: 'set' as const, name: 'new' };
  const change = persistEntry(project(), prepareServersWrite('User', renamed, mutation));
  await expect(change).rejects.toMatchObject({ status: 400, code: 'hidden_secret' });
  expect(files.read(files.userFile)).not.toContain('[redacted]');
});
