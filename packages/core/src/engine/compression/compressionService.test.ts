/*
 * Runs compression through real chats that talk to a local model server. A test queues the
 * server's answers first, then lets the chat compress or send, and at last compares the history,
 * the events and the requests that the server got. Most of what is checked is the rule that the
 * history is either replaced as a whole or left as it was.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { isApiUserPrompt } from '../../sessions/resume/turnInterruption.ts';
import { LlmChat } from '../chat/llmChat.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import { getStartupContextLength } from '../content/startupEntries.ts';
import { OpenAIContentGenerator } from '../openaiContentGenerator/openaiContentGenerator.ts';
import { CompressionService } from './compressionService.ts';
import { CompressionStatus } from './compressionStatus.ts';
import { forgetEvictedReads } from './resultEviction.ts';

const home = useTestHome();
let server: ModelServer;
// A new server for each test, so that neither queued answers nor recorded requests pass from one
// to the next.
beforeEach(async () => {
  server = await startModelServer();
});
afterEach(() => server.close());

const SUMMARY = { text: '<state_snapshot>All is well.</state_snapshot>' };
const image: Part = { inlineData: { mimeType: 'image/png', data: 'A'.repeat(1_000) } };
const user = (...parts: Part[]): Content => ({ role: 'user', parts });
const model = (text: string): Content => ({ role: 'model', parts: [{ text }] });
/**
 * The reminder tag makes this entry count as startup context and not as a prompt of the user.
 */
const prelude = user({ text: '<system-reminder>context</system-reminder>' });
/**
 * 100,000 characters, about 25,000 tokens at four characters each: most of the 32,000 that
 * createChat allows, so an automatic attempt has enough to replace.
 */
const work = [user({ text: 'Begin.' }), model('word '.repeat(20_000))];

const readFile: Content[] = [
  {
    role: 'model',
    parts: [{ functionCall: { id: '1', name: 'read_file', args: { file_path: 'a.txt' } } }],
  },
  user({ functionResponse: { id: '1', name: 'read_file', response: { output: 'x' } } }),
];

/**
 * The chat gets its settings and generator directly, without any login. Tests that need a larger
 * window change the same settings object afterwards.
 */
function createChat(history: Content[], parameters = {}): LlmChat {
  const config = new Config({ sessionId: 's', targetDir: home.project, ...parameters });
  const settings = {
    authType: 'openai' as const,
    model: 'm',
    apiKey: 'k',
    baseUrl: server.baseUrl,
    contextWindowSize: 32_000,
  };
  config.contentGeneratorConfig = settings;
  config.contentGenerator = new OpenAIContentGenerator(settings, config);
  const compressor = new CompressionService();
  return new LlmChat(config, {}, history, undefined, undefined, { compressor });
}

/**
 * The bits of 0 to 15 give every combination of the four flags once: 5 is binary 0101, so plan and
 * file are set, tasks and picture are not.
 */
const RESTORED = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15].map(bits => ({
  plan: (bits & 1) > 0,
  tasks: (bits & 2) > 0,
  file: (bits & 4) > 0,
  picture: (bits & 8) > 0,
}));

test.each(RESTORED)('the first real prompt is found behind %o', async restored => {
  server.addSteps(SUMMARY);
  home.write('a.txt', 'TEXT');
  const { plan, tasks, file, picture } = restored;
  const older = [...work, ...(file ? readFile : []), ...(picture ? [user(image)] : [])];
  const next = user({ text: 'And now?' });
  const chat = createChat([prelude, ...older, model('Done.'), next], {
    approvalMode: plan ? 'plan' : 'default',
  });
  // Just enough of a registry for one running background task to be found when the context is
  // restored.
  const task = { id: 't', description: 'd', status: 'running', startTime: 1 };
  chat.config.getBackgroundTaskRegistry = () => ({
    getAll: () => (tasks ? [{ ...task, kind: 'agent', isBackgrounded: true }] : []),
  });
  const { compressionStatus } = await chat.tryCompress('auto');
  expect(compressionStatus).toBe(CompressionStatus.COMPRESSED);
  // The summary request carries the call and its result as plain text, with the path from the
  // call's arguments beside the output.
  if (file) expect(server.requests[0]?.lastMessage).toContain('Result of read_file (a.txt): x');
  const history = chat.getHistory();
  const start = getStartupContextLength(history, { includeCompressed: true });
  // Prelude, summary and acknowledgement make 3. Whatever is restored shares a single further
  // entry, so one flag or four give 4.
  expect(start).toBe(plan || tasks || file || picture ? 4 : 3);
  expect(history.slice(start).filter(entry => isApiUserPrompt(entry))).toEqual([next]);
  // A prompt that failed is taken back alone.
  expect(chat.stripOrphanedUserEntriesFromHistory()).toEqual([next]);
});

