/*
 * Runs the skill manager against real folders in a temporary home, together with the real
 * configuration, permissions, hooks and agents. The tests follow a skill from being found, through
 * activation by used files, to the rules and hooks it brings and their withdrawal. Much of it
 * concerns limits: what an untrusted project may do, and where symbolic links may lead. Each test
 * gets a fresh home, and `createManager` ties a manager and its configuration together.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SubagentManager } from '../agents/definitions/subagentManager.ts';
import { Config } from '../config/config.ts';
import { HookSystem } from '../hooks/hookSystem.ts';
import { PermissionManager } from '../permissions/permissionManager.ts';
import { SkillManager } from './skillManager.ts';
import { assertRealProjectSkillPath } from './skillPaths.ts';
import { applySkillSideEffects, withdrawProjectSkills } from './skillSideEffects.ts';

let home: TestHome;
let bundled: string;

beforeEach(() => {
  home = createTestHome({ git: false });
  bundled = join(home.home, 'bundled');
  // Points the user's own folder into the test home, so that skills on the developer's machine
  // play no part.
  vi.stubEnv('TARN_HOME', home.tarnHome);
});

afterEach(() => {
  vi.unstubAllEnvs();
  home.remove();
});

/**
 * The description names the root, which lets a test tell copies of the same name apart. A `header`
 * has to end with a line break, or the closing `---` would stick to its last line.
 */
const write = (root: string, name: string, header = '') =>
  home.write(
    join(root, name, 'SKILL.md'),
    `---\nname: ${name}\ndescription: in ${root}\n${header}---\nText`,
  );

/**
 * The manager needs the configuration first, so the way back is set afterwards. The session is
 * `s`, the name under which hooks are looked up below.
 */
function createManager(parameters: object = {}): [SkillManager, Config] {
  const config = new Config({ targetDir: home.project, sessionId: 's', ...parameters });
  const manager = new SkillManager(config, bundled);
  config.skillManager = manager;
  return [manager, config];
}

test('the nearest skill of a name counts in a trusted project, links to folders too, and bad files cost only themselves', async () => {
  const project = join(home.project, '.tarn/skills');
  const user = join(home.tarnHome, 'skills');
  for (const root of [project, user, bundled]) write(root, 'same');
  write(bundled, 'help');
  write(join(home.project, 'elsewhere'), 'linked');
  symlinkSync(join(home.project, 'elsewhere/linked'), join(project, 'linked'));
  // The dangling link is passed over without an error, and so is `notes`, which has no `SKILL.md`.
  // Only `large`, one byte over the limit of 1 MiB, shows up among the errors.
  symlinkSync(join(home.home, 'nowhere'), join(project, 'dangling'));
  home.write(join(user, 'large/SKILL.md'), 'x'.repeat(1024 * 1024 + 1));
  home.write(join(user, 'notes/README.md'), 'No skill.');

  // Read through a function, so the same manager sees the change. Before trust is given, the
  // project's `same` loses to the user's, yet `linked`, which has no rival, is listed.
  let isTrusted: boolean | undefined;
  const [manager] = createManager({ readFolderTrust: () => isTrusted });
  const list = async () =>
    (await manager.listSkills()).map(({ name, level }) => `${name} ${level}`);
  expect(await list()).toEqual(['help bundled', 'linked project', 'same user']);
  isTrusted = true;
  expect(await list()).toEqual(['help bundled', 'linked project', 'same project']);
  // Asking for a level reaches the copy that the project's one hides.
  expect(await manager.loadSkill('same', 'user')).toMatchObject({ description: `in ${user}` });
  expect([...manager.getParseErrors().keys()]).toEqual([join(user, 'large/SKILL.md')]);

  const [safe] = createManager({ safeMode: true });
  expect((await safe.listSkills()).map(({ level }) => level)).toEqual(['bundled', 'bundled']);
});

