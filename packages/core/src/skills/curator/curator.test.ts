/*
 * Runs the curator against real folders in a temporary home, with the clock passed in as a day
 * number, so that months go by without waiting. The tests write skill folders, record uses, run
 * the curator and read the status back, in that order, because each step builds on the state file
 * that the one before left. They cover ageing and archiving, symbolic links inside the project,
 * and a state file that does not fit.
 */
import { existsSync, readdirSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  getAutoSkillCuratorStatus,
  recordAutoSkillUsage,
  setAutoSkillPinned,
} from './autoSkillCurator.ts';
import { maybeRunAutoSkillCurator } from './curatorRun.ts';
import { getCuratorPaths } from './curatorState.ts';

let home: TestHome;
let root: string;

beforeEach(() => {
  home = createTestHome({ git: false });
  root = getCuratorPaths(home.project).skillsRoot;
});

afterEach(() => home.remove());

const TEXT = '---\nname: tidy\ndescription: Tidies.\nsource: auto-skill\n---\nTidy.';
/**
 * Day 0 is 1 January 2030 in UTC. Days past the end of a month roll over, so at(40) is 10
 * February.
 */
const at = (day: number) => new Date(Date.UTC(2030, 0, 1 + day));
const fileOf = (folder: string) => join(root, folder, 'SKILL.md');
const use = (folder: string, day: number, level: 'project' | 'user' = 'project') =>
  recordAutoSkillUsage(home.project, { name: 'tidy', level, filePath: fileOf(folder) }, at(day));

/**
 * Gives active, stale and archived, each as folder names joined by commas; an empty list becomes
 * an empty string.
 */
async function readStatus(day: number) {
  const { active, stale, archived } = await getAutoSkillCuratorStatus(home.project, at(day));
  return [active, stale, archived].map(list => list.map(it => it.directoryName).join());
}

test('what is not used goes stale and is put away, what is pinned stays', async () => {
  for (const name of ['auto-skill-a', 'auto-skill-b', 'auto-skill-c']) {
    home.write(fileOf(name), TEXT);
  }
  // The folder name fits, but the source in the header becomes me, so the name alone must not make
  // it the agent's skill.
  home.write(fileOf('auto-skill-by-hand'), TEXT.replace('auto-skill', 'me'));
  // For whoever loads it, the header ends before it says whose the skill is.
  home.write(fileOf('auto-skill-two'), TEXT.replace('Tidies.', 'Tidies.\r---\r'));
  expect(await maybeRunAutoSkillCurator(home.project, at(0))).toEqual([]);
  expect(await maybeRunAutoSkillCurator(home.project, at(0.5))).toBeUndefined();
  await setAutoSkillPinned(home.project, 'auto-skill-b', true, at(1));
  expect(await use('auto-skill-c', 40)).toBe(true);
  // The run on day 0 was the first to see auto-skill-a, so it is 40 days idle and stale. The
  // pinned one does not age, and the third was used today.
  expect(await readStatus(40)).toEqual(['auto-skill-b,auto-skill-c', 'auto-skill-a', '']);
  // Now auto-skill-a is 61 days idle, past the limit of 60, while auto-skill-c has only 21 days
  // since its use.
  expect(await maybeRunAutoSkillCurator(home.project, at(61))).toEqual(['auto-skill-a']);
  expect(await readStatus(61)).toEqual(['auto-skill-b,auto-skill-c', '', 'auto-skill-a']);

  const { archiveRoot } = getCuratorPaths(home.project);
  renameSync(join(archiveRoot, 'auto-skill-a'), join(root, 'auto-skill-a'));
  // The entry still says archived, which tells the run that the folder was moved back. Its idle
  // time starts again on day 63 instead of counting from day 0.
  expect(await maybeRunAutoSkillCurator(home.project, at(63))).toEqual([]);
  await expect(setAutoSkillPinned(home.project, '../x', true)).rejects.toThrow('"../x"');
  await expect(setAutoSkillPinned(home.project, 'auto-skill-z', true)).rejects.toThrow('not found');
});

test('links that come with a repository are neither used nor moved nor written through', async () => {
  const outside = join(home.home, 'outside');
  home.write(join(outside, 'SKILL.md'), TEXT);
  home.write(join(root, 'auto-skill-file/notes'), '');
  // The target holds a valid skill, so only the link itself can be the reason for refusing it.
  symlinkSync(outside, join(root, 'auto-skill-x'));
  symlinkSync(join(outside, 'SKILL.md'), fileOf('auto-skill-file'));
  expect(await use('auto-skill-x', 0)).toBe(false);
  expect(await use('auto-skill-file', 0)).toBe(false);
  home.write(fileOf('auto-skill-own'), TEXT);
  expect(await use('auto-skill-own', 0, 'user')).toBe(false);
  await maybeRunAutoSkillCurator(home.project, at(0));
  // The run on day 0 gave auto-skill-own its entry, so it is archived after 99 days, while both
  // links stay where they are.
  expect(await maybeRunAutoSkillCurator(home.project, at(99))).toEqual(['auto-skill-own']);
  expect(readdirSync(outside)).toEqual(['SKILL.md']);
  expect(readdirSync(root)).toEqual(['auto-skill-file', 'auto-skill-x']);

  const { statePath } = getCuratorPaths(home.project);
  renameSync(statePath, join(outside, 'state'));
  symlinkSync(join(outside, 'state'), statePath);
  await expect(readStatus(99)).rejects.toThrow('refuses unsafe path');
});

test('a broken state is named and kept, and skills can be used all the same', async () => {
  const { statePath } = getCuratorPaths(home.project);
  home.write(fileOf('auto-skill-a'), TEXT);
  home.write(statePath, '{ "skills": { "auto-skill-a": {} } }');
  await expect(readStatus(0)).rejects.toThrow(`${statePath}. You may delete the file`);
  await expect(use('auto-skill-a', 0)).rejects.toThrow('Invalid auto-skill curator state');
  // The refused file keeps its content, and the lock is gone although the operation under it
  // failed.
  expect(home.read(statePath)).toContain('{}');
  expect(existsSync(`${statePath}.lock`)).toBe(false);
});