test('whoever aborts gets no summary', async () => {
  server.addSteps({ ...SUMMARY, hold: 'summary' });
  const chat = createChat([...work, user({ text: 'And now?' })]);
  const before = chat.getHistory();
  const abort = new AbortController();
  const compression = chat.tryCompress('auto', undefined, abort.signal);
  // The answer is held back, so the abort surely comes while the request is under way and not
  // before it.
  await server.waitForRequest(1);
  abort.abort();
  await expect(compression).rejects.toThrow();
  expect(chat.getHistory()).toEqual(before);
});

test.each([
  ['its output limit', { finishReason: 'length' }],
  ['a lost connection', { ending: 'unfinished' as const }],
])('a summary that was cut by %s replaces nothing', async (_, end) => {
  // The open tag with some text behind it would pass as a snapshot. Only the way the answer ended
  // shows that it is incomplete.
  server.addSteps({ text: '<state_snapshot>The user wants to', ...end });
  const chat = createChat([...work, user({ text: 'And now?' })]);
  const before = chat.getHistory();
  const { compressionStatus } = await chat.tryCompress('auto');
  expect(compressionStatus).toBe(CompressionStatus.COMPRESSION_FAILED_OUTPUT_TRUNCATED);
  expect(chat.getHistory()).toEqual(before);
});

test.each([
  ['longer', CompressionStatus.COMPRESSED],
  ['shorter', CompressionStatus.NOOP],
])('a history that has become %s meanwhile is not lost', async (change, status) => {
  server.addSteps({ ...SUMMARY, hold: 'summary' });
  const chat = createChat([...work, user({ text: 'And now?' })]);
  const compression = chat.tryCompress('auto');
  await server.waitForRequest(1);
  // An entry added at the end leaves the old ones in place, so the summary is used and "Later."
  // stays last. With one entry left the old ones no longer match, and the summary is dropped.
  if (change === 'longer') chat.addHistory(model('Later.'));
  else chat.setHistory(chat.getHistory().slice(0, 1));
  const last = chat.peekLastHistoryEntry();
  server.release('summary');
  expect((await compression).compressionStatus).toBe(status);
  expect(chat.peekLastHistoryEntry()).toEqual(last);
});

test.each([
  ['image_overflow', {}, 3],
  ['payload_overflow', { enableScreenshotTrigger: false, imagePayloadThreshold: 15_000 }, 0],
])('images that are too many go long before the tokens: %s', async (reason, tuning, restored) => {
  // One summary and two answers: a second compression would take an answer meant for the chat.
  server.addSteps(SUMMARY, { text: 'Fine.' }, { text: 'Fine.' });
  const shots = Array.from({ length: 20 }, (_, index): Content[] => {
    const id = `${index}`;
    const response = { id, name: 'camera', response: { output: 'ok' }, parts: [image] };
    return [
      { role: 'model', parts: [{ functionCall: { id, name: 'camera', args: {} } }] },
      user({ functionResponse: response }),
    ];
  });
  // Twenty images reach the default limit of 20. In the second case that check is off, but 20
  // times 1,000 characters exceed 15,000.
  const chat = createChat([user({ text: 'Look.' }), ...shots.flat(), model('Seen.')], {
    compactionSettings: tuning,
  });
  const settings = chat.config.getContentGeneratorConfig();
  // With a million tokens of room, the token threshold can't be what starts the compression.
  if (settings) settings.contextWindowSize = 1_000_000;
  const events: unknown[] = [];
  for (const message of ['And now?', 'And then?']) {
    for await (const event of chat.sendMessageStream('m', { message }, 'p')) {
      if (event.type === 'compressed') events.push(event.triggerReason);
    }
  }
  // Two messages but one event: the images that were put back are too few to start it again.
  expect(events).toEqual([reason]);
  // Splitting gives one piece more than there are images: 3 restored ones make 4 pieces, none
  // makes 1.
  expect(JSON.stringify(chat.getHistory()).split('image/png')).toHaveLength(restored + 1);
});

