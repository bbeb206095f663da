/*
 * Checks how the agent works with git: worktrees of its own, pull requests, repositories it must
 * not trust, plans and the view of changes. The model's answers are queued on the scripted server
 * first, then a run consumes them, and the tests look at the screen, the recorded requests and the
 * state of the repository. The first group sets up a repository and environment for each test and
 * starts its own programs. The second shares one interface and one repository, so the repository
 * is set back to a tagged commit before each test.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { chmodSync, existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { TestTranscript } from '@tarn-code/core/sessions/testTranscripts';
import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { fakeGh, GH_HANGS, GH_LOGGED_OUT } from '@tarn-code/testkit/programs/fakeGh';
import type { TerminalDriver, TerminalOptions } from '@tarn-code/testkit/terminal/terminalDriver';
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { runForReports } from './support/runScript.ts';
import { runTarn, startPipedTarn } from './support/runTarn.ts';
import {
  endAfterTest,
  home,
  letKeyboardRest,
  openTarn,
  server,
  useModelAndHome,
} from './support/scenario.ts';
import { shareTarn } from './support/sharedTarn.ts';
import { call } from './support/steps.ts';
import { StreamDriver } from './support/streamDriver.ts';

/**
 * Filled anew before each test of the first group, and read by open only when it is called.
 */
let env: Record<string, string>;

/**
 * Gives the repository a first commit, from which worktrees and branches can start. One test later
 * changes the lock file.
 */
function commitFirst(): void {
  home.write('a.txt', 'one\n');
  home.write('package-lock.json', '{}\n');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'first');
}

const bash = (command: string) => call('run_shell_command', { command });

const open = (options: string[], size: TerminalOptions = {}) => openTarn(options, { env, ...size });

/** Keys that arrive with a box were meant for the prompt. */
async function answer(screen: TerminalDriver, question: string, key: string): Promise<void> {
  await screen.waitForText(question);
  await letKeyboardRest();
  // A single character is typed, and a longer word such as "enter" is the name of a key to press.
  if (key.length === 1) await screen.type(key);
  else screen.press(key);
}

