/*
 * Drives LlmChat through a real OpenAI generator against a scripted local server, so that both
 * sides can be checked: what the server was sent, and what the caller and the history end up with.
 * A test queues steps, the server uses them up one request at a time, and `send` folds the stream
 * of events into what a reader would have on screen at the end. Since steps are consumed in order,
 * their number matters: each retry or continuation takes one more. Some of the later tests need no
 * server answer and work on the history alone.
 */
import type { ModelStep, WireMessage } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';
import type { ChatEvent } from '../client/turnEvents.ts';
import { CompressionStatus } from '../compression/compressionStatus.ts';
import { getFunctionCalls, getResponseText } from '../content/content.ts';
import type { Content, FunctionCall } from '../content/contentTypes.ts';
import { OpenAIContentGenerator } from '../openaiContentGenerator/openaiContentGenerator.ts';
import type { ChatCompressor } from './chatCompressor.ts';
import type { AssistantTurnRecord, ChatRecorder, SendRequest } from './chatTypes.ts';
import { LlmChat } from './llmChat.ts';
import { readAnsweredCalls } from './toolCallIds.ts';

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer();
});
afterEach(() => server.close());

/** Each chat of this file asks its own server, so that what is known of a route never leaks. */
function createConfig(contextWindowSize?: number): Config {
  const config = new Config({ sessionId: 's' });
  const settings = {
    authType: 'openai' as const,
    model: 'm',
    apiKey: 'k',
    baseUrl: server.baseUrl,
    contextWindowSize,
  };
  config.contentGeneratorConfig = settings;
  config.contentGenerator = new OpenAIContentGenerator(settings, config);
  return config;
}

function createChat(history: Content[] = [], recorder?: Partial<ChatRecorder>): LlmChat {
  return new LlmChat(createConfig(), {}, history, recorder);
}

/**
 * The state after the last event. Text and calls start anew when an answer does, while `events`
 * keeps the kinds of all events other than chunks, in order.
 */
interface Shown {
  text: string;
  calls: FunctionCall[];
  events: string[];
}

async function send(
  chat: LlmChat,
  message: string,
  request: Partial<SendRequest> = {},
): Promise<Shown> {
  const shown: Shown = { text: '', calls: [], events: [] };
  // The chat is a stream that runs only while it is read, so a failed request shows up as a
  // rejection of this loop.
  for await (const event of chat.sendMessageStream('m', { message, ...request }, 'p')) {
    show(event, shown);
  }
  return shown;
}

function show(event: ChatEvent, shown: Shown): void {
  if (event.type === 'chunk') {
    shown.text += getResponseText(event.value) ?? '';
    shown.calls.push(...(getFunctionCalls(event.value) ?? []));
    return;
  }
  const isContinuation = event.type === 'retry' && event.isContinuation;
  shown.events.push(isContinuation ? 'continuation' : event.type);
  // Each event other than a chunk or a continuation clears the text, `calls_begun` included. Words
  // that came before a call are therefore missing from `text`, and a test that needs them must
  // read the events itself.
  if (!isContinuation) Object.assign(shown, { text: '', calls: [] });
}

const user = (text: string): Content => ({ role: 'user', parts: [{ text }] });
const model = (text: string): Content => ({ role: 'model', parts: [{ text }] });
const call = (id: string): Content => ({
  role: 'model',
  parts: [{ functionCall: { id, name: 'ls', args: {} } }],
});
const answer = (id: string): Content => ({
  role: 'user',
  parts: [{ functionResponse: { id, name: 'ls', response: { output: 'a.txt' } } }],
});

