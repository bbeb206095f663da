/** People ask the agent below issues and pull requests. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { getWorkspaceScopeDirName } from '@tarn-code/channel-base/state/channelPaths';
import { channelFilePath } from '@tarn-code/channel-github/stateFiles';
import type { GithubStandIn } from '@tarn-code/testkit/platforms/githubStandIn';
import type { FakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { findAgent, findWorkers, openPlatforms, startChannelService } from './support/channels.ts';
import { startDaemon } from './support/daemon.ts';
import { home, makeFakePrograms, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome();

/** `gh` is signed in, and Ann may ask below what belongs to the app. */
async function openGithub(
  settings: object = {},
): Promise<{ github: GithubStandIn; programs: FakePrograms }> {
  // The settings of the caller are spread last, so a key given there replaces the one here as a
  // whole and is not merged with it.
  const chat = {
    type: 'github',
    allowedUsers: ['Ann'],
    groups: { 'Acme/app': {} },
    ...settings,
  };
  const { github } = await openPlatforms({ chat });
  const programs = makeFakePrograms();
  // The one answer given here is for the token query, and other command lines fall under exit code
  // 1. The environment is recorded so that a test can see what the service hands on to `gh`.
  programs.add('gh', {
    exitCode: 1,
    recordsEnv: true,
    answers: [
      {
        pattern: '^auth token --hostname github.com$',
        stdout: `${github.token}\n`,
        recordsEnv: true,
      },
    ],
  });
  // A process takes its environment when it is started, so this has to be set before the service
  // is.
  home.env['PATH'] = programs.path;
  return { github, programs };
}

test('a mention in a comment or an issue and a requested review have one answer each', async () => {
  home.env['TARN_DAEMON_TOKEN'] = 'secret-of-the-daemon';
  const { github, programs } = await openGithub();
  // This mention is older than the service and gets no answer: answer 1 and request 0 below belong
  // to the comment made after the start.
  const old = github.open({ body: '@tarn-bot was here before the service.' });
  const service = await startChannelService();
  expect(service.lines).toEqual(['chat: connected as @tarn-bot']);

  // The second reply is held so that the agent is still at work while the test looks for the eyes
  // on the comment. They have to be gone once the answer is out.
  server.addSteps(
    { text: 'Let me look at it.', toolCalls: call('list_directory', { path: '.' }).toolCalls },
    { text: 'A file is **missing**.', hold: 'answer' },
  );
  const id = github.say(old, 'ann', '@tarn-bot why does this fail?');
  await server.waitForRequest(1);
  const question = await github.waitFor(() =>
    github.comments.find(each => each.id === id && each.eyes.length > 0),
  );
  server.release('answer');
  const answer = await github.waitForAnswer(1);
  // The words said beside the tool call are not part of the answer, and the Markdown arrives
  // unchanged. Behind a blank line follows a hidden marker of 64 hex digits.
  expect(answer.body).toMatch(/^A file is \*\*missing\*\*\.\n\n<!-- tarn:[\da-f]{64} -->$/);
  await github.waitFor(() => question.eyes.length === 0);
  expect(server.requests[0]?.lastMessage).toContain('why does this fail?');
  expect(programs.calls('gh')[0]?.env).not.toHaveProperty('TARN_DAEMON_TOKEN');

  server.addSteps({ text: 'A new one.' }, { text: 'No blocker.' });
  github.open({ title: 'Crash', body: '@tarn-bot, what is this?' });
  expect(await github.waitForAnswer(2)).toMatchObject({
    thread: 2,
    body: startsWith('A new one.'),
  });
  // Nothing in the pull request mentions the bot, so it is the review request that leads to answer
  // 3. Threads are numbered as they are opened: 1 is the old issue, 2 the crash and 3 this one.
  const pull = github.open(
    { isPullRequest: true, title: 'Faster', body: 'All of it' },
    'subscribed',
  );
  github.requestReview(pull, 'ann');
  expect(await github.waitForAnswer(3)).toMatchObject({
    thread: 3,
    body: startsWith('No blocker.'),
  });
  expect(server.requests.at(-1)?.lastMessage).toMatch(
    /> Faster\n> \n> All of it[\s\S]*Your review/,
  );

  // The first answer arrives, and the line breaks before GitHub can say so. The marker is no answer.
  github.troubleNext('POST comments', 'cut');
  // Three replies make two comments: "Once." is answer 4, the marker makes none, and "The end." is
  // answer 5. If the comment was posted again after the cut, a second "Once." would show in the
  // list.
  server.addSteps({ text: 'Once.' }, { text: '`TARN_NO_REPLY`' }, { text: 'The end.' });
  github.say(1, 'ann', 'Thanks @tarn-bot, and now?');
  await github.waitForAnswer(4);
  github.say(1, 'ann', '@tarn-bot good.');
  github.say(1, 'ann', '@tarn-bot bye!');
  await github.waitForAnswer(5);
  const later = github.answers.slice(3).map(({ body }) => body.split('\n')[0]);
  expect(later).toEqual(['Once.', 'The end.']);

  server.addSteps({ status: 400, error: { message: 'No' }, times: 3 });
  github.say(1, 'ann', '@tarn-bot one more');
  expect((await github.waitForAnswer(6)).body).toContain('Please re-mention the bot to retry.');

  // An agent that dies, and a service that is switched off, leave their work to the next one and say nothing.
  const never = { text: 'Never', hold: 'never' };
  server.addSteps(never, never, { text: 'Here.' });
  // The waits below count from here: one more request comes from the agent that gets killed, and
  // the next one from its successor, for the same mention. Both are held for good, so the third
  // step is left for the service started last.
  const requests = server.requests.length;
  github.say(1, 'ann', '@tarn-bot are you there?');
  await server.waitForRequest(requests + 1);
  process.kill(findAgent(service.child.pid), 'SIGKILL');
  await server.waitForRequest(requests + 2);
  // Without a name this sends SIGTERM, so the service can end in order, unlike the agent above.
  service.child.kill();
  await service.exited;
  await startChannelService();
  expect((await github.waitForAnswer(7)).body).toMatch(/^Here\./);
  // The conversation has outlived both the agent and the service: an answer from before is still
  // in the body of the request.
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('The end.');
});

