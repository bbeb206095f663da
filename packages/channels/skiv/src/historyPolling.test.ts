/*
 * Polls a faked message list of two pages through a failing network, a refused page and a restart,
 * and records which pages are asked for and which messages come out. The state is real and lives
 * in a file, so the second service can only know the place from what the first one saved. At the
 * end a late message moves the reading position back.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { SkivState } from './channelCursor.ts';
import { SkivCommandError } from './client/commandProcess.ts';
import type { HistoryPageRequest } from './client/commandWords.ts';
import { HistoryPolling } from './historyPolling.ts';

test('lists are read page by page, from where an earlier service has stopped', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'history-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const asked: Array<string | undefined> = [];
  const seen: string[] = [];
  // Errors by page. The test changes them between the rounds, and a page without one answers
  // normally.
  const faults = new Map<string | undefined, Error>();
  const { signal } = new AbortController();
  const message = (messageId: string, createTime: number) => ({
    ...{ messageId, createTime, senderId: 'ann', content: '{"text":"Hi"}' },
  });
  // The first page is empty but still leads on. The second has its list one level deeper, and
  // mixes an entry with inner messages and an entry that is a message itself. Times 9, 5 and 7
  // must come out as 5, 7, 9.
  const pages: Record<string, object> = {
    first: { hasMore: true, nextCursor: 'second', conversationMessagesList: [] },
    second: {
      hasMore: false,
      data: {
        conversationMessagesList: [
          { conversationId: 'a', messages: [message('later', 9), message('early', 5)] },
          { conversationId: 'b', ...message('between', 7) },
        ],
      },
    },
  };
  const open = () => {
    const state = new SkivState(join(folder, 'cursor.json'), () => {});
    const history = new HistoryPolling({
      client: {
        // No cursor means the first page, so it is recorded as 'first'.
        listImMessages: async ({ cursor = 'first' }: HistoryPageRequest) => {
          asked.push(cursor);
          const fault = faults.get(cursor);
          if (fault) throw fault;
          return pages[cursor];
        },
      },
      state,
      onMessage: async (_source, { messageId }) => void seen.push(messageId),
    });
    return { state, history };
  };
  faults.set('second', new SkivCommandError('No network', 'unknown'));
  await expect(open().history.poll('direct', signal)).rejects.toThrow('No network');
  // Unlike the unknown outcome before, a refusal drops the saved place, so the round after it
  // starts over.
  faults.set('second', new SkivCommandError('This page is too old', 'refused'));
  const { state, history } = open();
  await expect(history.poll('direct', signal)).rejects.toThrow('too old');
  faults.clear();
  await history.poll('direct', signal);
  // Round one stops at the second page, round two resumes there and is refused, round three reads
  // both.
  expect(asked).toEqual(['first', 'second', 'second', 'first', 'second']);
  expect(seen).toEqual(['early', 'between', 'later']);
  expect(state.cursor.direct.checkpoint).toBeUndefined();

  // A late message lies before all that was read.
  history.pullBack('direct', 5_000);
  // The finished round left a watermark at most a day old. The smaller value wins, so 5,000
  // replaces it.
  expect(state.cursor.direct.watermark).toBe(5_000);
});
