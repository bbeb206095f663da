/*
 * Runs the real delivery, routing and client code against a fake `skiv` program on the PATH, and
 * checks the calls that it recorded. One long answer meets a doubtful result, a refusal, a restart
 * and a wait before both of its parts are out. The steps build on each other: the fake answers are
 * used up in order, and the cursor file carries the delivery along.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { expect, onTestFinished, test, vi } from 'vitest';
import { SkivState } from './channelCursor.ts';
import { SkivClient } from './client/skivClient.ts';
import { Deliveries } from './deliveries.ts';
import { ReplyRouting } from './replyRouting.ts';

test('an answer is sent until it has arrived, also by another service, and each time with the same id', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'deliveries-'));
  const programs = createFakePrograms();
  vi.stubEnv('PATH', programs.path);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    programs.remove();
    rmSync(folder, { recursive: true });
  });
  const logged: string[] = [];
  // Each call reads the cursor file anew, as a restarted service would. Only what was saved
  // carries over.
  const open = () => {
    const state = new SkivState(join(folder, 'cursor.json'), text => logged.push(text));
    const routing = new ReplyRouting(new SkivClient({ executable: 'skiv' }), state);
    return { state, deliveries: new Deliveries(state, routing, text => logged.push(text)) };
  };
  // It may have arrived; then the platform refuses.
  const answers = [
    { pattern: 'comment', times: 1, stdout: '' },
    { pattern: 'comment', times: 1, exitCode: 1 },
  ];
  programs.add('skiv', { stdout: '{}', answers });
  // Long enough for two parts. A program argument can't hold a NUL, so the second part only gets
  // through if it is removed on the way.
  const long = `${'a'.repeat(15_000)}\n${'b'.repeat(15_000)}\0`;
  await open().deliveries.publish({
    ...{ chatId: 'document:d', threadId: 'k', text: long, quoted: undefined },
  });
  expect(logged).toEqual([expect.stringContaining('again in 1 min: SKIV command failed (1).')]);
  const { state, deliveries } = open();
  // The wait was saved too, so after the restart the delivery is not yet due and nothing is sent.
  await deliveries.retry();
  expect(state.cursor.deliveries).toHaveLength(1);
  // Only `Date` is faked, as the child processes still need working timers. 61 seconds is just
  // past the wait of one minute.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 61_000 });
  onTestFinished(() => void vi.useRealTimers());
  await deliveries.retry();
  expect(open().state.cursor.deliveries).toEqual([]);
  const sent = programs.calls().map(({ arguments: words }) => [words[8]?.[0], words[10]]);
  // The first part goes out three times: with an empty reply, refused, and after the wait. Four
  // calls share two ids, one for each part.
  expect(sent.map(([text]) => text)).toEqual(['a', 'a', 'a', 'b']);
  expect(new Set(sent.map(([, id]) => id)).size).toBe(2);
});