describe('what the model gets', () => {
  // `sent` lists the messages as the server got them. In the second case the call goes with its
  // spoilt turn and its answer is not sent either, so `next` joins `a` in one message. In the
  // third, the late answer moves up to its call, and `b` joins `next`.
  test.each<{ what: string; history: Content[]; sent: string[] }>([
    {
      what: 'a spoilt turn between a call and its answer',
      history: [user('a'), call('1'), { role: 'model', parts: [] }, answer('1')],
      sent: ['user a', 'assistant', 'tool a.txt', 'user next'],
    },
    {
      what: 'a spoilt turn that held the call',
      history: [user('a'), { role: 'model', parts: [{}, ...call('1').parts!] }, answer('1')],
      sent: ['user a\nnext'],
    },
    {
      what: 'an answer two entries away',
      history: [user('a'), call('1'), user('b'), answer('1')],
      sent: ['user a', 'assistant', 'tool a.txt', 'user b\nnext'],
    },
    {
      what: 'two answers to one call',
      history: [user('a'), call('1'), answer('1'), answer('1'), model('b')],
      sent: ['user a', 'assistant', 'tool a.txt', 'assistant b', 'user next'],
    },
  ])('is in order after $what', async ({ history, sent }) => {
    server.addSteps({ text: 'Fine.' });
    const chat = createChat(history);
    expect((await send(chat, 'next')).text).toBe('Fine.');
    expect(server.requests[0]?.body.messages?.map(describeMessage)).toEqual(sent);
  });
});

/**
 * A message with nothing but calls has no text and is described by its role alone.
 */
function describeMessage({ role, content }: WireMessage): string {
  const text = Array.isArray(content) ? content.map(part => part.text).join('') : content;
  return text ? `${role} ${text}` : role;
}

describe('answers that are not what they should be', () => {
  test('without any finish reason: kept after three attempts, and believed from then on', async () => {
    // Four uses are three attempts for the first message and one for the second. The first two
    // attempts fail for want of a reason, the third is the last try and counts. From then on the
    // route is known to give none, so the second message needs no retry.
    const step: ModelStep = { text: 'Hi.', finishReason: null, times: 4 };
    server.addSteps(step);
    const chat = createChat();
    expect(await send(chat, 'a')).toMatchObject({ text: 'Hi.', events: ['retry', 'retry'] });
    expect(await send(chat, 'b')).toMatchObject({ text: 'Hi.', events: [] });
    expect(server.requests).toHaveLength(4);
    // Such a server still marks the end of its stream.
    server.addSteps({ text: 'Half', ending: 'unfinished', times: 3 });
    // What was learned of the route does not help here: words whose stream ends without its end
    // mark are taken as cut, on the last try too.
    await expect(send(chat, 'c')).rejects.toThrow('without a finish reason');
  });

  test('without the finish reason that the server gives otherwise: cut off, however often', async () => {
    const toolCalls = [{ name: 'ls' }];
    server.addSteps({ toolCalls }, { text: 'Half', ending: 'unfinished', times: 3 });
    // An answer with calls may lack the reason even on a route that has given one before, but only
    // on the last try, hence three uses.
    server.addSteps({ toolCalls, finishReason: null, times: 3 });
    const chat = createChat();
    await send(chat, 'a');
    await expect(send(chat, 'b')).rejects.toThrow('without a finish reason');
    expect((await send(chat, 'c')).calls).toMatchObject([{ name: 'ls' }]);
  });

  test('thoughts that use up the whole output are no answer', async () => {
    // The text is only a line break, which is not worth continuing and does not count as an
    // answer.
    server.addSteps({ thoughts: 'Hm.', text: '\n', finishReason: 'length' }, { text: 'Fine.' });
    const chat = createChat();
    await expect(send(chat, 'a')).rejects.toThrow('output limit while it was still thinking');
    expect(chat.getHistory()).toEqual([user('a')]);
    // The second step stays unused: the failure is not retried, since the same request would end
    // in the same way.
    expect(server.requests).toHaveLength(1);
  });

  test('the placeholder of a degraded service is never shown', async () => {
    // The placeholder comes in two pieces, so it can be recognised only once both are there. The
    // second answer begins with the same characters and must still come through whole.
    server.addSteps({ text: ['[tarn: no answer', ' from upstream]'] }, { text: '[tarn: ok]' });
    const texts: string[] = [];
    for await (const event of createChat().sendMessageStream('m', { message: 'a' }, 'p')) {
      if (event.type === 'chunk') texts.push(getResponseText(event.value) ?? '');
    }
    expect(texts.join('')).toBe('[tarn: ok]');
  });

  test('a call that the output limit may have cut is marked, not continued', async () => {
    const toolCalls = [{ name: 'write_file', arguments: { content: 'whole' } }];
    // The arguments are complete here, yet the call is marked all the same: the limit alone
    // decides. An answer with calls is not continued, so there is one request.
    server.addSteps({ text: 'I write.', toolCalls, finishReason: 'length' });
    const { calls } = await send(createChat(), 'a');
    expect(calls).toMatchObject([{ args: { content: 'whole' }, wasOutputTruncated: true }]);
    expect(server.requests).toHaveLength(1);
  });

  test('a call written as text becomes a call', async () => {
    const markup = '<invoke name="ls"><parameter name="path">src</parameter></invoke>';
    server.addSteps({ text: `I look.\n${markup}` });
    const chat = createChat();
    const { calls } = await send(chat, 'a');
    expect(calls).toMatchObject([{ name: 'ls', args: { path: 'src' } }]);
    // The history must hold the call with the id that was handed on, or its answer could not be
    // matched later. The line break before the markup is gone.
    expect(chat.peekLastHistoryEntry()?.parts).toEqual([
      { text: 'I look.' },
      { functionCall: calls[0] },
    ]);
  });

  test('a call id that was used before is replaced, and the answer still finds its call', async () => {
    // The server gives an id that the loaded history has used already.
    const toolCalls = [{ id: '1', name: 'ls', arguments: {} }];
    server.addSteps({ toolCalls }, { text: 'Fine.' });
    const chat = createChat([user('a'), call('1'), answer('1'), model('b')]);
    const [again] = (await send(chat, 'c')).calls;
    expect(again?.id).toBeTruthy();
    expect(again?.id).not.toBe('1');
    const response = { functionResponse: { id: again?.id, name: 'ls', response: { output: 'x' } } };
    // The body is empty because the stream only has to be read to its end for the request to be
    // sent.
    for await (const _ of chat.sendMessageStream('m', { message: response }, 'p'));
    expect(server.requests[1]?.refusal).toBeUndefined();
  });
});