test('a service that is killed answers each request once', async () => {
  const { github } = await openGithub();
  const folder = join(home.tarnHome, 'channels', getWorkspaceScopeDirName(home.project));
  // Prepares the next start and has no effect on a service that already runs. The preloaded module
  // learns from the environment at which change, and below which path, the process is to die.
  const dieAt = (change: number, suffix: string) => {
    // Node splits NODE_OPTIONS at spaces, and a file URL writes a space as %20, so a project
    // folder with a space in its path still makes one option.
    const preload = pathToFileURL(join(projectFolder, 'e2e/support/dieAtDiskChange.mjs')).href;
    Object.assign(home.env, {
      NODE_OPTIONS: `--import=${preload}`,
      DIE_AT: `${change}`,
      DIE_BELOW: channelFilePath(folder, 'chat', suffix),
    });
  };
  const restart = () => {
    // If these stayed, the new service would load the same module and could die as well.
    for (const name of ['NODE_OPTIONS', 'DIE_AT', 'DIE_BELOW']) delete home.env[name];
    return startChannelService();
  };
  const answer = (about: string) => {
    // Replies are chosen by the words of the message and not by their order, so a question that is
    // asked again after a kill can't take the reply of another.
    const isAsked = ({ lastMessage }: { lastMessage: string }) => lastMessage.includes(about);
    return { when: isAsked, text: `About ${about}.` };
  };
  const issue = github.open({}, '');
  // Bees are missing here because they need two steps, one that hangs and one that answers.
  // `answer` has one parameter, so the index that `map` passes too is dropped.
  server.addSteps(...['lizards', 'crows', 'dogs', 'eels', 'fish'].map(answer));

  // The request is stored.
  dieAt(1, 'github-inbound-tasks.json');
  let service = await startChannelService();
  github.say(issue, 'ann', '@tarn-bot lizards');
  // Nobody kills this service: it ends by itself at the disk change chosen above.
  await service.exited;
  service = await restart();
  await github.waitForAnswer(1);

  // The agent works.
  server.addSteps({ ...answer('bees'), hold: 'never' }, answer('bees'));
  github.say(issue, 'ann', '@tarn-bot bees');
  await server.waitForRequest(2);
  service.child.kill('SIGKILL');
  await service.exited;
  service = await restart();
  await github.waitForAnswer(2);
  expect(server.requests[2]?.lastMessage).toContain('You were interrupted');
  expect(JSON.stringify(server.requests[2]?.body)).toContain('About lizards.');

  // The comment is about to be made, or was just made.
  for (const [text, when] of [
    ['crows', 'before'],
    ['dogs', 'after'],
  ] as const) {
    // Killed before, the service has an answer that GitHub lacks, and the next one must post it.
    // Killed after, GitHub has the comment but the service has not heard of it, and the next one
    // must not post it again.
    github.interruptNext('POST comments', when, () => service.child.kill('SIGKILL'));
    github.say(issue, 'ann', `@tarn-bot ${text}`);
    await service.exited;
    // The service that takes over the dogs is the one that is to die during the eels. It is
    // therefore started directly, as `restart` would delete the variables set here.
    if (text === 'dogs') dieAt(3, 'github-pending-deliveries.json');
    service = text === 'dogs' ? await startChannelService() : await restart();
  }

  // All is done but for the request itself.
  github.say(issue, 'ann', '@tarn-bot eels');
  await service.exited;
  await restart();
  github.say(issue, 'ann', '@tarn-bot fish');
  await github.waitForAnswer(6);
  const answers = github.answers.map(({ body }) => body.split('\n')[0]);
  expect(answers).toEqual(
    ['lizards', 'bees', 'crows', 'dogs', 'eels', 'fish'].map(it => `About ${it}.`),
  );
  // Six questions make seven requests, because the bees were asked twice: their first request
  // never had a reply. The crows were not asked again although their comment was still to be made,
  // so their answer was kept.
  expect(server.requests).toHaveLength(7);
});

