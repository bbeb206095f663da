/*
 * Checks how messages typed during a turn are judged by a prompt hook and then settled. Each test
 * gets a fresh home and a config whose message bus is a stub that decides by the prompt's wording.
 * `say` queues texts behind a source and logs each outcome in `told`, so a test can compare what
 * the model gets, what the host hears and which prompts are noted.
 */
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import { createMessageSource, type MessageOutcome } from './midTurnMessages.ts';
import { getTypedPrompts } from './typedPrompts.ts';
import type { UserMessage } from './userMessage.ts';

let home: TestHome;
let config: Config;

beforeEach(() => {
  home = createTestHome();
  vi.stubEnv('TARN_HOME', home.tarnHome);
  config = new Config({ sessionId: 's', targetDir: home.project });
  config.factories = {};
  const request = async ({ input }: { input: { prompt: string } }) => {
    // Never resolves, so only the abort signal can end the judging of such a message.
    if (input.prompt.includes('wait')) await new Promise(() => {});
    return { output: input.prompt.includes('SECRET') ? { decision: 'block', reason: 'No.' } : {} };
  };
  vi.spyOn(config, 'getMessageBus').mockReturnValue({ request } as never);
  vi.spyOn(config, 'hasHooksForEvent').mockReturnValue(true);
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  home.remove();
});

function say(...texts: string[]) {
  const told: Array<[string, MessageOutcome['kind']]> = [];
  const source = createMessageSource(config, {
    // `splice(0)` empties the queue, so a second call finds nothing.
    takeMessages: (): UserMessage[] => texts.splice(0).map(text => ({ text })),
    settle(outcomes) {
      for (const { message, kind } of outcomes) told.push([message.text, kind]);
    },
  });
  return { source, told };
}

test('each message is taken or refused, and the model gets only the first kind', async () => {
  home.write('notes.txt', 'my SECRET plan');
  const { source, told } = say('use tabs', 'see @notes.txt', 'be quick');
  const delivery = await source.take(new AbortController().signal);
  expect(delivery?.parts.map(({ text }) => text)).toEqual([
    '[Message from the user while you were working] use tabs',
    '[Message from the user while you were working] be quick',
  ]);
  // With something admitted, `take` settles nothing itself; that waits for `accept` or `giveBack`.
  expect(told).toEqual([]);
  delivery?.accept();
  expect(told).toEqual([
    ['use tabs', 'taken'],
    ['see @notes.txt', 'refused'],
    ['be quick', 'taken'],
  ]);
  expect(getTypedPrompts(config)).toEqual(['use tabs', 'be quick']);
});

test('what a turn can not take any more needs an answer of its own', async () => {
  const { source, told } = say('use tabs', 'a SECRET');
  (await source.take(new AbortController().signal))?.giveBack();
  expect(told).toEqual([
    ['use tabs', 'needs_answer'],
    ['a SECRET', 'refused'],
  ]);
  expect(getTypedPrompts(config)).toEqual([]);

  const cancelled = new AbortController();
  const late = say('wait for it');
  const taken = late.source.take(cancelled.signal);
  // Nothing is admitted after this, so `take` settles by itself and returns no delivery.
  cancelled.abort();
  expect(await taken).toBeUndefined();
  expect(late.told).toEqual([['wait for it', 'needs_answer']]);
});
