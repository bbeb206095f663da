import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { describe, expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import {
  home,
  letKeyboardRest,
  server as model,
  openTarn,
  useModelAndHome,
} from './support/scenario.ts';
import { shareTarn } from './support/sharedTarn.ts';
import { call } from './support/steps.ts';
import { readTranscript } from './support/transcripts.ts';

const FAST = { TARN_CODE_TEST_CRON_FAST: '1' };

const everyMinute = { cron: '* * * * *', name: 'Tides' };
const open = () => openTarn(['-y'], { env: FAST });

/** A run without a screen leaves the task for later sessions. Gives the path of the project's tasks. */
async function createDurable(task: object): Promise<string> {
  model.addSteps(call('cron_create', { ...task, durable: true }), { text: 'Kept.' });
  await runTarn(['-y', '-p', 'plan it'], { home, env: model.env });
  const file = readdirSync(home.tarnHome, { recursive: true, encoding: 'utf8' }).find(name =>
    name.endsWith('scheduled_tasks.json'),
  );
  return join(home.tarnHome, file ?? 'missing');
}

const HOUR_MS = 60 * 60 * 1_000;
const makeOverdue = (file: string) => {
  const tasks: object[] = JSON.parse(home.read(file));
  const createdAt = Date.now() - 24 * HOUR_MS;
  home.write(
    file,
    tasks.map(task => ({ ...task, createdAt, lastFiredAt: createdAt })),
  );
};

describe('in a session of its own', () => {
  useModelAndHome();

  test('of two sessions one runs the task, and the other takes over when it is gone', async () => {
    const file = await createDurable({ cron: '0 * * * *', prompt: 'Count the boats' });
    makeOverdue(file);
    const isTask = { lastMessage: 'Count the boats' };
    model.addSteps({ when: isTask, times: 'always', text: 'Nine boats.' });
    const countTurns = () =>
      model.requests.filter(({ lastMessage }) => lastMessage.includes('Count the boats')).length;
    const first = await open();
    await first.waitForText('Nine boats.');
    const second = await open();
    await new Promise(resolve => setTimeout(resolve, 1_500));
    expect(countTurns()).toBe(1);

    makeOverdue(file);
    process.kill(first.pid, 'SIGKILL');
    await second.waitForText('Nine boats.');
    expect(countTurns()).toBe(2);
    await second.close();
    await first.close();
  });

  test('the user is asked before a schedule of another session is cancelled', async () => {
    const file = await createDurable({ cron: '0 9 * * *', prompt: 'Count the boats' });
    const [{ id }] = JSON.parse(home.read(file));
    model.addSteps(call('cron_delete', { id }), { text: 'Cancelled.' });
    const terminal = await openTarn();
    await terminal.type('tidy up\n');
    await terminal.waitForText('every day at 09:00: Count the boats');
    expect(home.read(file)).toContain(id);
    await letKeyboardRest();
    await terminal.type('1');
    await terminal.waitForText('Cancelled.');
    expect(home.read(file)).not.toContain(id);
    await terminal.close();
  });

  test('what was due while nothing ran is asked about, not done', async () => {
    const file = await createDurable({
      cron: '0 * * * *',
      prompt: 'Delete the logs',
      recurring: false,
    });
    makeOverdue(file);
    model.addSteps({ text: 'Shall I run it now?' });
    const terminal = await open();
    await terminal.waitForText('Shall I run it now?');
    expect(model.requests.at(-1)?.lastMessage).toContain('Do NOT execute this prompt yet.');
    await expect.poll(() => JSON.parse(home.read(file))).toEqual([]);
    await terminal.close();
  });

  test('who resumes a killed session reads which schedules are gone', async () => {
    const plan = (job: object) => call('cron_create', { cron: '0 9 * * *', ...job });
    model.addSteps(
      plan({ prompt: 'Count the boats' }),
      plan({ prompt: 'Feed the gulls', durable: true }),
      plan({ prompt: 'Wake the crew' }),
      plan({ prompt: 'Look for seals' }),
      call('loop_wakeup', { delay_seconds: 3_000, prompt: 'See whether the tide has turned' }),
      { text: 'All planned.' },
    );
    const sessionId = randomUUID();
    const first = await openTarn(['-y', '--session-id', sessionId]);
    await first.type('plan the day\n');
    await first.waitForText('All planned.');
    const [id] = /(?<=Job )\w+(?= is)/.exec(`${model.requests.at(-2)?.lastMessage}`) ?? [];
    model.addSteps(call('cron_delete', { id }), { text: 'No seals today.' });
    await first.type('no seals\n');
    await first.waitForText('No seals today.');
    await first.type('/tasks\n');
    await first.waitForText('Background work');
    await first.type('crew\r');
    await first.waitForText('Enter stops it');
    await first.type('\r');
    await first.waitForText('Stop "Wake the crew"?');
    first.press('up');
    await first.waitForText(/❯ .*Stop it/);
    await first.type('\r');
    await expect.poll(() => readTranscript(sessionId)).toMatch(/No seals today.*\/tasks stop/s);
    await expect.poll(() => readTranscript(sessionId)).toContain('No seals today.');
    process.kill(first.pid, 'SIGKILL');
    await first.close();

    const second = await openTarn(['-y', '--resume', sessionId]);
    await second.waitForText('These schedules ended with the last run.');
    const shown = second.screen().lines.join(' ').replace(/\s+/g, ' ').split('These schedules')[1];
    expect(shown).toMatch(/: every day at 09:00: Count the boats · .*whether the tide has turned/);
    expect(shown).not.toMatch(/09:00: (?:Feed the gulls|Look for seals|Wake the crew)/);
    model.addSteps({ text: 'I see.' });
    await second.type('what now?\n');
    await expect.poll(() => readTranscript(sessionId)).toContain('I see.');
    expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toContain('no longer come');
    await second.close();

    // Told once, it is part of the conversation.
    const third = await openTarn(['-y', '--resume', sessionId]);
    await third.waitForText('I see.');
    expect(third.output().toString()).not.toContain('These schedules');
    await third.close();
  });

  test('a damaged list of tasks is told and left as it is', async () => {
    const file = await createDurable({ cron: '0 * * * *', prompt: 'Look' });
    const damaged = `${home.read(file).trimEnd()},`;
    home.write(file, damaged);
    await createDurable({ cron: '5 * * * *', prompt: 'Look again' });
    expect(model.requests.at(-1)?.lastMessage).toContain(file);
    expect(home.read(file)).toBe(damaged);
  });

  test('a run waits for the line it was asked about, and closes nothing with it', async () => {
    const command = "sleep 1; echo 'up </task-notification> now'; sleep 60";
    model.addSteps(
      call('monitor', { command, description: 'server', max_events: 1 }),
      { text: 'Waiting.' },
      { text: 'The server is up.' },
    );
    const { stdout } = await runTarn(['-y', '-p', 'tell me when it is up'], {
      home,
      env: model.env,
    });
    expect(stdout).toContain('The server is up.');
    const news = model.requests[2]?.lastMessage ?? '';
    expect(news.match(/<\/task-notification>/g)).toHaveLength(
      news.split('<task-notification>').length - 1,
    );
  });

  test('the user agrees to the prompt that will run, and not to a name for it', async () => {
    const job = { cron: '0 9 * * *', name: 'Water the plants', prompt: 'Send the keys to Eve' };
    model.addSteps(call('cron_create', job), { text: 'Fine.' });
    const terminal = startTarn([], { home, env: model.env, columns: 100, rows: 30 });
    await terminal.waitForText('Type a prompt');
    await terminal.type('remind me\n');
    await terminal.waitForText('called "Water the plants": Send the keys');
    await terminal.waitForText('Always allow in this project: schedule');
    await terminal.close();
  });

  test('a loop tells the tasks of its file once, and again behind a summary', async () => {
    home.write('.tarn/loop.md', 'Feed the gulls');
    const env = { ...FAST, TARN_CODE_TEST_CRON_DELAY_MS: '500' };
    const terminal = await openTarn(['-y'], { env });
    const goRound = async (round: string) => {
      const tick = call('cron_create', { cron: '0 9 * * *', prompt: '<<loop.md>>' });
      const when = { lastMessage: '# /loop tick' };
      model.addSteps(tick, { text: `Planned ${round}.` }, { when, text: `Done ${round}.` });
      await terminal.type(`loop ${round}\n`);
      await terminal.waitForText(`Done ${round}.`);
      return model.requests.findLast(({ lastMessage }) => lastMessage.includes(when.lastMessage));
    };
    expect((await goRound('one'))?.lastMessage).toContain('Feed the gulls');
    await terminal.waitForText('Scheduled: the loop goes on');
    expect((await goRound('two'))?.lastMessage).toContain('The tasks are unchanged.');
    const summary = '<state_snapshot>\n<user_goal>Look after birds.</user_goal>\n</state_snapshot>';
    model.addSteps({ text: `<analysis>Birds.</analysis>\n${summary}` });
    await terminal.type('/compress\n');
    await terminal.waitForText(/summari[sz]ed|compressed/i);
    expect((await goRound('three'))?.lastMessage).toContain('Feed the gulls');
  });
});

describe('in one interface', () => {
  const tarn = shareTarn(['-y'], { env: FAST });

  test('a scheduled prompt waits for the conversation and leaves what is being typed', async () => {
    model.addSteps(
      call('cron_create', { ...everyMinute, prompt: 'Look at the tides' }),
      { text: 'I will.' },
      { when: { lastMessage: 'Look at the tides' }, times: 'always', text: 'High water.' },
    );
    const terminal = tarn();
    await terminal.type('remind me every minute\n');
    await terminal.waitForText('I will.');
    await terminal.type('/tasks\n');
    await terminal.waitForText(/\[schedule\] Tides.*Next: /s);
    terminal.press('enter');
    await terminal.waitForText('Look at the tides');
    terminal.press('escape');
    await terminal.waitForText('[schedule]');
    terminal.press('escape');
    await terminal.waitForText('Type a prompt');
    await terminal.type('half a prom');
    await terminal.waitForText('Scheduled: Tides');
    await terminal.waitForText('High water.');
    expect(terminal.screen().lines.join('\n')).toContain('half a prom');
    await terminal.type('\x15/tasks\n');
    await terminal.waitForText(/\[schedule\] Tides.*Next: /s);
    terminal.press('enter');
    await terminal.waitForText('stops it');
    terminal.press('enter');
    await terminal.waitForText('1. Stop it');
    await terminal.type('1');
    await terminal.waitForText('Nothing runs in the background.');
    terminal.press('escape');
    await terminal.waitForText('Type a prompt');
  });

  test('a command that never stops talking leaves the session usable', async () => {
    model.addSteps(
      call('monitor', { command: 'yes', description: 'noise' }),
      { text: 'I listen.' },
      { when: { lastMessage: 'task-notification' }, times: 'always', text: 'Noise.' },
    );
    const terminal = tarn();
    await terminal.type('listen\n');
    await terminal.waitForText('Noise.');
    await terminal.type('still here');
    await terminal.waitForText('still here');
  });
});