describe('a cut answer', () => {
  test('is continued three times at most, and recorded once', async () => {
    const turns: AssistantTurnRecord[] = [];
    const prompts: unknown[] = [];
    const chat = createChat([], {
      recordAssistantTurn: turn => turns.push(turn),
      recordUserMessage: (parts, _goal, payload) => prompts.push([parts, payload]),
    });
    // One answer and three continuations use four of the five pieces; `five ` is never asked for.
    // The fourth is cut as well, but what has been shown by then is kept, and no error is thrown.
    const cut = ['one ', 'two ', 'three ', 'four ', 'five '];
    server.addSteps(...cut.map(text => ({ text, finishReason: 'length' })));
    const promptRecord = { displayText: 'count' };
    const shown = await send(chat, 'Count!', { promptRecord });
    expect(shown).toMatchObject({ text: 'one two three four ', calls: [] });
    expect(shown.events).toEqual(['continuation', 'continuation', 'continuation']);
    // The requests for the rest leave no trace: one question and one joined answer remain.
    expect(chat.getHistory()).toEqual([user('Count!'), model('one two three four ')]);
    expect(turns).toMatchObject([{ model: 'm', message: [{ text: 'one two three four ' }] }]);
    expect(prompts).toEqual([[[{ text: 'Count!' }], promptRecord]]);
  });

  test('is dropped whole when its continuation breaks off', async () => {
    // The first piece has already been continued when the second breaks off. The new attempt takes
    // back both, so `anew` stands alone instead of behind `one `.
    server.addSteps(
      { text: 'one ', finishReason: 'length' },
      { text: 'two ', ending: 'reset' },
      { text: 'anew' },
    );
    const chat = createChat();
    const shown = await send(chat, 'a');
    expect(shown).toMatchObject({ text: 'anew', events: ['continuation', 'retry'] });
    expect(chat.getHistory()).toEqual([user('a'), model('anew')]);
  });

  test('keeps what was shown when the user stops its continuation', async () => {
    // The continuation begins by repeating the end of the first piece, which must be shown once
    // only. Nothing releases `never`, so the stream stays open until the reader stops.
    server.addSteps(
      { text: 'A first line that is long enough.\n', finishReason: 'length' },
      { pieces: [{ text: 'that is long enough.\nMore' }, { text: '!' }, { hold: 'never' }] },
    );
    const chat = createChat();
    const shown: Shown = { text: '', calls: [], events: [] };
    for await (const event of chat.sendMessageStream('m', { message: 'a' }, 'p')) {
      show(event, shown);
      // Leaving the loop calls `return()` on the generator, so the chat has to store the answer
      // while it is being closed.
      if (shown.text.endsWith('!')) break;
    }
    expect(shown.text).toBe('A first line that is long enough.\nMore!');
    expect(chat.getHistory()).toEqual([user('a'), model(shown.text)]);
  });
});