// A rule that asks closes a file just as one that denies does.
test.each([{ permissionsDeny: ['Read(keys/**)'] }, { permissionsAsk: ['Read(keys/**)'] }])(
  'no skill and no agent is a link to a file that %o closes',
  async rules => {
    const text = (name: string) =>
      `---\nname: ${name}\ndescription: What it does.\n---\nDo what is asked.`;
    const folders = [join(home.project, '.tarn'), home.tarnHome];
    // Index 0 is the project and 1 the user's folder. Both links end in `keys` inside the project,
    // so it is the rule that refuses them, not the check for links that leave the project.
    for (const [index, folder] of folders.entries()) {
      home.write(`keys/${index}.md`, text(`closed${index}`));
      home.write(join(folder, 'skills/own/SKILL.md'), text(`own${index}`));
      home.write(join(folder, 'agents/own.md'), text(`own${index}`));
      mkdirSync(join(folder, 'skills/linked'));
      symlinkSync(join(home.project, `keys/${index}.md`), join(folder, 'skills/linked/SKILL.md'));
      symlinkSync(join(home.project, `keys/${index}.md`), join(folder, 'agents/linked.md'));
    }
    const [skills, config] = createManager({ ...rules, readFolderTrust: () => true });
    // Has to be in place before the first listing, since the rules are to decide what is read
    // there.
    config.permissionManager = new PermissionManager(config);
    expect((await skills.listSkills()).map(({ name }) => name)).toEqual(['own0', 'own1']);
    expect(skills.getParseErrors().size).toBe(2);
    const agents = await new SubagentManager(config).listSubagents();
    const own = agents.filter(({ level }) => level !== 'builtin').map(({ name }) => name);
    expect(own).toEqual(['own0', 'own1']);
    expect(config.getWarnings()).toHaveLength(2);
  },
);

test('used files activate skills once, by the name of a link and of its target', async () => {
  const root = join(home.project, '.tarn/skills');
  write(root, 'one', 'paths: [db/*.sql]\n');
  write(root, 'two', 'paths: [real/**]\n');
  write(root, 'three', 'paths: ["**/*.py"]\n');
  home.write('real/x.sql', '');
  symlinkSync(join(home.project, 'real'), join(home.project, 'db'));
  const [manager] = createManager();
  await manager.listSkills();
  const listener = vi.fn();
  manager.addChangeListener(listener);
  expect(manager.matchAndActivateByPaths(['/etc/x.py', '../x.py'])).toEqual([]);
  expect(manager.matchAndActivateByPaths(['db/x.sql', join(home.project, 'db/x.sql')])).toEqual([
    'one',
    'two',
  ]);
  expect(manager.matchAndActivateByPaths(['db/x.sql'])).toEqual([]);
  // Of the three calls only the second activated something, and its two skills are announced
  // together.
  expect(listener).toHaveBeenCalledTimes(1);
});

// The number is how many rules and how many hooks are expected. Undecided trust counts like none.
test.each([
  [true, 1],
  [undefined, 0],
])('hooks and tools of a project in which trust is %s', async (isTrusted, count) => {
  const hooks = 'hooks: { Stop: [{ hooks: [{ type: command, command: lint }] }] }\n';
  write(join(home.project, '.tarn/skills'), 'a', `allowedTools: ["Bash(make *)"]\n${hooks}`);
  const [manager, config] = createManager({ readFolderTrust: () => isTrusted });
  config.permissionManager = new PermissionManager(config);
  config.hookSystem = new HookSystem(config);
  const skill = await manager.loadSkill('a');
  // Twice, as when the model loads it again after a summary.
  for (const each of [skill, skill]) if (each) applySkillSideEffects(config, each);
  expect(config.permissionManager.listRules()).toHaveLength(count);
  const getHooks = () => config.hookSystem?.getSessionHooksManager().getHooksForEvent('s', 'Stop');
  expect(getHooks()).toHaveLength(count);
  withdrawProjectSkills(config);
  expect(config.permissionManager.listRules()).toEqual([]);
  expect(getHooks()).toEqual([]);
});

test('nothing is written through a link that leads out of the folder of the skills', async () => {
  const root = join(home.project, '.tarn/skills');
  const check = (path: string) => assertRealProjectSkillPath(join(root, path), home.project);
  // Neither the skill nor the folder of skills exists yet, and that must not be an error.
  await check('new/SKILL.md');
  home.write(join(root, 'own/SKILL.md'), '');
  home.write(join(home.home, 'outside/x'), '');
  symlinkSync(join(home.home, 'outside'), join(root, 'way'));
  symlinkSync(join(home.home, 'nothing'), join(root, 'dangling'));
  await check('own/SKILL.md');
  await check('new/deeper/SKILL.md');
  await expect(check('way/new/SKILL.md')).rejects.toThrow(/symlink traversal detected/);
  await expect(check('dangling')).rejects.toThrow(/dangling symlink/);
  // This target is inside the project but beside the folder of skills, which is enough to block
  // it.
  await expect(check('../settings.json')).rejects.toThrow(/write blocked/);

  // Here the folder of skills is itself the link. Writing `x` creates the `.tarn` folder that has
  // to hold it.
  const other = join(home.home, 'other');
  home.write(join(other, '.tarn/x'), '');
  symlinkSync(join(home.home, 'outside'), join(other, '.tarn/skills'));
  const target = join(other, '.tarn/skills/new/SKILL.md');
  await expect(assertRealProjectSkillPath(target, other)).rejects.toThrow(/traversal/);
});
