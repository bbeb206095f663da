import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import { loadOutputStyle, loadUserMemory } from './modelTexts.ts';

const home = useTestHome();

test('a session reads its own context files, rules and style', async () => {
  home.write('NOTES.md', 'project notes');
  home.write('.tarn/rules/r.md', '---\npaths: "*.ts"\n---\nrule text');
  home.write('.tarn/output-styles/calm.md', 'Be calm.');
  const notices: unknown[] = [];
  const config = new Config({
    targetDir: home.project,
    contextFileNames: ['NOTES.md'],
    outputStyleName: 'Calm',
  });
  Object.assign(config, {
    hookSystem: {
      hasHooksForEvent: () => true,
      fireInstructionsLoadedEvent: async (...notice: unknown[]) => notices.push(notice.slice(1, 3)),
    },
  });
  expect(await loadUserMemory(config)).toContain('project notes');
  await loadUserMemory(config);
  expect(notices).toEqual([
    ['project', 'session_start'],
    ['project', 'refresh'],
  ]);
  config.getConditionalRules()?.noteFile('x.ts');
  expect(config.getConditionalRules()?.takeReminder()).toContain('rule text');
  expect(await loadOutputStyle(config)).toMatchObject({ name: 'calm', source: 'project' });

  config.outputStyleName = 'gone';
  expect(await loadOutputStyle(config)).toBeUndefined();
  expect(config.getWarnings()).toEqual([expect.stringContaining('"gone"')]);
});

test('who looks for a fault gets no context files', async () => {
  home.write('TARN.md', 'project notes');
  const load = (safeMode: boolean) =>
    loadUserMemory(new Config({ targetDir: home.project, safeMode }));
  expect(await load(false)).toContain('project notes');
  expect(await load(true)).not.toContain('project notes');
});
