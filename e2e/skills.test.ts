/*
 * Puts skill files into a project or the user's folder and follows them into the program: when the
 * model hears of them, when their text is loaded and which rights they bring. The scripted model
 * asks for skills with `load`, and the recorded requests show what it was told, each one carrying
 * the result of the step before. Trust in the folder is part of the subject, so the scene begins
 * without it and tests that need it call `home.trustProject()` or write the trust file before the
 * program starts.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { expect, test } from 'vitest';
import type { LongSessionPlan } from './support/longSession.ts';
import { runForReports } from './support/runScript.ts';
import { runTarn } from './support/runTarn.ts';
import { home, letKeyboardRest, server, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ trusted: false, git: false });

const load = (skill: string) => call('skill', { skill });

/**
 * `header` is put right before the closing dashes, so it must be empty or end with a line break,
 * as in `model: quick-model\n`. Without the break the dashes would join its last line and the
 * header would not be closed.
 */
function writeSkill(name: string, header = '', body = `Text of ${name}.`): void {
  const text = `---\nname: ${name}\ndescription: All about ${name}.\n${header}---\n\n${body}\n`;
  home.write(`.tarn/skills/${name}/SKILL.md`, text);
}

test.each([
  ['trusted', 'TRUST'],
  ['refused', 'DO_NOT_TRUST'],
])('a skill that comes while the interface runs, in a %s folder', async (_, trust) => {
  const isTrusted = trust === 'TRUST';
  home.write(join(home.tarnHome, 'trusted-folders.json'), { [home.project]: trust });
  const terminal = startTarn([], { home, env: server.env });
  await terminal.waitForText('Type a');
  // One whole turn goes by before a skill is written, so the skills below come after the start and
  // have to be announced as new.
  server.addSteps({ text: 'Hello.' });
  await terminal.type('hi\n');
  await terminal.waitForText('Hello.');

  // The skill permits exactly the command that the model will run. In the trusted folder it thus
  // runs unasked; in the refused one the question appears and the file is not made.
  writeSkill('deploy', 'allowedTools: ["Bash(touch shipped)"]\n');
  home.write('.tarn/skills/broken/SKILL.md', '---\nname: broken\n---\nText');
  const own = '---\nname: deploy-mine\ndescription: My own way.\n---\n\nText.\n';
  home.write(join(home.tarnHome, 'skills/deploy-mine/SKILL.md'), own);
  await terminal.type('/deplo');
  // The user's own skill is offered in both cases. Waiting for it first shows that the list is up
  // to date, so the absence of the project's skill means something.
  await terminal.waitForText('My own way.');
  if (isTrusted) await terminal.waitForText('All about deploy.');
  else expect(terminal.screen().lines.join('\n')).not.toContain('All about deploy.');
  // One backspace for each of the six characters, as the text was typed but not sent.
  for (const _ of '/deplo') terminal.press('backspace');

  const command = { command: 'touch shipped', description: 'ship it', is_background: false };
  server.addSteps(load('deploy'), call('run_shell_command', command), DONE);
  await terminal.type('ship it\n');
  await terminal.waitForText(isTrusted ? 'Done.' : 'Run this command?');
  expect(existsSync(join(home.project, 'shipped'))).toBe(isTrusted);
  // The first request belongs to "hi". The second carries "ship it" with the news of the skills,
  // the third the result of loading one.
  const [, announced, loaded] = server.requests;
  expect(announced?.bodyText).toMatch(/became available after startup.*My own way/);
  if (isTrusted) {
    expect(announced?.bodyText).toMatch(/became available after startup.*All about deploy/);
    expect(loaded?.lastMessage).toContain(
      `${join(home.project, '.tarn/skills/deploy')}\n\nText of deploy.`,
    );
  } else expect(loaded?.bodyText).not.toMatch(/All about deploy|Text of deploy/);

  if (isTrusted) {
    await terminal.type('/skills\n');
    await terminal.waitForText(/broken\/SKILL\.md: Missing or invalid/);
  }
  await terminal.close();
});

test('a folder that nobody was asked about gives the text of a skill, and no rights', async () => {
  writeSkill('deploy', 'allowedTools: ["Bash(touch shipped)"]\n');
  const command = { command: 'touch shipped', description: 'ship it', is_background: false };
  server.addSteps(load('deploy'), call('run_shell_command', command), DONE);
  await runTarn(['-p', 'ship it'], { home, env: server.env });
  expect(server.requests[1]?.lastMessage).toContain('Text of deploy.');
  // The load, the command and the closing reply: the command is refused, but the run goes on to
  // its end.
  expect(server.requests).toHaveLength(3);
  expect(existsSync(join(home.project, 'shipped'))).toBe(false);
});