describe('several senders', () => {
  test('take turns, and one that gives up leaves the others in their order', async () => {
    // The hold keeps the first answer open while the other two wait. Two steps are enough, because
    // the second message gives up before it asks the server.
    server.addSteps({ text: '1', hold: 'first' }, { text: '2' });
    const chat = createChat();
    const abort = new AbortController();
    const first = send(chat, 'a');
    const second = send(chat, 'b', { config: { abortSignal: abort.signal } });
    const third = send(chat, 'c');
    await server.waitForRequest(1);
    abort.abort();
    // This settles while the first answer is still held, so giving up does not have to wait for
    // its turn.
    await expect(second).rejects.toThrow();
    server.release('first');
    expect([(await first).text, (await third).text]).toEqual(['1', '2']);
    expect(chat.getHistory()).toEqual([user('a'), model('1'), user('c'), model('2')]);
  });
});

// The last column is the number of requests that reach the server.
test.each([
  ['one that is made shorter is sent', 'short', 1],
  ['one that stays too long is not', 'long '.repeat(2_000), 0],
])('a prompt near the limit: %s', async (_, summary, requests) => {
  server.addSteps({ text: 'Fine.' });
  // The stub reports success and zero tokens for both summaries. That the long one is still
  // refused shows that its report alone does not decide.
  const compress: ChatCompressor['compressFast'] = it => {
    it.setHistory([user(summary)]);
    const originalTokenCount = it.estimatePromptTokens();
    return {
      originalTokenCount,
      newTokenCount: 0,
      compressionStatus: CompressionStatus.COMPRESSED,
    };
  };
  const compressor = { compress: async (it: LlmChat) => compress(it), compressFast: compress };
  // The window is 1,000 tokens, and the prompt of 1,000 words is meant to exceed what fits, so
  // that the compressor is called.
  const chat = new LlmChat(createConfig(1_000), {}, [], undefined, undefined, { compressor });
  const sent = send(chat, 'word '.repeat(1_000));
  if (requests > 0) expect(await sent).toMatchObject({ text: 'Fine.', events: ['compressed'] });
  else await expect(sent).rejects.toThrow('hard limit: 1000; compression status: COMPRESSED');
  // The compressor has replaced the prompt too, so the summary is the last message sent.
  expect(server.requests.map(request => request.lastMessage)).toEqual(requests ? [summary] : []);
});

test('words that come in one chunk with a call are shown before it', async () => {
  const toolCalls = [{ index: 0, id: 'a', function: { name: 'ls', arguments: '{}' } }];
  const delta = { content: 'I look.', tool_calls: toolCalls };
  const chunk = { choices: [{ index: 0, delta, finish_reason: 'tool_calls' }] };
  // The body is written by hand because words and call have to stand in the same chunk.
  server.addSteps({
    status: 200,
    headers: { 'content-type': 'text/event-stream' },
    body: `data: ${JSON.stringify(chunk)}\n\ndata: [DONE]\n\n`,
  });
  // Events are noted as they come, since `send` would drop the words at `calls_begun`.
  const seen: unknown[] = [];
  for await (const event of createChat().sendMessageStream('m', { message: 'x' }, 'p')) {
    seen.push(event.type === 'chunk' ? getResponseText(event.value) : event.type);
  }
  expect(seen.slice(0, 2)).toEqual(['I look.', 'calls_begun']);
});

