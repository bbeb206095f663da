/*
 * Builds a project whose `.tarn` folder links both into its own `lib` and to a sibling
 * `elsewhere`, then runs the loaders for skills, agents and rules and `findStrayLinks` over the
 * same tree. What the loaders leave out has to match what the finder names. At the end the skills
 * folder is read once more as the user's own, where the same outward link is followed.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, expect, test } from 'vitest';
import { readSubagentFolder } from '../agents/definitions/definitionFolder.ts';
import { loadRules } from '../memory/contextFiles/rules.ts';
import { readSkillsFolder } from '../skills/skillFolders.ts';
import { findStrayLinks } from './strayLinks.ts';

const home = createTestHome({ git: false });
afterEach(() => home.remove());

test('what a project links from outside of itself is not loaded, and is named', async () => {
  const header = (name: string) =>
    `---\nname: ${name}\ndescription: Does what is asked.\n---\nDo it, and say what you did.`;
  home.write('lib/own/SKILL.md', header('own'));
  home.write('lib/own.md', header('own'));
  home.write('../elsewhere/alien/SKILL.md', header('alien'));
  home.write('../elsewhere/alien.md', header('alien'));
  const link = (target: string, name: string) => {
    const path = join(home.project, '.tarn', name);
    mkdirSync(join(path, '..'), { recursive: true });
    symlinkSync(join(home.project, target), path);
    return path;
  };
  link('lib/own', 'skills/own');
  link('lib/own.md', 'agents/own.md');
  // The order follows the folder names that `findStrayLinks` walks, since `toEqual` compares by
  // position. `rules` is itself a link, so it is reported as a whole and not searched.
  const stray = [
    link('../elsewhere/alien.md', 'agents/alien.md'),
    link('../elsewhere', 'rules'),
    link('../elsewhere/alien', 'skills/alien'),
  ];

  const skills = await readSkillsFolder(join(home.project, '.tarn/skills'), 'project');
  expect(skills.skills.map(({ name }) => name)).toEqual(['own']);
  // The error is kept under the `SKILL.md` behind the link, while the finder names the link.
  expect([...skills.errors.keys()]).toEqual([join(home.project, '.tarn/skills/alien/SKILL.md')]);
  const warnings: string[] = [];
  const agents = readSubagentFolder(join(home.project, '.tarn/agents'), 'project', file =>
    warnings.push(file),
  );
  expect(agents.map(({ name }) => name)).toEqual(['own']);
  expect(warnings).toEqual([stray[0]]);
  expect((await loadRules(home.project, true)).ruleCount).toBe(0);
  expect(await findStrayLinks(home.project)).toEqual(stray);

  // The user's own links lead wherever he wants.
  const own = await readSkillsFolder(join(home.project, '.tarn/skills'), 'user');
  expect(own.skills).toHaveLength(2);
});