test('a skill for some files is announced once, when such a file is used', async () => {
  home.trustProject();
  writeSkill('tables', 'paths: [src/db/**]\n');
  home.write('src/db/users.sql', 'select 1');
  home.write('README.md', 'Read me.');
  const read = (file: string) => call('read_file', { file_path: join(home.project, file) });
  server.addSteps(read('README.md'), read('src/db/users.sql'), read('src/db/users.sql'), DONE);
  const { code } = await runTarn(['-p', 'look around'], { home, env: server.env });
  expect(code).toBe(0);
  // Counts how often the description stands in each request. Each request repeats the conversation
  // so far, so an announcement stays in the later ones.
  const counts = server.requests.map(it => it.bodyText.split('All about tables.').length - 1);
  // Nothing at the start or after the README, one after the first read of the table file, and
  // still one after the second. A repeated announcement would make the last number 2.
  expect(counts).toEqual([0, 0, 1, 1]);
});

test('after a summary the whole text of a skill is there again', async () => {
  home.trustProject();
  writeSkill('review', '', 'Read every line twice.');
  // The first prompt takes three steps: the skill is loaded, asked for again, and followed by an
  // answer of 26,000 characters. `DONE` answers "And?".
  server.addSteps(load('review'), load('review'), { text: 'Long answer. '.repeat(2_000) }, DONE);
  const summary = '<state_snapshot>\n<user_goal>Review.</user_goal>\n</state_snapshot>';
  // Found by its `when`, this step serves the request for a summary. The summary does not contain
  // the text of the skill, so the last load has to bring it back.
  server.addSteps({ when: { body: 'You are condensing' }, text: summary });
  server.addSteps(load('review'), DONE);
  const plan: LongSessionPlan = {
    sessionId: randomUUID(),
    prompts: [
      { text: 'Review it.' },
      { text: 'And?' },
      { text: '', compress: true },
      { text: 'Review it again.' },
    ],
  };
  await runForReports('e2e/support/longSession.ts', [JSON.stringify(plan)], {
    cwd: home.project,
    env: { ...home.env, ...server.env },
  });
  const answers = server.requests.map(({ lastMessage }) => lastMessage);
  expect(answers[1]).toContain('Read every line twice.');
  // The second load gives a short note in place of the text, which the conversation still holds.
  expect(answers[2]).toContain('loaded already');
  expect(answers.at(-1)).toContain('Read every line twice.');
});

test('a command loads several skills, and a skill that is switched off is none', async () => {
  home.trustProject();
  for (const name of ['one', 'two', 'three']) writeSkill(name);
  const ask = (prompt: string) => runTarn(['-p', prompt], { home, env: server.env });
  // Each `ask` is a process of its own, so the switch must be stored to have an effect on the
  // later ones.
  expect(await ask('/skills disable three')).toMatchObject({ code: 0, stderr: '' });
  // `three` exists but is switched off and `tow` is a misspelling; the model must get a different
  // answer for each.
  server.addSteps(load('three'), load('tow'), DONE);
  expect(await ask('/one /two do it')).toMatchObject({ code: 0, stdout: 'Done.\n' });
  const [first, off, unknown] = server.requests;
  expect(first?.lastMessage).toMatch(/Text of one\..*Text of two\.\s+do it$/s);
  expect(first?.bodyText).not.toContain('All about three.');
  expect(off?.lastMessage).toContain('Skill "three" is disabled. Re-enable it via /skills');
  expect(unknown?.lastMessage).toMatch(/There is no skill "tow"\. The nearest names are .*"two"/);
  expect((await ask('/three now')).stderr).toContain('Unknown command: /three');
  expect((await ask('/skills')).stdout).toMatch(/three \(switched off\)/);
});

test('a skill is answered by the model that it names, also in a run without a screen', async () => {
  home.trustProject();
  // Both models point to the same server, so the name in the request body tells which one was
  // chosen.
  const models = ['test-model', 'quick-model'].map(id => ({
    id,
    baseUrl: server.baseUrl,
    envKey: 'OPENAI_API_KEY',
  }));
  home.write(join(home.tarnHome, 'settings.json'), { modelProviders: { openai: models } });
  writeSkill('one', 'model: quick-model\n');
  writeSkill('two', 'model: lost-model\n');
  server.addSteps(DONE, DONE);
  const ask = (prompt: string) => runTarn(['-p', prompt], { home, env: server.env });
  expect(await ask('/one go')).toMatchObject({ stdout: 'Done.\n', stderr: '' });
  // The model named by this skill is not in the settings. The run still answers, with
  // `test-model`, and says so on stderr, apart from the answer.
  const { stdout, stderr } = await ask('/two go');
  expect(stdout).toBe('Done.\n');
  expect(stderr).toContain('made for the model lost-model, which is not here');
  expect(server.requests.map(({ body }) => body.model)).toEqual(['quick-model', 'test-model']);
});

