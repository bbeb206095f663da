/*
 * Plays long scripted conversations in small context windows and checks when the history is
 * replaced by a summary, what survives and what happens when no usable summary comes. The model
 * server gets both ordinary requests and requests for a summary, and asksForSummary tells them
 * apart, for the script as well as for the checks. A test queues the steps first and then runs the
 * conversation, either with work, which puts many prompts to one process and returns a report for
 * each, or with ask, which starts the program once per prompt. Settings are written before every
 * test and may be written again before the run.
 */
import { randomUUID } from 'node:crypto';
import type { ModelRequest, ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { beforeEach, expect, test } from 'vitest';
import type { LongSessionPlan, PlannedPrompt, PromptReport } from './support/longSession.ts';
import { runForReports } from './support/runScript.ts';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { DONE } from './support/steps.ts';

/**
 * New for each test. The function work always passes it on, ask only when its options name it.
 */
let sessionId: string;

useModelAndHome({ git: false });

beforeEach(() => {
  sessionId = randomUUID();
  configure({});
});

/**
 * In estimated tokens, a little below the default window of 32,000. By estimateTokens it stands
 * for a request body of 118,000 characters.
 */
const HARD_LIMIT = 29_500;
const SNAPSHOT = '<state_snapshot>\n<user_goal>Read all files.</user_goal>\n</state_snapshot>';
/**
 * Only the snapshot may go on into the conversation. The analysis before it has a sentence of its
 * own, so that a test can tell when it slips through.
 */
const SUMMARY = `<analysis>The user reads files.</analysis>\n${SNAPSHOT}`;
const ACKNOWLEDGEMENT = 'Got it. Thanks for the additional context!';

test('thirty prompts go on within a small window, and so does the next session', async () => {
  summarize({ text: SUMMARY });
  // The files alone come to about 135,000 characters or 33,750 tokens, more than the window holds,
  // so this can't be finished without compression.
  const reports = await work({ prompts: planReads(30, 4_500) });
  expect(reports.filter(report => report.end?.reason !== 'answered')).toEqual([]);

  expect(Math.max(...getConversation().map(estimateTokens))).toBeLessThan(HARD_LIMIT);
  // One entry for each compression, holding the index of its prompt. Two within one prompt give
  // the same index twice and so a gap of 0.
  const compressedAt = reports.flatMap(({ compressed }, index) => compressed.map(() => index));
  // Compressions at 12, 20 and 27 give the gaps 8 and 7.
  const gaps = compressedAt.slice(1).map((index, place) => index - compressedAt[place]!);
  // The minimum of an empty list is Infinity and would pass the next check, so there must be at
  // least one gap.
  expect(gaps.length).toBeGreaterThan(0);
  expect(Math.min(...gaps)).toBeGreaterThanOrEqual(5);
  // A missing original count becomes 0, and then no new count can be less.
  for (const { originalTokenCount = 0, newTokenCount } of reports.flatMap(it => it.compressed)) {
    expect(newTokenCount).toBeLessThan(originalTokenCount);
  }

  server.addSteps(DONE);
  const question = 'what was my first request?';
  await ask(question, '--resume', sessionId);
  const { body, lastMessage } = server.requests.at(-1)!;
  const [, beginning, acknowledgement] = body.messages ?? [];
  expect(JSON.stringify(beginning)).toMatch(/system-reminder.*Resume the prior task.*user_goal/s);
  expect(JSON.stringify(beginning)).not.toContain('The user reads files.');
  expect(acknowledgement).toMatchObject({ role: 'assistant', content: ACKNOWLEDGEMENT });
  expect(lastMessage).toContain(question);
  expect(JSON.stringify(body)).not.toContain('File 0 is fine.');
});

test('a change across many files is finished in a small window', async () => {
  configure({}, 24_000);
  summarize({ text: SUMMARY });
  // Ten files of 15,000 characters are about 37,500 tokens, far more than the window of 24,000.
  // They are read in two rounds of five, about 18,750 tokens each.
  const files = Array.from({ length: 10 }, (_, at) => `f${at}.txt`);
  for (const [at, file] of files.entries()) home.write(file, createText(at, 15_000));
  const readAll = (some: string[]) => ({
    toolCalls: some.map(file_path => ({ name: 'read_file', arguments: { file_path } })),
  });
  server.addSteps(readAll(files.slice(0, 5)), readAll(files.slice(5)));
  for (const [at, file_path] of files.entries()) {
    const change = { file_path, old_string: `line 1 of ${at}: 7`, new_string: 'changed' };
    server.addSteps({ toolCalls: [{ name: 'edit', arguments: change }] });
  }
  server.addSteps(DONE);
  await ask('Change line 1 of all files.');
  expect(files.filter(file => !home.read(file).includes('\nchanged\n'))).toEqual([]);
  expect(server.requests.filter(asksForSummary).length).toBeLessThan(3);
});

test('a single long turn is compressed between a call and its answer', async () => {
  // The first time the model would rather go on working, the second time it comes to no end.
  server.addSteps({ ...read('f0.txt'), when: asksForSummary });
  // Requests for a summary use up these steps in order, and the standing step of summarize answers
  // the ones that follow.
  server.addSteps({ text: SUMMARY, when: asksForSummary });
  server.addSteps({ text: 'Well,', finishReason: 'length', when: asksForSummary });
  summarize({ text: SUMMARY });
  for (let round = 0; round < 25; round++) {
    home.write(`f${round}.txt`, createText(round, 4_000));
    const content = createText(round + 100, 4_000);
    const file_path = `new${round}.txt`;
    server.addSteps(read(`f${round}.txt`));
    server.addSteps({ toolCalls: [{ name: 'write_file', arguments: { file_path, content } }] });
  }
  server.addSteps(DONE);
  const prompts = [{ text: 'Copy them all, but keep the names.' }];
  // An endpoint that keeps the beginning of a request.
  const [report] = await work({ prompts }, { TARN_LUMERI_BASE_URL: server.baseUrl });
  expect(report!.end?.reason).toBe('answered');
  expect(report!.compressed.length).toBeGreaterThan(1);
  const requests = getConversation();
  // Two calls in each of 25 rounds and the closing answer make 51. More or fewer would mean that
  // compression repeated or swallowed a step of the work.
  expect(requests).toHaveLength(51);
  expect(requests.filter(it => !it.bodyText.includes('but keep the names.'))).toEqual([]);
  expect(Math.max(...requests.map(estimateTokens))).toBeLessThan(HARD_LIMIT);

  const questions = server.requests.filter(asksForSummary);
  // The request is first made with the tools. If the reply is a call or is cut off, it is repeated
  // without them. That happens in the first two compressions, and the later ones need one request
  // each.
  expect(questions.map(({ body }) => Boolean(body.tools))).toEqual([
    true,
    false,
    true,
    false,
    ...report!.compressed.slice(2).map(() => true),
  ]);
  // The ordinary request just before the first one for a summary. Its tools and messages must be
  // the unchanged beginning of that one, or the endpoint couldn't reuse what it has kept.
  const before = server.requests[server.requests.indexOf(questions[0]!) - 1]!;
  const { length } = before.body.messages!;
  expect(getTexts(questions[0]!, length)).toEqual(getTexts(before, length));
});

// A blank text counts as empty, and a snapshot inside the analysis doesn't count as one. The
// overlong summary grows within its snapshot by about 120,000 characters, some 30,000 tokens, so
// it can't be smaller than what it replaces.
test.each<[string, string, ModelStep, number]>([
  ['empty', 'EMPTY_SUMMARY', { text: ' ' }, 3],
  ['without a snapshot', 'EMPTY_SUMMARY', { text: `<analysis>${SNAPSHOT}</analysis>` }, 3],
  ['cut off', 'OUTPUT_TRUNCATED', { text: SUMMARY, finishReason: 'length' }, 3],
  ['too long', 'INFLATED_TOKEN_COUNT', { text: SUMMARY.replace('Read', 'all '.repeat(30_000)) }, 3],
  // Each attempt is three requests.
  ['not to be had', 'API_ERROR', { status: 500 }, 9],
])('a summary that is %s changes nothing', async (_, status, step, mostRequests) => {
  summarize(step);
  // Few long files fill the window as many short ones do.
  const reports = await work({ prompts: planReads(14, 7_000) });
  const failed = reports.findIndex(report => report.error);
  expect(reports[failed]?.error).toContain(`compression status: COMPRESSION_FAILED_${status}`);
  // At least eleven prompts get through before the failure to compress ends in an error.
  expect(failed).toBeGreaterThan(10);
  // Twice, and once more when the conversation has grown by a tenth.
  expect(server.requests.filter(asksForSummary).length).toBeLessThanOrEqual(mostRequests);
  expect(getConversation().at(-1)?.bodyText).toContain('File 0 is fine.');
});

test('the mode and the files are there again, as they are now', async () => {
  configure({}, 100_000);
  summarize({ text: SUMMARY });
  home.write('notes.txt', 'OLD-TEXT');
  const change = { file_path: 'notes.txt', old_string: 'NEW-TEXT', new_string: 'LAST-TEXT' };
  // The first prompt takes the read and the long text, 'Go on.' takes DONE, and the last prompt
  // takes the edit and the second DONE. No further read is scripted, so the edit must be accepted
  // with what the model was given after the compression.
  server.addSteps(read('notes.txt'), { text: createText(1, 16_000) }, DONE);
  server.addSteps({ toolCalls: [{ name: 'edit', arguments: change }] }, DONE);
  const context = { hookSpecificOutput: { additionalContext: 'KEEP-THE-NUMBERS' } };
  // The first hook prints its context as JSON for the summary request, and the second saves its
  // input so that the test can read it.
  const run = (command: string) => [{ hooks: [{ type: 'command', command }] }];
  await work({
    parameters: {
      approvalMode: 'plan',
      userHooks: {
        PreCompact: run(`echo '${JSON.stringify(context)}'`),
        PostCompact: run('cat > post.json'),
      },
    },
    prompts: [
      { text: 'Read the notes.' },
      { text: 'KEEP-THE-NAMES', compress: true, write: { 'notes.txt': 'NEW-TEXT' } },
      { text: 'Go on.' },
      { text: 'Change them.', leavePlanMode: true },
    ],
  });
  const [question] = server.requests.filter(asksForSummary);
  expect(question?.bodyText).toMatch(/Additional Instructions:.*KEEP-THE-NAMES.*KEEP-THE-NUMBERS/);
  expect(JSON.parse(home.read('post.json'))).toMatchObject({
    trigger: 'manual',
    compact_summary: SNAPSHOT,
  });
  // Requests 0 and 1 belong to the first prompt and the compression is filtered out, so 2 is 'Go
  // on.', the first request with the new history.
  const next = getConversation()[2]!.bodyText;
  expect(next).toContain('<plan-mode-active>');
  expect(next).toContain('NEW-TEXT');
  expect(next).not.toContain('OLD-TEXT');
  expect(home.read('notes.txt')).toBe('LAST-TEXT');
});

test('after a pause the oldest results go, and can be had again', async () => {
  // With a threshold of 0 minutes the test needs no real pause between the two runs.
  configure({ toolResultsThresholdMinutes: 0 });
  const files = Array.from({ length: 8 }, (_, at) => `f${at}.txt`);
  for (const [at, file] of files.entries()) home.write(file, createText(at));
  server.addSteps(...files.map(read), DONE);
  await ask('Read them.', '--session-id', sessionId);
  server.addSteps(read('f0.txt'), DONE);
  await ask('Again!', '--resume', sessionId);

  const results = (request: ModelRequest | undefined) =>
    (request?.body.messages ?? []).filter(({ role }) => role === 'tool').map(it => it.content);
  const isThere = results(server.requests.at(-2)).map(text =>
    JSON.stringify(text).includes('line 0'),
  );
  expect(isThere).toEqual([false, false, false, true, true, true, true, true]);
  expect(JSON.stringify(results(server.requests.at(-1)).at(-1))).toContain('line 0 of 0');
});

function asksForSummary({ bodyText }: ModelRequest): boolean {
  // The whole body is searched, so no scripted prompt or file may contain these words.
  return bodyText.includes('You are condensing');
}

function getConversation(): ModelRequest[] {
  return server.requests.filter(request => !asksForSummary(request));
}

/** What a provider compares with the request before. */
function getTexts({ body }: ModelRequest, count: number): string[] {
  const texts = body.messages?.slice(0, count).map(({ content, tool_calls: calls }) => {
    // Content split into parts is joined, so only a different text counts as a change and not a
    // different split.
    const text = Array.isArray(content) ? content.map(part => part.text).join('') : content;
    return JSON.stringify([text, calls]);
  });
  return [JSON.stringify(body.tools), ...(texts ?? [])];
}

function summarize(step: ModelStep): void {
  server.addSteps({ ...step, when: asksForSummary, times: 'always' });
}

/** Prompts that are each answered by reading a file and a sentence. */
function planReads(count: number, length?: number): PlannedPrompt[] {
  // Files and steps are set up at once, two steps per prompt. The prompts must therefore run in
  // the order returned, before any steps that are queued later.
  return Array.from({ length: count }, (_, at) => {
    home.write(`f${at}.txt`, createText(at, length));
    server.addSteps(read(`f${at}.txt`), { text: `File ${at} is fine.` });
    return { text: `Read f${at}.txt` };
  });
}

function read(file: string): ModelStep {
  return { toolCalls: [{ name: 'read_file', arguments: { file_path: file } }] };
}

/** No two lines are equal. */
function createText(seed: number, length = 2_000): string {
  let text = '';
  // Stops after the line that reaches the length, so the text may be longer by part of a line.
  for (let line = 0; text.length < length; line++) text += `line ${line} of ${seed}: ${line * 7}\n`;
  return text;
}

function estimateTokens({ bodyText }: ModelRequest): number {
  return Math.ceil(bodyText.length / 4);
}

function configure(context: object, contextWindowSize = 32_000): void {
  const model = { generationConfig: { contextWindowSize } };
  home.write(`${home.tarnHome}/settings.json`, { model, context });
}

async function ask(prompt: string, ...options: string[]): Promise<void> {
  // The check below wants stderr empty, and the warning about -y would spoil it.
  const env = { ...server.env, TARN_CODE_SUPPRESS_YOLO_WARNING: '1' };
  const result = await runTarn(['-y', '-p', prompt, ...options], { home, env });
  expect(result).toMatchObject({ code: 0, stderr: '' });
}

function work(
  plan: Omit<LongSessionPlan, 'sessionId'>,
  env: NodeJS.ProcessEnv = {},
): Promise<PromptReport[]> {
  const whole = JSON.stringify({ sessionId, ...plan });
  return runForReports('e2e/support/longSession.ts', [whole], {
    cwd: home.project,
    env: { ...home.env, ...server.env, ...env },
  });
}