test('strangers and quotes start nothing, and what GitHub tells late and out of order is answered', async () => {
  const { github, programs } = await openGithub({ approvalMode: 'default' });
  const threads = [1, 2, 3].map(() => github.open({ author: 'bob', body: '@tarn-bot do it' }, ''));
  const [first = 0, second = 0, third = 0] = threads;
  const { lines } = await startChannelService();
  // From here to the comment "make it" nothing may reach the model. The later check for two
  // requests proves it, since both belong to "make it": one for each command.
  github.open({ author: 'bob', body: '@tarn-bot do it' });
  github.open({ repository: 'evil/app', body: '@tarn-bot do it' });
  github.say(first, 'bob', '@tarn-bot do it');
  // The login stands in a quote, in a code span and in a code block, and none of these speaks to
  // the bot.
  github.say(
    first,
    'ann',
    '> @tarn-bot do it\n\nNo, `@tarn-bot` needs no ```\n@tarn-bot\n``` for that.',
  );
  github.say(first, 'tarn-bot', '@tarn-bot do it');
  // In the first the sign follows a letter, and in the second the name goes on after the login.
  github.say(first, 'ann', 'Write to me@tarn-bot.com or @tarn-bot-2');
  // What only reads the project's own threads needs nobody's permission.
  server.addSteps(
    call('run_shell_command', { command: `gh issue view ${first} --comments` }),
    { ...call('run_shell_command', { command: 'touch made' }), hold: 'question' },
    { text: 'Made.' },
  );
  github.say(first, 'ann', '@tarn-bot make it');
  await server.waitForRequest(2);
  // To a colleague, before there was a question. GitHub tells of it only afterwards.
  github.say(first, 'ann', 'yes', '');
  server.release('question');
  expect((await github.waitForAnswer(2)).body).toContain('touch made');
  const looks = github.requests.length;
  github.notify(first);
  // A new look at the events shows that the service has dealt with the notice. Without this wait
  // the next check could pass just because nothing had happened yet.
  await github.waitFor(() => github.requests.slice(looks).some(it => it.endsWith('/events')));
  expect([github.answers.length, server.requests.length]).toEqual([2, 2]);
  // Faster than anybody reads it would be asked again.
  await wait(2_100);
  github.say(first, 'bob', 'yes');
  github.say(first, 'ann', 'yes');
  expect((await github.waitForAnswer(3)).body).toMatch(/^Made/);
  expect(existsSync(join(home.project, 'made'))).toBe(true);
  expect(server.requests).toHaveLength(3);
  // The command ran although nobody was asked, and "1" is the number of `first`, the thread opened
  // first.
  expect(programs.calls('gh').at(-1)?.arguments).toEqual(['issue', 'view', '1', '--comments']);
  // These words are from Ann's comment with the quoted mention, which must not reach the model as
  // context either.
  expect(JSON.stringify(server.requests.map(({ body }) => body))).not.toContain('needs no');

  const answer = (about: string) => {
    const isAsked = ({ lastMessage }: { lastMessage: string }) => lastMessage.includes(about);
    return { when: isAsked, text: `About ${about}.` };
  };
  const told = [
    [third, 'lizards'],
    [first, 'bees'],
    [second, 'crows'],
    [first, 'dogs'],
    [third, 'eels'],
  ] as const;
  server.addSteps(...told.map(([, about]) => answer(about)));
  github.isAway = true;
  const polls = github.requests.length;
  // A request made after the switch shows that the service has met the outage before the comments
  // are written.
  await github.waitFor(() => github.requests.length > polls);
  const times = told.map(([thread, about]) => {
    github.say(thread, 'ann', `@tarn-bot ${about}`, '');
    return github.comments.at(-1)?.created_at;
  });
  // Index 3 is the dogs, the newest comment in the first thread, and this notice has to bring the
  // bees too: 3 answers become 5. The second thread adds the crows for 6. The third is told of
  // last and adds eels and lizards for 8, though the lizards are the oldest of all.
  github.notify(first, 'mention', times[3]);
  github.isAway = false;
  await github.waitForAnswer(5);
  github.notify(second, 'mention', times[2]);
  await github.waitForAnswer(6);
  github.notify(third, 'mention', times[4]);
  await github.waitForAnswer(8);
  const answers = github.answers.slice(3).map(({ thread, body }) => [thread, body.split('\n')[0]]);
  // Both sides are sorted because the order of the answers is not what is tested here, but that
  // each has come once and in its own thread.
  expect(answers.sort()).toEqual(told.map(([thread, about]) => [thread, `About ${about}.`]).sort());

  // It has the login and the form of an answer by the bot, but this service has not written it,
  // and that is how it notices the other one.
  github.say(first, 'tarn-bot', `Hello\n\n<!-- tarn:${'a'.repeat(64)} -->`);
  await expect.poll(() => lines.join('\n')).toContain('Another service or channel answers');

  // Asked once more, GitHub still doesn't know the login.
  for (const status of [401, 401]) github.troubleNext('GET notifications', { status });
  await expect.poll(() => lines.join('\n')).toContain('Run `gh auth login --hostname github.com`');
});