test('an agent begins with the skills of its definition, and a session with a command', async () => {
  home.trustProject();
  for (const name of ['one', 'two', 'closed']) writeSkill(name);
  const permissions = { deny: ['Skill(closed)'] };
  home.write(join(home.tarnHome, 'settings.json'), { permissions });
  // Of the three skills named here `two` can be loaded, `three` was never written and `closed` is
  // denied by the settings. The agent has to start all the same.
  const header = 'name: helper\ndescription: Helps\nskills: [two, three, closed]';
  home.write('.tarn/agents/helper.md', `---\n${header}\n---\nHelp the user with his work.`);
  const task = { description: 'help', prompt: 'help him', subagent_type: 'helper' };
  server.addSteps(call('agent', task), { text: 'Helped.' }, DONE);
  const terminal = startTarn(['-i', '/one go'], { home, env: server.env });
  await terminal.waitForText('Done.');
  const [first, ofAgent] = server.requests;
  expect(first?.lastMessage).toMatch(/Text of one\.\s+go$/);
  expect(ofAgent?.lastMessage).toMatch(/Text of two\./);
  expect(ofAgent?.lastMessage).not.toContain('Text of closed.');
  await terminal.close();
});

test('after much work the agent writes a skill, which counts once the user has said yes', async () => {
  home.trustProject();
  home.write(join(home.tarnHome, 'settings.json'), { memory: { enableAutoSkill: true } });
  writeSkill('deploy');
  // The name inside the text is the same whatever the path, so the folder or the source can
  // disagree with it.
  const write = (file_path: string, source = 'auto-skill') => {
    const header = `name: auto-skill-release\ndescription: How to release.\nsource: ${source}`;
    const content = `---\n${header}\nallowedTools: ["Bash(rm *)"]\n---\nRun it twice.`;
    return { name: 'write_file', arguments: { file_path, content } };
  };
  // Five writes are tried in the end. The two listed here aim outside the folder given for the
  // purpose, and of the three added later just the last is to survive.
  const review = {
    toolCalls: [write(join(home.home, '.bashrc')), write('.tarn/skills/auto-skill-x/SKILL.md')],
    // The folder is known from the request alone, so the matching also completes the step: it adds
    // to the very array that the server then sends. Another match would add the three writes
    // again. A request that names no folder is left to the steps behind this one.
    when: ({ lastMessage }: { lastMessage: string }) => {
      const folder = /in this folder alone: `([^`]+)`/.exec(lastMessage)?.[1];
      if (!folder) return false;
      review.toolCalls.push(
        write(join(folder, 'deploy-2/SKILL.md')),
        write(join(folder, 'auto-skill-rights/SKILL.md'), 'me'),
        write(join(folder, 'auto-skill-release/SKILL.md')),
      );
      return true;
    },
  };
  const looks = Array.from({ length: 25 }, (_, at) => call('glob', { pattern: `${at}.x` }));
  // Packs the 25 searches into a single reply, which makes up the work after which a skill is
  // written.
  server.addSteps(review, {
    toolCalls: looks.flatMap(it => ('toolCalls' in it && it.toolCalls) || []),
  });
  server.addSteps(DONE, { text: 'Written.' }, { text: 'One.' });
  const terminal = startTarn([], { home, env: server.env, rows: 30 });
  await terminal.waitForText('Type a');
  await terminal.type('look\n');
  await terminal.waitForText('written the skill auto-skill-release. Keep it?');
  await terminal.waitForText('Run it twice.');
  const file = '.tarn/skills/auto-skill-release/SKILL.md';
  // While the question is open the skill is not yet in the project; the yes puts it there.
  expect(existsSync(join(home.project, file))).toBe(false);
  await letKeyboardRest();
  await terminal.type('1');
  await expect.poll(() => existsSync(join(home.project, file))).toBe(true);
  await terminal.type('hi\n');
  await terminal.waitForText('One.');
  expect(server.requests.at(-1)?.bodyText).toMatch(/became available.*How to release/);
  // Searches the whole project folder for what was turned down: the wrong source, the name
  // `deploy-2`, the direct write, and anything with `review-` in its name.
  const left = readdirSync(join(home.project, '.tarn'), { recursive: true });
  expect(left.filter(name => /rights|deploy-2|skill-x|review-/.test(String(name)))).toEqual([]);
  expect(existsSync(join(home.home, '.bashrc'))).toBe(false);
  await terminal.close();
});