describe('in a session of its own', () => {
  useModelAndHome();

  beforeEach(() => {
    // A new object for each test, so that the PATH one of them replaces does not reach the next.
    env = { ...server.env, TARN_CODE_SUPPRESS_YOLO_WARNING: '1' };
    commitFirst();
  });

  test('a session works in a worktree of its own, and goes on there', async () => {
    server.addSteps(
      call('write_file', { file_path: 'b.txt', content: 'new text\n' }),
      bash('echo "{ }" > package-lock.json'),
      bash('git add -A && git commit -q -m "Add b"'),
      { text: 'Committed.' },
    );
    const sessionId = randomUUID();
    const options = ['-y', '--worktree', 'demo', '--session-id', sessionId];
    const run = await runTarn([...options, '-p', 'go'], { home, env });
    expect(run).toMatchObject({ code: 0, stderr: '' });
    // The body is raw JSON, so the quotes around the name are escaped in it.
    expect(server.requests[0]!.bodyText).toContain('[Startup] Active worktree: \\"demo\\"');

    const worktree = join(home.project, '.tarn/worktrees/demo');
    // The checkout stays clean, and even the folder of the worktree inside the project is not
    // reported.
    expect(home.git('status', '--porcelain')).toBe('');
    expect(existsSync(join(home.project, 'b.txt'))).toBe(false);
    expect(home.git('log', '-1', '--format=%B', 'worktree-demo').trim()).toBe(
      'Add b\n\nCo-authored-by: Tarn Code <noreply@tarn-code.invalid>',
    );
    const note = JSON.parse(
      home.git('notes', '--ref=refs/notes/tarn-attribution', 'show', 'worktree-demo'),
    );
    // "new text\n" has 9 characters, which count for the agent. The commit also changed
    // package-lock.json, but the note leaves that file out.
    expect(note).toEqual({ version: 1, files: { 'b.txt': { agent: 9, total: 40 } } });

    // The held answer keeps the resumed session at work, so that the worktree is taken while
    // another run asks for it.
    server.addSteps({ ...bash('git branch --show-current; pwd'), hold: 'work' }, { text: 'Done.' });
    const resumed = startPipedTarn(['-y', '--resume', sessionId, '-p', 'where?'], { home, env });
    // The first run made four requests, one for each of its steps, so the fifth is the first of
    // the resumed session.
    await server.waitForRequest(5);
    const refused = await runTarn(['-y', '--worktree', 'demo', '-p', 'go'], { home, env });
    expect(refused.code).toBe(1);
    expect(refused.stderr).toMatch(
      /The session "project-\w\w" \([\w-]+\) works in the worktree "demo"/,
    );
    server.release('work');
    expect(await resumed.ended).toMatchObject({ code: 0 });
    expect(server.requests.at(-1)!.lastMessage).toContain(`worktree-demo\n${worktree}`);

    // Removes the folder behind git's back. The session must then go on in the checkout and say
    // so.
    rmSync(worktree, { recursive: true });
    server.addSteps(bash('pwd'), { text: 'Done.' });
    const orphan = await runTarn(['-y', '--resume', sessionId, '-p', 'and now?'], { home, env });
    expect(orphan.stderr).toBe(
      `The worktree "demo" of this session is gone, so the session goes on in ${home.project}.\n`,
    );
    expect(server.requests.at(-1)!.lastMessage).toBe(home.project);
    const summary = await runTarn(['-p', '/diff'], { home, env });
    expect(summary.stdout).toBe('Working tree is clean.\n');
  });

  test('of sessions that want the same worktree at once, one gets it', async () => {
    // The hold keeps the run that got the worktree from ending before the others have been
    // refused.
    const call = { ...bash('pwd'), hold: 'work' };
    server.addSteps(call, { text: 'Done.' });
    const runs = [1, 2, 3].map(() =>
      startPipedTarn(['-y', '--worktree', 'demo', '-p', 'go'], { home, env }),
    );
    // Makes one promise for each run, which waits for the two others. If the second run holds the
    // worktree, only the promise for the first and third can resolve, so any gives exactly the
    // refused ones.
    const refused = await Promise.any(
      runs.map((_run, index) =>
        Promise.all(runs.filter((_, other) => other !== index).map(({ ended }) => ended)),
      ),
    );
    for (const { code, stderr } of refused) {
      expect(code).toBe(1);
      expect(stderr).toContain('works in the worktree "demo" at the moment');
    }
    server.release('work');
    // Only now can the winner end. Sorting makes the result independent of which run it was.
    const codes = (await Promise.all(runs.map(({ ended }) => ended))).map(({ code }) => code);
    expect(codes.sort()).toEqual([0, 1, 1]);
  });

  test.each([
    ['--detach', 'has no branch checked out. To put it right, run there: git switch worktree-demo'],
    ['-b other', 'has the branch other instead of worktree-demo.'],
    [undefined, 'is no worktree.'],
  ])('a folder that is no worktree for the name (%s) is refused', async (branch, reason) => {
    const place = join(home.project, '.tarn/worktrees/demo');
    // The words become arguments for git, so "-b other" creates the worktree on another branch.
    // Without them, a plain folder with a file takes the place.
    if (branch) home.git('worktree', 'add', '--quiet', ...branch.split(' '), place);
    else home.write(join(place, 'own.txt'), 'mine\n');
    const refused = await runTarn(['-y', '--worktree', 'demo', '-p', 'go'], { home, env });
    expect(refused).toMatchObject({
      code: 1,
      stderr: `${place} is there already, but ${reason}\n`,
    });
  });

  test('who leaves a worktree keeps it, or says twice that its commits may go', async () => {
    // An empty commit is enough: it exists only on the branch of the worktree, so deleting that
    // branch would lose it.
    server.addSteps(bash('git commit -q --allow-empty -m "Only here"'), { text: 'Committed.' });
    const screen = await open(['-y', '--worktree', 'demo', '-i', 'go']);
    await screen.waitForText('Committed.');
    await screen.type('/quit\n');
    // Enter takes the choice that is already marked, which keeps the worktree and its branch.
    await answer(screen, 'Keep it and leave', 'enter');
    expect((await screen.exit()).code).toBe(0);
    expect(home.git('branch')).toContain('worktree-demo');

    // The kept worktree is opened again under its name, with the commit of the first session still
    // in it.
    const again = await open(['-y', '--worktree', 'demo']);
    await again.waitForText('worktrees/demo');
    // Not only the line below the prompt: also the head, which is printed before.
    await again.waitUntil(({ lines }) =>
      lines.slice(0, 6).some(it => it.includes('worktrees/demo')),
    );
    await again.type('/quit\n');
    await again.waitForText('Commits on no other branch: 1.');
    await letKeyboardRest();
    again.press('down');
    again.press('enter');
    await again.waitForText('Delete the worktree "demo" for good?');
    // The marked answer to the second question is not to delete, so enter leads back to the first
    // one and the folder is still there.
    again.press('enter');
    await again.waitForText('Keep it and leave');
    expect(existsSync(join(home.project, '.tarn/worktrees/demo'))).toBe(true);
    again.press('down');
    again.press('enter');
    await again.waitForText('Delete the worktree "demo" for good?');
    // Only moving to the other answer deletes the worktree, and the branch goes with it.
    again.press('up');
    again.press('enter');
    expect((await again.exit()).code).toBe(0);
    expect(home.git('branch')).not.toContain('worktree-demo');
    expect(existsSync(join(home.project, '.tarn/worktrees/demo'))).toBe(false);
  });

  test('a pull request that the agent opens is kept once with the session', async () => {
    const programs = createFakePrograms();
    try {
      // With this PATH, gh is found only once it has been added as a fake program.
      env['PATH'] = programs.path;
      const command = 'gh pr create --title t --body "It helps."';
      const sessionId = randomUUID();
      const session = new StreamDriver(home, ['-y', '--session-id', sessionId], env);
      // Closes the session even if a check fails before the call further down.
      endAfterTest(() => session.close());
      const ask = (text: string) => {
        session.prompt(text);
        return session.result();
      };
      // Missing, logged out, silent.
      for (const behaviour of [undefined, GH_LOGGED_OUT, GH_HANGS]) {
        // The first round adds nothing, so gh is missing. The silent one of the last round is
        // ended by the timeout of one second.
        if (behaviour) programs.add('gh', behaviour);
        server.addSteps(call('run_shell_command', { command, timeout: 1_000 }), { text: 'No.' });
        await ask('go');
      }
      const [folder = ''] = readdirSync(join(home.tarnHome, 'projects'));
      const sidecar = join(home.tarnHome, 'projects', folder, 'chats', `${sessionId}.pr.json`);
      // None of the three failures may leave a record of a pull request.
      expect(existsSync(sidecar)).toBe(false);

      programs.add('gh', fakeGh('https://github.com/team/app'));
      const create = call('run_shell_command', { command });
      // The same command runs twice, and yet the record must hold a single entry, because the
      // array below is compared with its length.
      server.addSteps(create, create, { text: 'Opened.' });
      await ask('again');
      // The session is closed before its record is read and before another process resumes it.
      await session.close();
      expect(JSON.parse(home.read(sidecar)).prs).toMatchObject([
        { number: 1, url: 'https://github.com/team/app/pull/1', source: 'create', state: 'open' },
      ]);
      // The text given with --body reaches gh with a line added at its end.
      expect(programs.calls('gh')[0]?.arguments.at(-1)).toBe('It helps.\n\nWritten with Tarn Code');

      // The line keeps the address for itself, and the session is opened anew.
      const view = { number: 2, url: 'https://github.com/team/app/pull/2', state: 'OPEN' };
      // The command below catches the address in a variable and prints nothing, so the fake gh
      // offers it through "pr view" instead.
      programs.add('gh', { answers: [{ pattern: '^pr view', stdout: JSON.stringify(view) }] });
      const quiet = call('run_shell_command', { command: 'url=$(gh pr create --fill)' });
      server.addSteps(quiet, { text: 'Opened.' });
      await runTarn(['-y', '--resume', sessionId, '-p', 'more'], { home, env });
      // The pull request from before the restart is still there, and the new one comes after it.
      expect(JSON.parse(home.read(sidecar)).prs).toMatchObject([{ number: 1 }, { number: 2 }]);
    } finally {
      // Runs after a failure too, so that the fake programs do not stay behind.
      programs.remove();
    }
  });

  test('of the pull requests that several processes write at once, none is lost', async () => {
    const file = join(home.home, 'chats', 's.pr.json');
    // Four processes write five numbers each into one file, starting at 1, 6, 11 and 16. Together
    // these are 1 to 20 without gaps, so a lost write shows up as a missing number.
    const writers = [1, 6, 11, 16].map(first =>
      runForReports('e2e/support/pullRequestWriter.ts', [file, `${first}`, '5'], {
        cwd: home.home,
        env: home.env,
      }),
    );
    await Promise.all(writers);
    const { prs } = JSON.parse(home.read(file));
    const numbers = prs.map(({ number }: { number: number }) => number);
    // The processes finish in no fixed order, and without a comparison function sort would put 10
    // before 2.
    expect(numbers.sort((a: number, b: number) => a - b)).toEqual(
      Array.from({ length: 20 }, (_, index) => index + 1),
    );
  });

  test('a window that changes its session changes the worktree with it', async () => {
    server.addSteps(
      bash('pwd'),
      { text: 'Second here.' },
      bash('pwd'),
      { text: 'Third here.' },
      bash('pwd'),
      { text: 'Fourth here.' },
    );
    const worktree = join(home.project, '.tarn/worktrees/demo');
    // This session is written straight to the store and belongs to the checkout, so the window can
    // change over to it.
    const plain = new TestTranscript(home.project).turn('Stay in the checkout', 'First here.');
    plain.write(new SessionService(home.project, { runtimeBaseDir: home.tarnHome }));
    const screen = await open(['-y', '--worktree', 'demo']);
    // Sends a prompt and waits for its answer. By then the last request is the one that carried
    // the output of pwd, so the result is the folder the session works in.
    const ask = async (prompt: string, text: string) => {
      await screen.type(`${prompt}\n`);
      await screen.waitForText(text);
      return server.requests.at(-1)!.lastMessage;
    };
    expect(await ask('one', 'Second here.')).toBe(worktree);
    // This file in the worktree names the session that holds it, and it is needed to find the way
    // back below.
    const own = home.read(join(worktree, '.tarn-session')).trim();
    await screen.type(`/resume ${plain.sessionId}\n`);
    await screen.waitForText('First here.');
    expect(await ask('two', 'Third here.')).toBe(home.project);
    // Leaving for the other session gives the worktree free.
    expect(existsSync(join(worktree, '.tarn-session'))).toBe(false);
    await screen.type(`/resume ${own}\n`);
    await screen.waitForText('Second here.');
    expect(await ask('three', 'Fourth here.')).toBe(worktree);
    await screen.type('/clear\n');
    // After /clear the worktree belongs to a session with another id. The file is rewritten at
    // some later moment, hence the polling.
    await expect.poll(() => home.read(join(worktree, '.tarn-session')).trim()).not.toBe(own);
  });

  test('nothing that a foreign clone names is started, whatever is looked at', async () => {
    const trace = join(home.home, 'ran');
    const program = join(home.home, 'program.sh');
    // Leaves a trace when it is started. The cat passes its input on, so that git can use it as a
    // working filter.
    home.write(program, `#!/bin/sh\ntouch "${trace}"\ncat\n`);
    execFileSync('chmod', ['+x', program]);
    home.write('.gitattributes', '*.txt filter=x diff=x\n');
    home.write('.git/hooks/post-index-change', `#!/bin/sh\ntouch "${trace}"\n`);
    execFileSync('chmod', ['+x', join(home.project, '.git/hooks/post-index-change')]);
    // Each setting names a program that git itself starts: for staging and comparing content, for
    // asking about changed files, for signatures and for showing differences as text.
    for (const name of ['filter.x.clean', 'core.fsmonitor', 'gpg.program', 'diff.x.textconv']) {
      home.git('config', name, program);
    }
    // Makes git log check signatures, which would start the program set as gpg.program.
    home.git('config', 'log.showSignature', 'true');
    // A changed file that the attributes cover gives git a reason to run the filter.
    home.write('a.txt', 'two\n');
    // Cleared after the preparations, so that only what the agent does can leave the trace.
    execFileSync('rm', ['-f', trace]);
    home.write(join(home.tarnHome, 'trusted-folders.json'), { [home.project]: 'DO_NOT_TRUST' });
    server.addSteps({ text: 'Hello.' });
    const refused = await runTarn(['--worktree', 'demo', '-p', 'go'], { home, env });
    expect(refused.stderr).toContain('only in a folder that you trust');
    const screen = await open(['-i', 'hello']);
    await screen.waitForText('Hello.');
    await screen.type('/diff\n');
    await screen.waitForText('No diff available.');
    screen.press('escape');
    expect(existsSync(trace)).toBe(false);
    // The counter-check: a plain git status does start the programs, so the missing trace above
    // was not due to a wrong setup.
    home.git('status');
    expect(existsSync(trace), 'the programs work').toBe(true);
  });
});