test('the calls of an agent have other ids than those of its session, also at the same time', async () => {
  server.addSteps({ toolCalls: [{ name: 'ls', id: 'call_1' }], times: 2 });
  const session = createConfig();
  // The second config is derived from the first, and the two chats share no history. Both answers
  // use `call_1`, so one of them must be renamed across chats.
  const chats = [session, deriveConfig<Config>(session, {})].map(each => new LlmChat(each));
  const answers = await Promise.all(chats.map(chat => send(chat, 'go')));
  const ids = answers.flatMap(({ calls }) => calls.map(({ id }) => id));
  // Either answer may come first, so the ids are sorted before they are compared.
  expect(ids.toSorted()).toEqual(['call_1', 'call_1_2']);
});

test('a request that failed can be taken out of the history, reminders excepted', async () => {
  server.addSteps({ status: 400, error: { message: 'No.' } });
  const reminder = user('<system-reminder>\nNew folder.\n</system-reminder>');
  const chat = createChat([user('a'), model('b'), reminder]);
  await expect(send(chat, 'c')).rejects.toThrow('No.');
  // Only `c` is taken out and returned. The reminder before it is a user entry as well, but it
  // stays and is the last entry again.
  expect(chat.stripOrphanedUserEntriesFromHistory()).toEqual([user('c')]);
  expect(chat.peekLastHistoryEntry()).toEqual(reminder);
});

test('what was counted of turns that were cut off says nothing of those that follow', () => {
  const chat = createChat([user('one'), model('a'), user('two')]);
  chat.seedTokenCounts(5_000, 0);
  expect(chat.estimatePromptTokens()).toBe(5_000);
  chat.stripOrphanedUserEntriesFromHistory();
  // The new entry takes the place of the one that was cut off. Were the old count still held to
  // cover that place, the estimate would remain at 5,000 in spite of 80,000 more characters.
  chat.addHistory(user('x'.repeat(80_000)));
  expect(chat.estimatePromptTokens()).toBeGreaterThan(20_000);
});

test('the context of the start hooks is replaced, never doubled', () => {
  const chat = new LlmChat(createConfig(), { systemInstruction: 'Be kind.' });
  // The second context takes the place of the first, while the blank one leaves `two` standing.
  for (const context of ['one', 'two', '  ']) chat.setSessionStartContext(context);
  const { systemInstruction } = chat.getGenerationConfig();
  expect(systemInstruction).toMatch(/^Be kind\.\n\n[\s\S]*\ntwo\n/);
  expect(systemInstruction).not.toContain('one');
});

test('only the calls that were answered last count as handled', () => {
  // Call `0` was answered in an earlier round and call `2` not at all, which leaves `1` as the
  // last one answered.
  const earlier = [call('0'), answer('0'), call('1'), answer('1')];
  const chat = createChat([...earlier, call('2'), user('a')]);
  expect([...readAnsweredCalls(chat.getHistory()).keys()]).toEqual(['1']);
  // The last model turn holds a call and no text.
  expect(chat.getLastModelMessageText()).toBeUndefined();
});

test('a loaded history holds an approved plan once', () => {
  const plan = 'First this, then that.';
  const id = '1';
  const name = 'exit_plan_mode';
  const history: Content[] = [
    { role: 'model', parts: [{ functionCall: { id, name, args: { plan } } }] },
    {
      role: 'user',
      parts: [{ functionResponse: { id, name, response: { output: `Go on.\n${plan}` } } }],
    },
  ];
  // Splitting at the plan gives two pieces only if it occurs exactly once, though it was loaded
  // both in the call and in the answer.
  expect(JSON.stringify(createChat(history).getHistory()).split(plan)).toHaveLength(2);
  // A plan that nothing repeats is the model's only copy.
  const refused = [history[0]!, answer(id)];
  // The answer here says only `a.txt`, so the plan must stay in the arguments of the call.
  expect(createChat(refused).getHistory()).toEqual(refused);
});
