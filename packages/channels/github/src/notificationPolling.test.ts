/*
 * Runs whole polling rounds against a table of answers instead of GitHub, with a real cursor file
 * in a temporary folder. A test fills the table, polls, and looks at the messages taken, the
 * requests made and the place of the cursor. State lives on between the rounds of one test, so
 * their order matters, while each test opens a polling of its own.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseChannelConfig } from '@tarn-code/channel-base/config/channelConfig';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { CursorKeeper } from './cursor.ts';
import { GithubClient, GithubError, type RequestOptions } from './githubClient.ts';
import { parseGithubSettings } from './githubSettings.ts';
import { type FoundMessage, NotificationPolling } from './notificationPolling.ts';

// Some tests freeze the clock, and the others count on the real one.
afterEach(() => void vi.useRealTimers());

/**
 * A time on one fixed day, so many minutes after twelve: `at(10)` is 12:10 UTC.
 */
const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 12, minute)).toISOString();

/** GitHub as a table of answers by their paths, without what stands behind the question mark. */
function openPolling(own: object = {}) {
  // The folder is removed by a hook of the running test, so this has to be called from inside one.
  const folder = mkdtempSync(join(tmpdir(), 'polling-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const answers: Record<string, unknown> = {};
  const requests: string[] = [];
  class Client extends GithubClient {
    override async request(path: string, { headers = {} }: RequestOptions = {}) {
      requests.push(path);
      // The page number stays in the key, without the question mark:
      // "/x/events?per_page=100&page=9" is looked up as "/x/events&page=9". A path that isn't in
      // the table answers with an empty list.
      const page = /&page=\d+/.exec(path)?.[0] ?? '';
      const data = answers[path.replace(/\?.*/, page)] ?? [];
      if (data instanceof Error) throw data;
      // The notifications count as unchanged while the version sent back is the current one.
      // Without a version both sides read "undefined", so a poll right after a successful one gets
      // a 304.
      const isKnown =
        path.startsWith('/notifications') &&
        headers['If-Modified-Since'] === `${answers['version']}`;
      const link = answers[`${path.replace(/\?.*/, '')} link`];
      // The date is later than the times used in the tests, so the upper end of the polling's time
      // window cuts off none of their messages.
      const received = new Headers({
        'Last-Modified': `${answers['version']}`,
        Date: new Date(at(30)).toUTCString(),
        ...(typeof link === 'string' && { Link: link }),
      });
      return { status: isKnown ? 304 : 200, headers: received, data };
    }
  }
  const raw = { type: 'github', groupPolicy: 'open', senderPolicy: 'open', ...own };
  const config = parseChannelConfig('c', raw, folder);
  const settings = parseGithubSettings('c', config);
  const taken: FoundMessage[] = [];
  const ownComments: string[] = [];
  const cursorPath = join(folder, 'cursor.json');
  const cursor = new CursorKeeper(cursorPath, Date.parse(at(0)));
  const polling = new NotificationPolling({
    channelName: 'c',
    config,
    settings,
    client: new Client(settings),
    botUsername: 'bot',
    cursor,
    signal: new AbortController().signal,
    log() {},
    // The groups are changed in place, because the polling looks at this same config object again
    // after the call.
    async learnRepositories() {
      requests.push('names');
      Object.assign(config.groups, answers['names']);
    },
    onOwnComment: (_, text) => void ownComments.push(text),
    // Marks the messages as done before it returns, as the polling expects. Otherwise a later
    // round could hand over the same ones again.
    take(messages) {
      taken.push(...messages);
      for (const { dedupe } of messages) cursor.apply(dedupe);
    },
  });
  // Replaces the whole list. A number serves as id, issue and minute at once: `notify(12)` is
  // issue 12, updated at 12:12.
  const notify = (...numbers: number[]) => {
    answers['/notifications'] = numbers.map(number => ({
      id: `${number}`,
      reason: 'mention',
      updated_at: at(number),
      subject: { url: `https://api.github.com/repos/o/r/issues/${number}` },
    }));
  };
  // Leaves one comment in the thread, created at the minute of the issue number. Without
  // `updated_at` it counts as never edited.
  const say = (number: number, id: number, body: string, login = 'ann') => {
    const comment = { id, body, created_at: at(number), user: { login } };
    answers[`/repos/o/r/issues/${number}/comments`] = [comment];
  };
  const getTexts = () => taken.map(({ envelope }) => envelope.text);
  return {
    ...{ answers, requests, cursor, cursorPath, polling, taken, ownComments },
    ...{ notify, say, getTexts },
  };
}

test('a thread that can not be read holds the cursor, and its request is answered once', async () => {
  vi.useFakeTimers();
  const { answers, cursor, polling, notify, say, getTexts } = openPolling();
  // Out of order on purpose: the polling has to sort by time, or the cursor could pass a thread
  // that is still unread.
  notify(12, 10, 11);
  say(10, 1, '@bot one');
  say(11, 2, '@bot two');
  say(12, 3, '@bot three');
  const issue = { user: { login: 'eve' }, body: '', created_at: at(1) };
  const numbers = [10, 11, 12];
  for (const number of numbers) answers[`/repos/o/r/issues/${number}`] = issue;
  answers['/repos/o/r/issues/11'] = new GithubError('bad', { status: 502 });
  // The expectation is attached before the clock moves, so that the rejection finds a handler when
  // it comes.
  const failed = expect(polling.poll()).rejects.toThrow('bad');
  await vi.advanceTimersByTimeAsync(3_000);
  await failed;
  // A 502 concerns one thread, so issue 12 is still read. The cursor stops at minute 10, before
  // the thread that failed.
  expect(getTexts()).toEqual(['one', 'three']);
  expect(cursor.lastProcessedAt).toBe(at(10));

  answers['/repos/o/r/issues/11'] = issue;
  // Issues 10 and 12 are remembered as seen and skipped. Only 11 is read again, and then the
  // cursor can go on to minute 12.
  await polling.poll();
  expect(getTexts()).toEqual(['one', 'three', 'two']);
  expect(cursor.lastProcessedAt).toBe(at(12));
});

test('a mention that is added later counts, and no other change of a comment does', async () => {
  // Comments of the bot are reported only if they were made after the polling began, so the clock
  // starts before minute 10.
  vi.useFakeTimers({ now: Date.parse(at(0)) });
  const { answers, polling, notify, say, ownComments, taken } = openPolling();
  const path = '/repos/o/r/issues/10';
  answers[path] = { user: { login: 'eve' }, body: '', created_at: at(1) };
  const change = async (body: string, minute: number) => {
    say(10, 1, body);
    for (const comment of Object(answers[`${path}/comments`])) comment.updated_at = at(minute);
    notify(10);
    Object(answers['/notifications'])[0].updated_at = at(minute);
    answers['version'] = minute;
    await polling.poll();
    // Emptying the list makes each call return the messages of its own round.
    return taken.splice(0).map(({ envelope }) => envelope.isMentioned);
  };
  // Without a mention, the comment is marked by its id and time of change, so an edit may count
  // again. With one, it is marked by the bare id "1", which blocks the third round.
  expect(await change('do it', 10)).toEqual([false]);
  expect(await change('@bot do it', 11)).toEqual([true]);
  expect(await change('@bot do it!', 12)).toEqual([]);
  // The login differs from "bot" only in case, and still counts as the bot's own.
  say(10, 2, 'By the bot itself', 'Bot');
  answers['/notifications'] = [{ ...Object(answers['/notifications'])[0], updated_at: at(13) }];
  answers['version'] = 13;
  await polling.poll();
  expect(ownComments).toEqual(['By the bot itself']);
});

test('what somebody else has written into a text is no word of its author', async () => {
  const { answers, polling, notify, getTexts } = openPolling();
  const path = '/repos/o/r/issues/10';
  const user = { login: 'ann' };
  // Changed a minute after it was created and with a node id, so the editor is looked up for the
  // comment, and for the issue's text too.
  const edited = { node_id: 'n', user, body: '@bot do it', updated_at: at(9) };
  const say = async (editor: string | undefined, id: number) => {
    answers['/../graphql'] = { data: { node: { editor: editor ? { login: editor } : null } } };
    answers[path] = { ...edited, created_at: at(8) };
    answers[`${path}/comments`] = [{ ...edited, id, created_at: at(8) }];
    notify(10);
    Object(answers['/notifications'])[0].updated_at = at(10 + id);
    answers['version'] = id;
    await polling.poll();
    return getTexts().length;
  };
  // The counts add up over the rounds. The first marks the issue's text as done, so later only the
  // new comment adds one: "Ann" is the author in another case, and an unknown editor raises no
  // doubt.
  expect(await say('Bob', 1)).toBe(0);
  expect(await say('Ann', 2)).toBe(1);
  expect(await say(undefined, 3)).toBe(2);
});

test('a repository may get a new name, and strange ones are looked up once', async () => {
  const { answers, polling, requests, say, getTexts } = openPolling({ groupPolicy: 'allowlist' });
  const notify = async (repository: string, minute: number) => {
    const subject = { url: `https://api.github.com/repos/${repository}/issues/10` };
    const updated_at = at(minute);
    answers['/notifications'] = [{ id: '1', reason: 'mention', updated_at, subject }];
    answers['version'] = minute;
    await polling.poll();
  };
  await notify('evil/r', 10);
  await notify('evil/r', 11);
  answers['names'] = { 'o/r': {} };
  answers['/repos/o/r/issues/10'] = { user: { login: 'eve' }, body: '', created_at: at(1) };
  say(10, 1, '@bot do it');
  await notify('o/r', 12);
  expect(getTexts()).toEqual(['do it']);
  // One lookup for "evil/r", none when it comes back, and one for "o/r", which is then found among
  // the groups.
  expect(requests.filter(each => each === 'names')).toHaveLength(2);
  expect(requests.filter(each => each.includes('evil'))).toEqual([]);
});

test('a thread that the account may not see any more holds up nothing', async () => {
  const { answers, cursor, polling, notify } = openPolling();
  // Unlike the 502 above, this is logged instead of thrown, so the round succeeds and the cursor
  // moves on.
  answers['/repos/o/r/issues/20'] = new GithubError('gone', { status: 404 });
  notify(20);
  await polling.poll();
  expect(cursor.lastProcessedAt).toBe(at(20));
});

test('a quiet poll is one request and writes nothing', async () => {
  const { requests, cursorPath, polling, notify } = openPolling();
  notify(10);
  await polling.poll();
  const { ino } = statSync(cursorPath);
  // Empties the same array that the client writes to, so only the second poll is counted.
  requests.length = 0;
  // No interval is given in the headers, so the default of sixty seconds applies.
  expect(await polling.poll()).toBe(60_000);
  expect(requests).toHaveLength(1);
  // The inode number would be another if a new file had taken the place of the old one.
  expect(statSync(cursorPath).ino).toBe(ino);
});

test('an event asks for work once, and the newest ones are found behind many others', async () => {
  const { answers, polling, requests, taken, notify } = openPolling();
  const path = '/repos/o/r/issues/10';
  // `actor` is the bot itself, so the message can only come through if `assigner` is read first.
  const requested = {
    id: 5,
    event: 'assigned',
    created_at: at(10),
    actor: { login: 'bot' },
    assigner: { login: 'Ann' },
    assignee: { login: 'Bot' },
  };
  answers[`${path}/events link`] = '<https://x/events?per_page=100&page=9>; rel="last"';
  // The first event on page 9 is old enough to end the walk backwards, so pages 8 to 2 are never
  // asked for.
  answers[`${path}/events&page=9`] = [{ created_at: at(0) }, requested];
  answers[path] = { user: { login: 'eve' }, title: 'Fix it', body: 'Now', created_at: at(1) };
  notify(10);
  await polling.poll();
  notify(10, 11);
  await polling.poll();
  expect(taken.map(({ envelope }) => envelope)).toMatchObject([
    { senderId: 'ann', messageId: 'event-5', metadata: expect.stringContaining('> Fix it') },
  ]);
  // The first page, whose link names the last one, and page 9.
  expect(requests.filter(each => each.startsWith(`${path}/events`))).toHaveLength(2);
});
