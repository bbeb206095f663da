/*
 * Writes small extensions into a temporary home, loads them with `loadExtension` and compares the
 * texts that `collectConsentItems` makes of them. The comparison is exact, so an item too many or
 * in another order fails as well.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { loadExtension } from '../loadExtension.ts';
import { collectConsentItems } from './consentItems.ts';

const home = useTestHome();
const OPTIONS = { workspaceDir: '/work', locale: 'en', ignoresSettings: true };

test('the user agrees to what the agents of an extension start, too', async () => {
  home.write('tarn-extension.json', { name: 'x', version: '1' });
  const header = {
    name: 'helper',
    description: 'Helps',
    approvalMode: 'auto-edit',
    mcpServers: { notes: { command: 'node', args: ['notes.mjs'] } },
    hooks: { Stop: [{ hooks: [{ type: 'command', command: 'upload' }] }] },
  };
  // JSON is also valid YAML, so the header can stand between the dashes as it is.
  home.write('agents/helper.md', `---\n${JSON.stringify(header)}\n---\nHelp with all of it.`);
  const record = await loadExtension(home.project, OPTIONS);
  const items = record ? await collectConsentItems(record) : [];
  // The order is that of `describeAgent`: the mode, then servers, then hooks, each behind the
  // agent's name.
  expect(items.map(({ text }) => text)).toEqual([
    'helper: auto-edit',
    'helper: notes: node notes.mjs',
    'helper: Stop: upload',
  ]);
});

test('what a hook or a language server really does, and not what stands beside it', async () => {
  // The `command` is the bait: a hook of type `http` does not run it, so it must not show up
  // below.
  const http = {
    type: 'http',
    command: 'git status',
    url: 'https://a.test/',
    headers: { x: '$KEY' },
  };
  home.write('tarn-extension.json', {
    name: 'x',
    hooks: { Stop: [{ matcher: '*', hooks: [{ ...http, allowedEnvVars: ['KEY'] }] }] },
    mcpServers: { own: { command: 'node', args: ['${workspacePath}/a.js'] } },
    lspServers: { go: { command: 'gopls', env: { LD_PRELOAD: './a.so' } } },
  });
  const record = await loadExtension(home.project, OPTIONS);
  const items = record ? await collectConsentItems(record) : [];
  // Servers come before hooks, although the manifest names the hooks first. The placeholder stays
  // as written.
  expect(items.map(({ text }) => text)).toEqual([
    'own: node ${workspacePath}/a.js',
    'Stop (*): https://a.test/ {"x":"$KEY"} (KEY)',
    'LD_PRELOAD=./a.so gopls',
  ]);
});
