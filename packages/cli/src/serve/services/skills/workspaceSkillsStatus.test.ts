/*
 * Runs the provider on real files in a temporary home, with one skill in the project and one,
 * disabled by the settings, for the user. It shows that a reading is kept until `invalidate`, and
 * that lack of trust removes the skills of the project.
 */
import { join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createWorkspaceSkillsStatusProvider } from './workspaceSkillsStatus.ts';

test('without an agent, the skills are read once, and again when they have changed', async () => {
  const home = createTestHome();
  onTestFinished(home.remove);
  // The variables must be set before the provider first reads, since they lead it to the temporary
  // home.
  for (const [name, value] of Object.entries(home.env)) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());
  const write = (folder: string, name: string) =>
    home.write(
      join(folder, 'skills', name, 'SKILL.md'),
      `---\nname: ${name}\ndescription: d\n---\nDo.`,
    );
  write(join(home.project, '.tarn'), 'ofproject');
  write(home.tarnHome, 'ofuser');
  home.write(join(home.tarnHome, 'settings.json'), { skills: { disabled: ['ofuser'] } });

  const trusted = createWorkspaceSkillsStatusProvider();
  const list = async (provide: typeof trusted) =>
    (await provide(home.project)).skills
      .filter(({ level }) => level !== 'bundled')
      .map(({ name, enabled }) => [name, enabled]);
  expect(await list(trusted)).toEqual([
    ['ofproject', true],
    ['ofuser', false],
  ]);
  write(home.tarnHome, 'later');
  // The third skill is already on disk, but the kept reading still answers with two.
  expect(await list(trusted)).toHaveLength(2);
  trusted.invalidate(home.project);
  expect(await list(trusted)).toHaveLength(3);
  const untrusted = createWorkspaceSkillsStatusProvider({ workspaceTrusted: false });
  expect((await list(untrusted)).map(([name]) => name)).toEqual(['later', 'ofuser']);
});