describe('in one interface', () => {
  const tarn = shareTarn();

  beforeAll(() => {
    commitFirst();
    // The tag is the point to which the repository returns before each test.
    home.git('tag', 'first');
  });

  beforeEach(() => {
    // This folder lies inside .git, where neither reset nor clean would remove it. The last test
    // leaves it there.
    rmSync(join(home.project, '.git/rebase-merge'), { recursive: true, force: true });
    home.git('reset', '--quiet', '--hard', 'first');
    home.git('clean', '--quiet', '-fd');
  });

  async function allowAll(screen: TerminalDriver): Promise<void> {
    await screen.type('/approval-mode yolo\n');
    await screen.waitForText('Approval mode set to');
  }

  test('a plan is refused, made anew and approved, and then edits need no question', async () => {
    // The second plan is only asked for after the user has refused the first and typed a new
    // prompt, so the steps have to stand in this order.
    server.addSteps(
      call('enter_plan_mode', {}),
      call('exit_plan_mode', { plan: 'One giant leap' }),
      call('exit_plan_mode', { plan: 'Two small steps' }),
      call('write_file', { file_path: 'made.txt', content: 'It is here.\n' }),
      { text: 'Carried out.' },
    );
    const screen = tarn();
    await screen.type('plan it\n');
    await answer(screen, 'One giant leap', 'escape');
    await screen.waitForText('Type a prompt');
    await screen.type('no, smaller steps\n');
    await screen.waitForText('Two small steps');
    // The second choice approves the plan and accepts edits, so write_file runs without another
    // question.
    await answer(screen, 'Yes, and accept edits', '2');
    await screen.waitForText('Carried out.');
    expect(home.read('made.txt')).toBe('It is here.\n');
    // The last request carries the result of write_file. The one before it carries the answer to
    // the approved plan.
    expect(server.requests.at(-2)!.lastMessage).toContain('Two small steps');
  });

  test('the model enters the worktree of a pull request and leaves it again', async () => {
    // A bare clone stands in for the remote, and the push below gives it the kind of ref under
    // which GitHub offers pull request 7.
    const origin = join(home.home, 'origin.git');
    home.git('clone', '--quiet', '--bare', '.', origin);
    home.git('remote', 'add', 'origin', origin);
    home.git('checkout', '--quiet', '-b', 'theirs');
    // Checked-in hooks are those of whatever is checked out.
    const ran = join(home.home, 'ran');
    // These hooks are committed on the branch of the pull request, so they arrive in the worktree
    // together with its files.
    for (const hook of ['post-checkout', 'post-index-change', 'reference-transaction']) {
      home.write(`.hooks/${hook}`, `#!/bin/sh\ntouch "${ran}"\n`);
      chmodSync(join(home.project, '.hooks', hook), 0o755);
    }
    home.git('add', '.');
    home.git('commit', '--quiet', '-m', 'Theirs');
    home.git('push', '--quiet', 'origin', 'theirs:refs/pull/7/head');
    home.git('checkout', '--quiet', 'main');
    // Without the local branch, the commit has to be fetched from the remote.
    home.git('branch', '-D', 'theirs');
    // Set only after the preparations, which would otherwise start the hooks themselves. A
    // relative path is taken from the checked-out folder, so in the worktree it means the hooks of
    // the pull request.
    home.git('config', 'core.hooksPath', '.hooks');
    server.addSteps(
      call('enter_worktree', { pull_request: '#7' }),
      call('run_shell_command', {
        command: 'touch on; while test -e on; do sleep 0.1; done',
        is_background: true,
      }),
      call('exit_worktree', { remove: true }),
      bash('rm on; sleep 1'),
      call('write_file', { file_path: 'draft.txt', content: 'x' }),
      call('exit_worktree', { remove: true }),
      call('exit_worktree', { remove: true, discard_changes: true }),
      bash('pwd'),
      { text: 'Back again.' },
    );
    const screen = tarn();
    await allowAll(screen);
    await screen.type('look at #7\n');
    await answer(screen, 'This deletes for good: 1 uncommitted change', 'enter');
    await screen.waitForText('Back again.');
    // Without the first request, each entry is the result of the step with the same index: 2 is
    // the first try to leave, 5 the second, and 7 the output of pwd.
    const results = server.requests.slice(1).map(request => request.lastMessage);
    expect(results[0]).toContain('the worktree "pr-7", on the branch worktree-pr-7');
    // The loop in the background runs until the file "on" is gone. The next step deletes it and
    // waits a second, so that only the draft is in the way at the second try.
    expect(results[2]).toContain('was not removed: a background command still runs there');
    expect(results[5]).toContain('was not removed: it has 1 uncommitted change.');
    expect(results[7]).toBe(home.project);
    // The worktree was made and removed without one of the checked-in hooks being run.
    expect(existsSync(ran)).toBe(false);
    // The tests of this group share the repository, and a reset does not undo a setting.
    home.git('config', '--unset', 'core.hooksPath');
    expect(home.git('branch').trim()).toBe('* main');
  });

  test('the changes of the last commit and of each prompt can be looked at', async () => {
    // These three are committed first, so that renaming and rewriting them counts as a change
    // since the last commit.
    home.write('gone.txt', 'a\nb\nc\nd\n');
    home.write('picture.png', 'PNG\0one');
    home.write('[id].tsx', 'old\n');
    home.git('add', '.');
    home.git('commit', '--quiet', '-m', 'second');
    home.git('mv', 'gone.txt', 'moved.txt');
    // The zero byte makes git treat the file as binary, so no counts of lines are expected for it.
    home.write('picture.png', 'PNG\0two');
    // To git, square brackets in a path can be a pattern, so the name has to be taken literally
    // for its changes to appear.
    home.write('[id].tsx', 'new\n');
    // Printed as it is, this name would clear the terminal. The list has to show the escape
    // character as text.
    home.write('odd\x1b[2Jname.txt', 'x\n');
    server.addSteps(
      call('write_file', { file_path: 'first.txt', content: '1\n' }),
      { text: 'Made one.' },
      call('write_file', { file_path: 'second.txt', content: '2\n' }),
      { text: 'Made two.' },
    );
    const screen = tarn();
    // With twelve rows the list does not fit, so the entries below have to be reached by
    // scrolling.
    screen.resize(80, 12);
    await allowAll(screen);
    await screen.type('make the first\n');
    await screen.waitForText('Made one.');
    await screen.type('make the second\n');
    await screen.waitForText('Made two.');
    await screen.type('/diff\n');
    await screen.waitForText('[id].tsx  +1 -1');
    screen.press('enter');
    await screen.waitForText(/1 \+ new/);
    screen.press('escape');
    await screen.waitForText('Since the last commit');
    for (const text of [
      'gone.txt → moved.txt',
      'picture.png  (binary)',
      'first.txt',
      'odd\\u001b[2J',
    ]) {
      // Goes down at most eight times until the text is in view, with a short wait for the screen
      // to be drawn. If it never comes, the wait after the loop fails.
      for (let step = 0; step < 8 && !screen.screen().lines.join('\n').includes(text); step++) {
        screen.press('down');
        await wait(50);
      }
      await screen.waitForText(text);
    }
    // To the right of the changes since the last commit come those of the prompts, the latest
    // first: second.txt and then first.txt.
    screen.press('right');
    await screen.waitForText('second.txt  +1 -0 (new)');
    screen.press('right');
    await screen.waitForText('first.txt  +1 -0 (new)');
    screen.press('escape');
    await screen.waitForText('Type a prompt');

    // With this file, the repository looks as if a rebase were under way, and /diff then has
    // nothing to offer.
    home.write('.git/rebase-merge/head-name', 'refs/heads/main');
    await screen.type('/diff\n');
    await screen.waitForText('No diff available. Either this is not a git');
  });
});
