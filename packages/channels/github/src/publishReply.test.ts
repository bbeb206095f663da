/*
 * Runs the publisher against a GitHub made of one array and against real files in a temporary
 * folder. A test prepares the files, the comments or a queue of failures, starts a publisher, and
 * then compares the comments, the stored deliveries and the audit. Starting a second publisher
 * over the same files plays a restarted process. The last tests look at the text of a comment
 * alone and need no publisher for it.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { Comments, makeCommentText } from './comments.ts';
import { GithubClient, GithubError, type RequestOptions } from './githubClient.ts';
import { PendingDeliveries, type PendingFinalDelivery } from './pendingDeliveries.ts';
import { PublicationAudit } from './publicationAudit.ts';
import { ReplyPublisher } from './publishReply.ts';

// Some tests fake the clock. Without this the next test could wait on a clock that stands still.
afterEach(() => void vi.useRealTimers());

const REPLY = {
  chatId: 'o/r',
  threadId: 'issue:7',
  fullText: 'It **works** 🎉',
  sessionId: 's',
  sourceMessageId: '12',
};

/**
 * With isStored the comment is kept and the request fails all the same, as when an answer gets
 * lost on its way back.
 */
type Trouble = { isStored?: boolean; error: GithubError };

/** A thread at GitHub, and the files of a channel. */
function openThread() {
  const folder = mkdtempSync(join(tmpdir(), 'publish-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const comments: Array<{ body: string; user: { login: string } }> = [];
  const troubles: Trouble[] = [];
  class Client extends GithubClient {
    /**
     * A request other than POST gets the whole list, whatever its path. Each POST takes one
     * trouble from the front of the queue, and succeeds when the queue is empty.
     */
    override async request(_path: string, { method, body }: RequestOptions = {}) {
      const answer = { status: 200, headers: new Headers() };
      if (method !== 'POST') return { ...answer, data: comments };
      const trouble = troubles.shift();
      const { body: text } = { body: '', ...body };
      // The author is "Bot" while getBotUsername gives "bot", so a stored comment is found again
      // just when case is ignored.
      if (!trouble || trouble.isStored) comments.push({ body: text, user: { login: 'Bot' } });
      if (trouble) throw trouble.error;
      return { ...answer, data: {} };
    }
  }
  const log = () => {};
  const client = new Client({ baseUrl: 'https://x.test', hostname: 'x.test' });
  const options = { channelName: 'c', client, getBotUsername: () => 'bot', log };
  const deliveries = new PendingDeliveries(join(folder, 'pending.json'), log);
  const auditPath = join(folder, 'audit.jsonl');
  const audit = new PublicationAudit(auditPath, 'c', log);
  const settled: PendingFinalDelivery[] = [];
  // Date.now is looked up at this call, so a test has to fake the timers before it starts a
  // publisher.
  const start = () =>
    new ReplyPublisher({
      deliveries,
      audit,
      comments: new Comments(options),
      now: Date.now,
      log,
      onSettled: delivery => settled.push(delivery),
    });
  // Trimming takes away the last line break, since JSON.parse fails on an empty line.
  const readOutcomes = () =>
    readFileSync(auditPath, 'utf8')
      .trim()
      .split('\n')
      .map(line => JSON.parse(line).outcome);
  return { comments, troubles, deliveries, audit, settled, start, readOutcomes };
}

test.each([
  ['the delivery', 0, ['posting', 'posted']],
  ['the audit "posting"', 1, ['posting', 'posting', 'posted']],
  ['the comment', 2, ['posting', 'posted']],
  ['the audit "posted"', 3, ['posting', 'posted']],
])('killed after %s was written, the next start leaves one comment', async (_, steps, outcomes) => {
  // The number says how many of the four writes came before the kill. With 1, "posting" is there
  // but no comment, so the publisher posts and writes "posting" a second time. With 2, it finds
  // the comment and adds just "posted".
  const { comments, deliveries, audit, settled, start, readOutcomes } = openThread();
  const delivery = deliveries.enqueuePendingFinalDelivery(REPLY, Date.now());
  if (steps > 0) audit.recordPublicationAudit(delivery, 'posting', delivery.id);
  if (steps > 1) comments.push({ body: makeCommentText(delivery), user: { login: 'bot' } });
  if (steps > 2) audit.recordPublicationAudit(delivery, 'posted', delivery.id);
  // Everybody can write such a line.
  comments.push({ body: makeCommentText(delivery), user: { login: 'eve' } });

  start().resume();
  // resume returns before the work is done, so the result has to be polled.
  await expect.poll(() => settled).toEqual([delivery]);
  expect(comments.filter(({ user }) => user.login !== 'eve')).toHaveLength(1);
  expect(deliveries.readPendingFinalDeliveries()).toEqual([]);
  expect(readOutcomes()).toEqual(outcomes);
  // Several audit lines about one message give one key, made of repository, thread and message.
  expect([...audit.readPublicationAuditKeys()]).toEqual(['o/r|issue:7|12']);
});

const lost = new GithubError('gone');
const badGateway = new GithubError('bad', { status: 502 });
const limited = new GithubError('later', {
  status: 429,
  headers: new Headers({ 'retry-after': '5' }),
});

// The number is the time in milliseconds until the comment is there. 0 stands for a comment that
// was stored despite the error: looking it up settles the delivery without a second POST.
test.each([
  ['GitHub stores it and hangs up', { isStored: true, error: lost }, 0],
  ['GitHub stores it and answers with 502', { isStored: true, error: badGateway }, 0],
  ['GitHub answers with 502', { error: badGateway }, 60_000],
  ['GitHub was never reached', { error: new GithubError('refused', { isUnsent: true }) }, 1_000],
  ['GitHub wants less of it', { error: limited }, 5_000],
])('%s: one comment', async (_, trouble, waitMs) => {
  vi.useFakeTimers();
  const { comments, troubles, settled, start } = openThread();
  troubles.push(trouble);
  start().publish(REPLY);
  if (waitMs > 0) {
    // Stops one millisecond early: with a wait of 5,000 nothing may be there at 4,999, and the
    // comment has to be there at 5,000.
    await vi.advanceTimersByTimeAsync(waitMs - 1);
    expect(comments).toEqual([]);
  }
  await vi.advanceTimersByTimeAsync(1);
  expect(settled).toHaveLength(1);
  // A further hour would bring a late second attempt to light.
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(comments).toHaveLength(1);
});

test('a refused comment is tried for a day, and what waits is there at the next start', async () => {
  vi.useFakeTimers();
  const { comments, troubles, deliveries, settled, start, readOutcomes } = openThread();
  const locked = { error: new GithubError('locked', { status: 403 }) };
  // The queue has to outlast the tries. Once it is empty, the next POST would store the comment
  // and the test would fail.
  troubles.push(...Array.from({ length: 100 }, () => locked));
  const publisher = start();
  publisher.publish(REPLY);
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  // stop cuts the current wait short, so it ends although the faked clock stands still.
  await publisher.stop();
  expect(deliveries.readPendingFinalDeliveries()).toHaveLength(1);

  start().resume();
  // The age counts from createdAt, which the restart leaves as it was. It is checked after a
  // failed try, so 26 hours leave room for one beyond the limit of 24.
  await vi.advanceTimersByTimeAsync(26 * 60 * 60_000);
  expect(settled).toHaveLength(1);
  expect(deliveries.readPendingFinalDeliveries()).toEqual([]);
  expect(readOutcomes().at(-1)).toBe('expired');
  expect(comments).toEqual([]);
});

test('the marker alone is no comment, and long texts and open blocks of code hide no marker', () => {
  const { deliveries, audit, start, readOutcomes } = openThread();
  // The marker counts inside a block of code, too. Nothing is stored, yet the message is regarded
  // as answered.
  expect(start().publish({ ...REPLY, fullText: '```\nTARN_NO_REPLY\n```' })).toBe('suppressed');
  expect([deliveries.readPendingFinalDeliveries(), readOutcomes()]).toEqual([[], ['suppressed']]);
  expect([...audit.readPublicationAuditKeys()]).toEqual(['o/r|issue:7|12']);

  // 10,000 lines of 11 characters and the opening line make 110,006, far above the limit checked
  // below, and the block is never closed.
  const text = `\`\`\`ts\n${'let a = 1;\n'.repeat(10_000)}`;
  const delivery = deliveries.enqueuePendingFinalDelivery(
    { ...REPLY, fullText: text, sourceLabel: '[A*n · b]' },
    0,
  );
  const comment = makeCommentText(delivery);
  expect(comment.length).toBeLessThan(65_536);
  expect(comment).toMatch(/^\\\[A\\\*n · b\\\]\n\n```ts\n/);
  // The cut falls on the end of a line and the block is closed there. Otherwise the notice and the
  // marker would be shown as code.
  expect(comment).toMatch(/;\n```\n\n\*The rest .*\*\n\n<!-- tarn:[\da-f]{64} -->$/);
});

test('a comment calls nobody but the one who asked, and holds no key', () => {
  const { deliveries } = openThread();
  const fullText = [
    '@Ann, me@example.org and https://example.org/@eve know it.',
    '- So:\n    @dependabot merge',
    '/approve\n/usr/bin is a folder, and @acme/all a team.',
    '`@a` and\n```\n@b\n/c\n```',
    `Its key is ghp_${'a1'.repeat(18)}.`,
  ].join('\n');
  const delivery = deliveries.enqueuePendingFinalDelivery({ ...REPLY, fullText, actor: 'ann' }, 0);
  expect(makeCommentText(delivery).split('\n\n<!--')[0]).toBe(
    [
      '@Ann, me@example.org and https://example.org/@eve know it.',
      '- So:\n    `@dependabot` merge',
      '`/approve`\n/usr/bin is a folder, and `@acme/all` a team.',
      // Programs that obey commands read the raw lines of code, too.
      '`@a` and\n```\n@b\n /c\n```',
      'Its key is ***.',
    ].join('\n'),
  );

  // What only looks like code is none to GitHub.
  const disguised: ReadonlyArray<readonly [text: string, shown: string]> = [
    ['See ``` here\n@bot merge', 'See ``` here\n@\u200bbot merge'],
    ['<!--\n```\n-->\n@bot merge', '<!--\n```\n-->\n@\u200bbot merge'],
    ['| a | b |\n|-|-|\n| ` | @bot merge ` |', '| a | b |\n|-|-|\n| ` | @\u200bbot merge ` |'],
    ['a ` b &#64;eve', 'a ` b &#64;\u200beve'],
  ];
  // A zero-width space behind the @ breaks the mention here. Added backticks could pair up with
  // the stray ones in these texts.
  for (const [text, shown] of disguised) {
    expect(makeCommentText({ ...delivery, fullText: text })).toContain(shown);
  }

  const question = 'May I run this?\n```\nToken=a1$(curl example.org) @b\n```';
  const asked = { ...delivery, fullText: question, triggerKind: 'question' };
  expect(makeCommentText(asked)).toContain(question);
});