test.each<[status: number, message: string, samplingParams?: object]>([
  [400, "This model's maximum context length is 16384 tokens. Your messages have 20000 tokens."],
  [400, 'the request exceeds the available context size, try increasing it', { max_tokens: 2_000 }],
  [413, 'Request entity too large'],
])('a server that takes less than its model could is believed: %s %s', async (...refusal) => {
  const [status, message, samplingParams] = refusal;
  // The order matters: the first request is refused, the second asks for the summary, the third
  // repeats the message with the shortened history.
  server.addSteps({ status, error: { message } }, SUMMARY, { text: 'Fine.' });
  const chat = createChat([...work, user({ text: 'And?' }), model('word '.repeat(8_000))]);
  const settings = chat.config.getContentGeneratorConfig();
  // The settings claim far more room than the conversation needs, so nothing is compressed before
  // the refusal.
  if (settings) Object.assign(settings, { contextWindowSize: 1_000_000, samplingParams });
  const events: string[] = [];
  for await (const event of chat.sendMessageStream('m', { message: 'And now?' }, 'p')) {
    events.push(event.type);
  }
  expect(events).toContain('compressed');
  const { body, bodyText, lastMessage } = server.requests[1]!;
  expect(lastMessage).toContain('word word');
  const [, named] = /at most (\d+) tokens/.exec(bodyText) ?? [];
  // The length named in the prompt is at most half of what the request allows, which leaves the
  // other half for the analysis.
  expect(Number(named)).toBeLessThanOrEqual(Number(body['max_tokens']) / 2);
  expect(server.requests[2]?.bodyText).not.toContain('word word');
});

// The 500 tokens of messages fit easily into 65,536; it is the 100,000 for the answer that don't.
// A summary could save next to nothing, so the error reaches the caller after a single request.
test('a conversation is not shortened because the answer may be too long', async () => {
  const message =
    "This model's maximum context length is 65536 tokens. However, you requested 100500 tokens (500 in the messages, 100000 in the completion).";
  server.addSteps({ status: 400, error: { message } });
  const chat = createChat([user({ text: 'Begin.' }), model('Done.')]);
  const events = chat.sendMessageStream('m', { message: 'And now?' }, 'p');
  await expect(events.next()).rejects.toThrow('in the completion');
  expect(server.requests).toHaveLength(1);
});

test('without a model, old results go and their files can be read and edited again', async () => {
  home.write('a.txt', 'TEXT');
  const call = readFile[0]!;
  // A copy, since the shared entry is used again as the recent result that stays.
  const result = structuredClone(readFile[1]!);
  result.parts![0]!.functionResponse!.response = { output: 'x'.repeat(4_000) };
  const chat = createChat([...work, call, result, ...readFile], { toolResultsKeepRecent: 1 });
  const cache = chat.config.getFileReadCache();
  const status = statSync(join(home.project, 'a.txt'), { bigint: true });
  cache.recordRead(join(home.project, 'a.txt'), status, { full: true, cacheable: true });

  // While the queue is taken an answer might be streaming, so nothing may be cleared.
  const leaveQueue = await chat.sendQueue.enter();
  expect(chat.compressFast().compressionStatus).toBe(CompressionStatus.NOOP);
  leaveQueue();
  const outcome = chat.compressFast();
  expect(outcome.compressionStatus).toBe(CompressionStatus.COMPRESSED);
  // The older result had 4,000 characters, which is 1,000 tokens at four characters each.
  expect(outcome.originalTokenCount - outcome.newTokenCount).toBe(1_000);
  await forgetEvictedReads(chat.config, outcome.microcompactMeta?.evictedReadPaths ?? []);
  // The file still counts as read, which an edit needs, but a new read has to deliver its text
  // again, because the history no longer holds it.
  const entry = { wasReadWhole: true, isCacheable: false };
  expect(cache.check(status)).toMatchObject({ state: 'fresh', entry });
  // The one result that is left is the recent one, so a second call finds nothing to clear.
  expect(chat.compressFast().compressionStatus).toBe(CompressionStatus.NOOP);
});

test('results that no summary could make short enough are shortened, and the work goes on', async () => {
  server.addSteps({ text: 'Fine.' });
  const chat = createChat([user({ text: 'Read all.' })]);
  const calls = ['a', 'b', 'c'].map(id => ({ functionCall: { id, name: 'look', args: {} } }));
  chat.addHistory({ role: 'model', parts: calls });
  // The outputs have about 0, 80,000 and 160,000 characters, together some 60,000 tokens for a
  // window of 32,000. They belong to the message being sent, so no summary of older entries could
  // make room.
  const message = calls.map(({ functionCall: { id, name } }, index) => ({
    functionResponse: {
      id,
      name,
      response: { output: `${id} begins ${'word '.repeat(index * 16_000)} ${id} ends` },
    },
  }));
  const events: string[] = [];
  for await (const event of chat.sendMessageStream('m', { message }, 'p')) events.push(event.type);
  expect(events).not.toContain('compressed');
  const { bodyText } = server.requests[0]!;
  expect(bodyText.length / 4).toBeLessThan(29_500);
  // Both ends of each result have to survive, whatever is taken out of the middle.
  for (const end of ['a begins', 'a ends', 'b begins', 'b ends', 'c begins', 'c ends']) {
    expect(bodyText).toContain(end);
  }
});