test('under a daemon, work goes on while the process of the bot is replaced', async () => {
  const { github } = await openGithub();
  // A daemon has the bots of its projects.
  const settings = join(home.tarnHome, 'settings.json');
  home.write('.tarn/settings.json', home.read(settings));
  home.write(settings, {});
  const { child } = await startDaemon(['--channel', 'all']);
  await github.waitFor(() => github.requests.includes('GET /notifications'));
  const issue = github.open({}, '');
  server.addSteps({ text: 'Here.', hold: 'answer' }, { text: 'Later.' });
  github.say(issue, 'ann', '@tarn-bot are you there?');
  await server.waitForRequest(1);
  github.say(issue, 'ann', '@tarn-bot and later?');
  const users = () => github.requests.filter(each => each === 'GET /user').length;
  process.kill(findWorkers(child.pid)[0] ?? 0, 'SIGKILL');
  // The second time the bot asks who it is shows that a new process has taken the place of the
  // killed one. The reply is released only then, so it has to find its way through the new
  // process.
  await github.waitFor(() => users() === 2);
  server.release('answer');
  await github.waitForAnswer(2);
  expect(github.answers.map(({ body }) => body.split('\n')[0])).toEqual(['Here.', 'Later.']);
  // The agent outlived the process of the bot, so the held question was not put to the model
  // again.
  expect(server.requests).toHaveLength(2);
});

/**
 * The tests run after the whole file is loaded, so this may stand below them. The text becomes a
 * pattern as it is, and a dot in it matches any character.
 */
const startsWith = (text: string) => expect.stringMatching(new RegExp(`^${text}`));
