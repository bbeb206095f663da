/*
 * Fires two jobs straight through `onFire` and reads them back from the inbox: the one the stubbed
 * hook lets pass must arrive unchanged, the blocked one as a refusal with the hook's reason.
 */
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import { getInbox } from '../engine/conversation/inbox.ts';
import { SessionSchedules } from './sessionSchedules.ts';

test('hooks judge a scheduled prompt like a typed one', async () => {
  const config = new Config({ targetDir: '/' });
  const judge = ({ input }: { input: { prompt: string } }) =>
    input.prompt.includes('hunter2') ? { decision: 'block', reason: 'No passwords.' } : undefined;
  Object.assign(config, {
    hasHooksForEvent: () => true,
    getMessageBus: () => ({ request: async (it: never) => ({ output: judge(it) }) }),
  });
  const { scheduler } = new SessionSchedules(config);
  const common = { cronExpr: '* * * * *', recurring: false, createdAt: 0, expiresAt: 1 };
  for (const prompt of ['Make tea', 'Log in with hunter2']) {
    // The ids must differ, because a job whose id still waits in the inbox is dropped.
    scheduler.onFire({ ...common, id: prompt, prompt, jitterMs: 0 });
  }
  const texts: string[] = [];
  for (const entries of [getInbox(config).takeForNextTurn(), getInbox(config).takeForNextTurn()]) {
    for (const { modelText } of entries) {
      // The hook is asked only here, when the text is resolved.
      texts.push(typeof modelText === 'string' ? modelText : await modelText());
    }
  }
  expect(texts[0]).toBe('Make tea');
  expect(texts[1]).toMatch(/not run.*No passwords\.$/);
});
