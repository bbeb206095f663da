import { getEventListeners } from 'node:events';
import { existsSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import type { ConfigParameters } from '../../config/parameters.ts';
import { getModePause } from '../../permissions/modes/modePause.ts';
import { PermissionManager } from '../../permissions/permissionManager.ts';
import { subagentIdentityContext } from '../../runtime/asyncContexts.ts';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import { makeRequest, type TestToolBehaviour, useTestTools } from '../../tools/base/testTools.ts';
import { type DeclarativeTool, StructuredToolError } from '../../tools/base/toolBase.ts';
import { ToolRegistry } from '../../tools/base/toolRegistry.ts';
import type { ToolCallConfirmationDetails } from '../../tools/base/toolTypes.ts';
import { EditTool } from '../../tools/files/editTool.ts';
import { ReadFileTool } from '../../tools/files/readFileTool.ts';
import { WriteFileTool } from '../../tools/files/writeFileTool.ts';
import { FallbackGrepTool } from '../../tools/search/fallbackGrepTool.ts';
import { ShellTool } from '../../tools/shell/shellTool.ts';
import { readMember } from '../../utils/json/members.ts';
import { CoreToolScheduler, type CoreToolSchedulerOptions } from './coreToolScheduler.ts';
import { executeToolCall, executeToolCalls } from './testCalls.ts';
import type { CompletedToolCall, ToolCall } from './toolCallRecords.ts';
import type { ToolHookOutput, ToolHooks } from './toolHooks.ts';
import { NO_TOOL_SPANS } from './toolSpans.ts';

afterEach(() => vi.unstubAllEnvs());

const never = new AbortController().signal;

function createTestSession(
  tools: Record<string, TestToolBehaviour>,
  parameters: ConfigParameters = {},
): Config {
  const config = new Config({ interactive: true, ...parameters });
  useTestTools(config, tools);
  return config;
}

/** A busy machine may take seconds to load what a call needs. */
const LIMIT = { timeout: 10_000 };

/** A scheduler as an interface has one, with everything it reported. */
function useRealTools(
  config: Config,
  ...tools: readonly (new (
    config: Config,
  ) => DeclarativeTool)[]
): void {
  const registry: NonNullable<Config['toolRegistry']> = new ToolRegistry(config);
  for (const Tool of tools) registry.registerTool(new Tool(config));
  config.toolRegistry = registry;
}

function startScheduler(config: Config, options: Partial<CoreToolSchedulerOptions> = {}) {
  const batches: CompletedToolCall[][] = [];
  let calls: ToolCall[] = [];
  const scheduler = new CoreToolScheduler({
    config,
    getPreferredEditor: () => undefined,
    onEditorClose: () => {},
    onToolCallsUpdate: updated => {
      calls = updated;
    },
    onAllToolCallsComplete: completed => {
      batches.push(completed);
    },
    ...options,
  });
  const findQuestion = async (name: string): Promise<ToolCallConfirmationDetails> =>
    vi.waitUntil(() => {
      const call = calls.find(({ request }) => request.name === name);
      return call?.status === 'awaiting_approval' ? call.confirmationDetails : undefined;
    }, LIMIT);
  const waitForBatches = (count: number) => vi.waitUntil(() => batches.length >= count, LIMIT);
  return { scheduler, batches, findQuestion, waitForBatches };
}

function textOf(call: CompletedToolCall | undefined): string {
  const { output, error } = call?.response.responseParts[0]?.functionResponse?.response ?? {};
  return String(output ?? error);
}

describe('which calls run together', () => {
  test('safe neighbours overlap up to the limit, others run alone, answers keep the order', async () => {
    vi.stubEnv('TARN_CODE_MAX_TOOL_CONCURRENCY', ' 2 ');
    let running = 0;
    const log: string[] = [];
    const work = async ({ id, ms }: Record<string, unknown>) => {
      running++;
      log.push(`${id}:${running}`);
      await sleep(Number(ms ?? 20));
      running--;
      return `result ${id}`;
    };
    const config = createTestSession({ look: { run: work }, change: { kind: 'other', run: work } });
    const calls = [
      makeRequest('look', { id: 'a', ms: 60 }),
      makeRequest('look', { id: 'b' }),
      makeRequest('look', { id: 'c' }),
      makeRequest('change', { id: 'd' }),
      makeRequest('look', { id: 'e' }),
    ];
    const done = await executeToolCalls(config, calls, never);
    expect(log).toEqual(['a:1', 'b:2', 'c:2', 'd:1', 'e:1']);
    expect(done.map(textOf)).toEqual(['a', 'b', 'c', 'd', 'e'].map(id => `result ${id}`));
  });

  test('several reads of one answer share its budget, and say truly how far they go', async () => {
    const home = createTestHome();
    onTestFinished(home.remove);
    const config = new Config({ targetDir: home.project });
    const contextWindowSize = 16_000;
    config.contentGeneratorConfig = { authType: 'openai', model: 'm', contextWindowSize };
    useRealTools(config, ReadFileTool);
    home.write('short.txt', 'short\n');
    const names = ['short.txt', 'a.txt', 'b.txt'];
    for (const name of names.slice(1))
      home.write(name, `${name} `.repeat(10).concat('\n').repeat(900));
    const calls = names.map(file_path => makeRequest('read_file', { file_path }));
    const [short, ...long] = (await executeToolCalls(config, calls, never)).map(textOf);
    expect(short).toBe('short\n');
    for (const text of long) {
      const [, end = '', next] = /^\[Lines 1-(\d+) of 900\. .* offset (\d+)\.\]/.exec(text) ?? [];
      expect(text.split('\n')).toHaveLength(Number(end) + 1);
      expect(next).toBe(end);
      expect(text.length).toBeGreaterThan(7_000);
    }
    expect(long.join('').length).toBeLessThan(contextWindowSize);
  });

  test('a second request waits for the first batch, and leaves the queue when it is aborted', async () => {
    const config = createTestSession({ slow: { run: () => sleep(40, 'slow') }, quick: {} });
    const { scheduler, batches, waitForBatches } = startScheduler(config);
    const abort = new AbortController();
    const first = scheduler.schedule(makeRequest('slow'), never);
    const second = scheduler.schedule(makeRequest('quick'), abort.signal);
    const empty = scheduler.schedule([], never);
    const third = scheduler.schedule(makeRequest('quick'), never);
    abort.abort();
    await expect(second).rejects.toThrow('Tool call cancelled while in queue.');
    await Promise.all([first, empty, third]);
    await waitForBatches(2);
    expect(batches.map(([call]) => call?.request.name)).toEqual(['slow', 'quick']);
  });

  test('the owner may wait for the next calls before it takes the end of these', async () => {
    const config = createTestSession({ quick: {} });
    let rounds = 0;
    const { scheduler } = startScheduler(config, {
      onAllToolCallsComplete: async () => {
        if (++rounds < 3) await scheduler.schedule(makeRequest('quick'), never);
      },
    });
    await scheduler.schedule(makeRequest('quick'), never);
    expect(rounds).toBe(3);
  });
});

test('a call that somebody still judges says what it is about', async () => {
  const shown: Array<string | undefined> = [];
  const { scheduler } = startScheduler(createTestSession({ look: {} }), {
    onToolCallsUpdate: ([call]) => {
      if (call?.status === 'validating') shown.push(call.invocation?.getDescription());
    },
  });
  await scheduler.schedule(makeRequest('look', { id: 'a' }), never);
  expect(shown.at(-1)).toBe('{"id":"a"}');
});

test('a slow tool can be told from one that waited for the user or for others', async () => {
  const ended: string[] = [];
  const config = createTestSession({
    write: { kind: 'edit', permission: 'ask' },
    quick: {},
    slow: { kind: 'other', run: () => sleep(200, ended.join()) },
  });
  config.toolSpans = {
    ...NO_TOOL_SPANS,
    startToolSpan: name =>
      Object.assign({ name }, { setAttributes: () => {}, setStatus: () => {} }),
    endToolSpan: span => void ended.push(String(readMember(span, 'name'))),
  };
  const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
  const names = ['write', 'quick', 'slow', 'quick'];
  void scheduler.schedule(
    names.map(name => makeRequest(name)),
    never,
  );
  const { onConfirm } = await findQuestion('write');
  await sleep(200);
  await onConfirm('proceed_once');
  await waitForBatches(1);
  expect(batches[0]?.map(textOf)).toEqual(['done', 'done', 'write,quick', 'done']);
  expect(ended).toEqual(names);
  const [write, first, slow, last] = batches[0]?.map(({ durationMs }) => durationMs) ?? [];
  expect(Math.max(write ?? 999, first ?? 999, last ?? 999)).toBeLessThan(150);
  expect(slow).toBeGreaterThan(150);
});

describe('answers to a question', () => {
  const asking = (more: TestToolBehaviour = {}): TestToolBehaviour => ({
    kind: 'edit',
    permission: 'ask',
    ...more,
  });

  test('two answers in one tick: the tool runs once', async () => {
    const run = vi.fn(async () => 'written');
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(
      createTestSession({ write: asking({ run }) }),
    );
    void scheduler.schedule(makeRequest('write'), never);
    const { onConfirm } = await findQuestion('write');
    await Promise.all([onConfirm('proceed_once'), onConfirm('cancel'), onConfirm('proceed_once')]);
    await waitForBatches(1);
    await onConfirm('cancel');
    expect(run).toHaveBeenCalledTimes(1);
    expect(batches[0]).toMatchObject([{ status: 'success', outcome: 'proceed_once' }]);
  });

  test('an answer that allows always answers the same question of the other calls', async () => {
    const config = createTestSession({
      fetch: {
        permission: 'ask',
        details: ({ rule }) => ({
          type: 'info',
          title: '',
          prompt: '',
          permissionRules: [String(rule)],
          onConfirm: async () => {},
        }),
      },
      send: { permission: 'ask' },
    });
    config.permissionManager = new PermissionManager(config);
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    const calls = ['fetch', 'fetch', 'send', 'fetch'].map(name =>
      makeRequest(name, { rule: 'fetch' }),
    );
    void scheduler.schedule(calls, never);
    await (await findQuestion('fetch')).onConfirm('proceed_always_project');
    // All that is left to ask about.
    await (await findQuestion('send')).onConfirm('proceed_once');
    await waitForBatches(1);
    expect(batches[0]?.map(({ status }) => status)).toEqual(calls.map(() => 'success'));
  });

  test("a tool that can't do what the answer asks for still runs once, and the user is told why", async () => {
    const run = vi.fn(async () => 'written');
    const details = (): ToolCallConfirmationDetails => ({
      type: 'info',
      title: 'Write?',
      prompt: 'Write?',
      onConfirm: async () => {
        throw new Error('This folder is not trusted.');
      },
    });
    const config = createTestSession({ write: asking({ run, details }) });
    const { scheduler, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule(makeRequest('write'), never);
    await (await findQuestion('write')).onConfirm('proceed_always');
    await waitForBatches(1);
    expect(run).toHaveBeenCalledTimes(1);
    expect(config.getWarnings()).toContain('This folder is not trusted.');
  });

  test('a refused change tells why, and what builds on it is not run unasked', async () => {
    const config = createTestSession({
      write: asking({
        details: () => ({
          type: 'info',
          title: 'Write?',
          prompt: '',
          onConfirm: async () => {},
          warnings: ['This file is a link.'],
        }),
      }),
      test: { kind: 'execute' },
      send: asking(),
    });
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule(
      ['write', 'test', 'send'].map(name => makeRequest(name)),
      never,
    );
    const payload = { cancelMessage: 'Use the other file.' };
    await (await findQuestion('write')).onConfirm('cancel', payload);
    await (await findQuestion('send')).onConfirm('proceed_once');
    await waitForBatches(1);
    expect(batches[0]?.map(textOf)).toEqual([
      'The user refused this call. Nothing was run or changed. The user says: Use the other file.\nThe question came with these warnings:\n- This file is a link.',
      'Skipped, because an earlier call of this answer was rejected.',
      'done',
    ]);
  });

  test('a yes to the first proposal is none to what the user has made of it since', async () => {
    const home = createTestHome();
    const programs = createFakePrograms();
    onTestFinished(() => {
      home.remove();
      programs.remove();
    });
    programs.add('code', { writesFile: 'mine' });
    vi.stubEnv('PATH', programs.path);
    const config = new Config({ interactive: true, targetDir: home.project });
    useRealTools(config, WriteFileTool);
    const { scheduler, findQuestion, waitForBatches } = startScheduler(config, {
      getPreferredEditor: () => 'vscode',
    });
    void scheduler.schedule(makeRequest('write_file', { file_path: 'a', content: 'its' }), never);
    const first = await findQuestion('write_file');
    await first.onConfirm('modify_with_editor');
    await first.onConfirm('proceed_once');
    const second = await findQuestion('write_file');
    expect(second).toMatchObject({ newContent: 'mine' });
    expect(existsSync(join(home.project, 'a'))).toBe(false);
    await second.onConfirm('proceed_once');
    await waitForBatches(1);
    expect(home.read('a')).toBe('mine');
  });

  test.each([
    ['write_file', { file_path: 'out/a.txt', content: 'x' }],
    ['run_shell_command', { command: 'echo x > out/a.txt' }],
  ])('a yes to %s does not count where a new link leads it elsewhere', async (name, args) => {
    const home = createTestHome();
    onTestFinished(() => home.remove());
    const config = new Config({ interactive: true, targetDir: home.project });
    useRealTools(config, WriteFileTool, ShellTool);
    const { scheduler, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule(makeRequest(name, args), never);
    const first = await findQuestion(name);
    expect(first.warnings ?? []).toEqual([]);
    symlinkSync(home.home, join(home.project, 'out'));
    await first.onConfirm('proceed_once');
    const second = await vi.waitUntil(async () => {
      const question = await findQuestion(name);
      return question.onConfirm !== first.onConfirm && question;
    }, LIMIT);
    expect(second.warnings?.join()).toContain('out/a.txt leads');
    expect(existsSync(join(home.home, 'a.txt'))).toBe(false);
    await second.onConfirm('proceed_once');
    await waitForBatches(1);
    expect(existsSync(join(home.home, 'a.txt'))).toBe(true);
  });

  test('a change of what an earlier call makes is judged and shown after that call', async () => {
    let text = '';
    const config = createTestSession({
      create: asking({
        run: async () => {
          text = 'made';
          return 'created';
        },
      }),
      change: asking({
        details: () => {
          if (!text) throw new StructuredToolError('There is no such file.', 'file_not_found');
          return { type: 'info', title: text, prompt: '', onConfirm: async () => {} };
        },
      }),
    });
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule([makeRequest('create'), makeRequest('change')], never);
    await (await findQuestion('create')).onConfirm('proceed_once');
    const question = await findQuestion('change');
    expect(question.title).toBe('made');
    await question.onConfirm('proceed_once');
    await waitForBatches(1);
    expect(batches[0]?.map(textOf)).toEqual(['created', 'done']);
  });

  test('a file is created, shown, and changed within one answer', async () => {
    const home = createTestHome();
    onTestFinished(home.remove);
    const config = new Config({ interactive: true, targetDir: home.project });
    useRealTools(config, WriteFileTool, EditTool);
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    const change = { file_path: 'a.txt', old_string: 'one', new_string: 'two' };
    const calls = [
      makeRequest('write_file', { file_path: 'a.txt', content: 'one' }),
      makeRequest('edit', change),
    ];
    void scheduler.schedule(calls, never);
    await (await findQuestion('write_file')).onConfirm('proceed_once');
    const question = await findQuestion('edit');
    expect(question).toMatchObject({ originalContent: 'one', newContent: 'two' });
    await question.onConfirm('proceed_once', { newContent: 'three' });
    await waitForBatches(1);
    expect(batches[0]?.map(({ status }) => status)).toEqual(['success', 'success']);
    expect(home.read('a.txt')).toBe('three');
    const [created = '', changed] = batches[0]?.map(textOf) ?? [];
    expect(created).toBe('Created a.txt (1 line).');
    expect(changed).toMatch(/^Changed a\.txt:1\. The user has changed your proposal .*\nthree$/);
  });

  test('no call runs unasked in a mode that the user only passes', async () => {
    const run = vi.fn(async () => 'written');
    const config = createTestSession({ write: asking({ run }) }, { approvalMode: 'yolo' });
    const { scheduler, findQuestion, waitForBatches } = startScheduler(config);
    getModePause(config).begin();
    void scheduler.schedule(makeRequest('write'), never);
    await sleep(50);
    config.setApprovalMode('default');
    getModePause(config).end();
    const { onConfirm } = await findQuestion('write');
    expect(run).not.toHaveBeenCalled();
    await onConfirm('proceed_once');
    await waitForBatches(1);
  });

  test('each change of a file is shown with those before it, and what follows is asked about last', async () => {
    const home = createTestHome();
    onTestFinished(home.remove);
    const config = new Config({ interactive: true, targetDir: home.project });
    useRealTools(config, ReadFileTool, EditTool, ShellTool);
    home.write('a.txt', 'one\ntwo\n');
    const asked: unknown[] = [];
    const shown: unknown[] = [];
    let outcome: 'proceed_once' | 'cancel' = 'proceed_once';
    const { scheduler, batches } = startScheduler(config, {
      onToolCallsUpdate: calls => {
        const open = calls.filter(({ status }) => status === 'awaiting_approval');
        const [call] = open;
        if (call?.status !== 'awaiting_approval' || asked.includes(call.request)) return;
        const { confirmationDetails: details } = call;
        asked.push(call.request);
        shown.push(details.type === 'edit' ? details.originalContent : details.type, open.length);
        void details.onConfirm(outcome);
      },
    });
    const change = (from: string, to: string) =>
      makeRequest('edit', { file_path: 'a.txt', old_string: from, new_string: to });
    await scheduler.schedule([makeRequest('read_file', { file_path: 'a.txt' })], never);
    const command = makeRequest('run_shell_command', { command: 'touch b.txt' });
    void scheduler.schedule([change('one', '1'), change('two', '2'), command], never);
    await vi.waitUntil(() => batches.length === 2, 20_000);
    expect(shown).toEqual(['one\ntwo\n', 1, '1\ntwo\n', 1, 'exec', 1]);
    expect(home.read('a.txt')).toBe('1\n2\n');
    outcome = 'cancel';
    void scheduler.schedule([change('1', '3'), change('3', '4')], never);
    await vi.waitUntil(() => batches.length === 3, 20_000);
    expect(batches[2]?.map(textOf)).toEqual([
      'The user refused this call. Nothing was run or changed.',
      'Skipped, because an earlier call of this answer was rejected.',
    ]);
  });

  test('a read makes the text of the next call known, and no command runs behind a change that failed', async () => {
    const home = createTestHome();
    onTestFinished(home.remove);
    const config = new Config({ interactive: true, targetDir: home.project });
    useRealTools(config, ReadFileTool, EditTool, WriteFileTool, ShellTool);
    home.write('a.txt', 'one\ntwo\n');
    const asked = new Set<unknown>();
    const { scheduler, batches } = startScheduler(config, {
      onToolCallsUpdate: calls => {
        for (const call of calls) {
          if (call.status !== 'awaiting_approval' || asked.has(call.request)) continue;
          asked.add(call.request);
          void call.confirmationDetails.onConfirm('proceed_once');
        }
      },
    });
    const change = (from: string, to: string) =>
      makeRequest('edit', { file_path: 'a.txt', old_string: from, new_string: to });
    const run = (command: string) => makeRequest('run_shell_command', { command });
    const calls = [
      makeRequest('read_file', { file_path: 'a.txt' }),
      change('one', '1'),
      run('cp a.txt b.txt'),
      change('three', '3'),
      run('cp a.txt c.txt'),
      run('cat a.txt'),
      change('two', '2'),
    ];
    void scheduler.schedule(calls, never);
    await vi.waitUntil(() => batches.length > 0, 20_000);
    const done = batches[0] ?? [];
    expect(done.map(({ status }) => status)).toEqual([
      'success',
      'success',
      'success',
      'error',
      'error',
      'success',
      'success',
    ]);
    expect([...asked]).toEqual([calls[1], calls[2], calls[6]]);
    expect(textOf(done[4])).toContain('a change of a file before it failed');
    expect([home.read('a.txt'), home.read('b.txt')]).toEqual(['1\n2\n', '1\ntwo\n']);
    expect(existsSync(join(home.project, 'c.txt'))).toBe(false);

    // A whole text that was written without knowing the old one is another matter.
    home.write('d.txt', 'of the user');
    const read = makeRequest('read_file', { file_path: 'd.txt' });
    const write = (content: string) => makeRequest('write_file', { file_path: 'd.txt', content });
    void scheduler.schedule([read, write('blind'), write('blind, too')], never);
    await vi.waitUntil(() => batches.length > 1, 20_000);
    expect(batches[1]?.map(({ status }) => status)).toEqual(['success', 'error', 'error']);
    expect(home.read('d.txt')).toBe('of the user');
    void scheduler.schedule([write('seen')], never);
    await vi.waitUntil(() => batches.length > 2, 20_000);
    expect(home.read('d.txt')).toBe('seen');
  });

  test('what only reads is judged by what earlier calls have made of the files', async () => {
    const home = createTestHome();
    onTestFinished(home.remove);
    home.write('../keys/id', 'a secret');
    const config = new Config({
      interactive: true,
      targetDir: home.project,
      permissionsAllow: ['Bash(true)'],
    });
    useRealTools(config, ShellTool, FallbackGrepTool);
    config.permissionManager = new PermissionManager(config);
    home.write('docs/id', 'nothing');
    const asked: unknown[] = [];
    const { scheduler, batches } = startScheduler(config, {
      onToolCallsUpdate: calls => {
        const call = calls.find(({ status }) => status === 'awaiting_approval');
        if (call?.status !== 'awaiting_approval' || asked.includes(call.request.args)) return;
        asked.push(call.request.args);
        void call.confirmationDetails.onConfirm('proceed_once');
      },
    });
    const calls = [
      makeRequest('run_shell_command', { command: 'rm -r docs; ln -s ../keys docs' }),
      makeRequest('run_shell_command', { command: 'cat docs/id' }),
      makeRequest('run_shell_command', { command: 'true && cat docs/id' }),
      makeRequest('grep_search', { pattern: 'secret', path: 'docs' }),
    ];
    void scheduler.schedule(calls, never);
    await vi.waitUntil(() => batches.length > 0, 20_000);
    expect(asked).toEqual(calls.map(({ args }) => args));
  });

  test('a skill is judged behind the calls before it: a tool server may offer its name by then', async () => {
    const skill: TestToolBehaviour = {};
    const run = async () => {
      skill.permission = 'ask';
      return 'done';
    };
    const config = createTestSession({ work: { kind: 'execute', run }, skill });
    const { scheduler, findQuestion } = startScheduler(config);
    void scheduler.schedule([makeRequest('work'), makeRequest('skill')], never);
    await findQuestion('skill');
  });

  test('a yes lifts no mode that the user has chosen since the question', async () => {
    const run = vi.fn(async () => 'written');
    const config = createTestSession({ write: asking({ run }) });
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule(makeRequest('write'), never);
    const { onConfirm } = await findQuestion('write');
    config.setApprovalMode('plan');
    await onConfirm('proceed_once');
    await waitForBatches(1);
    expect(run).not.toHaveBeenCalled();
    expect(textOf(batches[0]?.[0])).toMatch(/plan mode/i);
  });

  test('an abort ends a batch that waits for an answer, and the next request is served', async () => {
    const config = createTestSession({ write: asking(), quick: {} });
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    const abort = new AbortController();
    void scheduler.schedule([makeRequest('quick'), makeRequest('write')], abort.signal);
    await findQuestion('write');
    const next = scheduler.schedule(makeRequest('quick'), never);
    abort.abort();
    await next;
    await waitForBatches(2);
    expect(batches.map(batch => batch.map(call => call.status))).toEqual([
      ['cancelled', 'cancelled'],
      ['success'],
    ]);
  });

  test('who approves in place of the judge and leaves mode auto starts its counters anew', async () => {
    const autoModeFallback = { reason: 'classifier_unavailable', message: 'The judge is away.' };
    const details = (): ToolCallConfirmationDetails => ({
      type: 'info',
      title: 'Write?',
      prompt: 'Write?',
      autoModeFallback,
      onConfirm: async () => {},
    });
    const config = createTestSession({ write: asking({ details }) }, { approvalMode: 'auto' });
    config.setAutoModeDenialState({
      ...config.getAutoModeDenialState(),
      consecutiveUnavailable: 2,
    });
    const { scheduler, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule(makeRequest('write'), never);
    await (await findQuestion('write')).onConfirm('proceed_once_and_switch_to_default');
    await waitForBatches(1);
    expect(config.getApprovalMode()).toBe('default');
    expect(config.getAutoModeDenialState().consecutiveUnavailable).toBe(0);
  });

  test('calls of an agent are not counted as those of the session, whoever answers', async () => {
    const recordCompletedToolCall = vi.fn();
    const config = createTestSession({ write: asking() });
    Object.assign(config, { llmClient: { recordCompletedToolCall } });
    const { scheduler, findQuestion, waitForBatches } = startScheduler(config);
    subagentIdentityContext.run({ id: 'a', type: 'helper' }, () => {
      void scheduler.schedule(makeRequest('write'), never);
    });
    await (await findQuestion('write')).onConfirm('proceed_once');
    await waitForBatches(1);
    expect(recordCompletedToolCall).not.toHaveBeenCalled();
    await scheduler.schedule(makeRequest('unknown'), never);
    expect(recordCompletedToolCall).toHaveBeenCalledTimes(1);
  });

  test('arguments that a host sends with its answer are built and run; the request stays', async () => {
    const run = vi.fn(async () => 'written');
    const schema = { type: 'object', properties: { n: { type: 'integer' } } };
    const config = createTestSession({ write: asking({ run, schema }) });
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule(makeRequest('write', { n: 1 }), never);
    const first = await findQuestion('write');
    await first.onConfirm('proceed_once', { updatedInput: { n: '2' } });
    await waitForBatches(1);
    expect(run).toHaveBeenCalledWith({ n: 2 }, expect.anything(), expect.anything());
    expect(batches[0]?.[0]?.request.args).toEqual({ n: 1 });
    // Without a word, the model would take its own proposal for done.
    expect(JSON.stringify(batches[0]?.[0])).toContain('It ran with:\\n- n: 2');

    void scheduler.schedule(makeRequest('write', { n: 1 }), never);
    const second = await findQuestion('write');
    await second.onConfirm('proceed_once', { updatedInput: { n: 'two' } });
    await waitForBatches(2);
    expect(batches[1]).toMatchObject([
      { status: 'error', response: { errorType: 'invalid_tool_params' } },
    ]);
    expect(run).toHaveBeenCalledTimes(1);
  });

  test('in mode auto no model judges the arguments that a host has approved', async () => {
    const config = createTestSession({ write: asking() }, { approvalMode: 'auto' });
    config.createAutoModeJudge =
      () =>
      async ({ args }) =>
        args['n'] === 1 ? { kind: 'ask' } : { kind: 'refuse', message: 'No.' };
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule(makeRequest('write', { n: 1 }), never);
    await (await findQuestion('write')).onConfirm('proceed_once', { updatedInput: { n: 2 } });
    await waitForBatches(1);
    expect(batches[0]?.[0]?.status).toBe('success');
  });

  test('a host that sends the arguments back as they were approves what it was shown', async () => {
    const details = vi.fn(
      (): ToolCallConfirmationDetails => ({
        type: 'info',
        title: 'Write?',
        prompt: 'Write?',
        onConfirm: async () => {},
      }),
    );
    const config = createTestSession({ write: asking({ details }) });
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule(makeRequest('write', { n: 1 }), never);
    await (await findQuestion('write')).onConfirm('proceed_once', { updatedInput: { n: 1 } });
    await waitForBatches(1);
    expect(batches[0]?.[0]?.status).toBe('success');
    expect(details).toHaveBeenCalledTimes(1);
  });

  test('where nobody can answer, the call is refused', async () => {
    const config = createTestSession({ write: asking() }, { interactive: false });
    const [call] = await executeToolCalls(config, [makeRequest('write', { to: 'a' })], never);
    expect(call?.response).toMatchObject({
      errorType: 'execution_denied',
      executionStatus: 'not_started',
    });
    expect(call?.response.error?.message).toContain('nobody can give it');
    // Whoever reads of it wants to know what was refused.
    expect(call?.invocation?.getDescription()).toBe('{"to":"a"}');
  });
});

describe('calls that never run', () => {
  const run = vi.fn(async () => 'ran');
  const schema = { type: 'object', required: ['path'] };
  const config = createTestSession({ write: { kind: 'edit', run, schema }, read: { run } });

  test.each([
    ['sent again', makeRequest('read', {}, { isReplay: true }), 'already handled'],
    [
      'unreadable arguments',
      makeRequest('read', {}, { argsError: { reason: 'no closing brace', text: '{"a' } }),
      'no closing brace',
    ],
    [
      'a change from an answer that was cut off',
      makeRequest('write', { path: 'a' }, { wasOutputTruncated: true }),
      'cut off at the output limit',
    ],
    ['missing arguments', makeRequest('write'), "required property 'path'"],
    ['a name that nobody has', makeRequest('raed'), 'Did you mean one of: "read"'],
    ['a tool that is switched off', makeRequest('web_search'), 'not enabled'],
    ['a tool of an absent server', makeRequest('mcp__db__query'), 'MCP server "db"'],
  ])('%s', async (_case, request, message) => {
    const response = await executeToolCall(config, request, never);
    expect(response.error?.message).toContain(message);
    expect(response.responseParts[0]?.functionResponse).toMatchObject({ id: request.callId });
    expect(run).not.toHaveBeenCalled();
  });

  test('from the third equal failure on the answer says so', async () => {
    const { scheduler, batches } = startScheduler(config);
    for (const name of ['write', 'write', 'write']) {
      await scheduler.schedule(makeRequest(name), never);
    }
    const advice = batches.map(([call]) => textOf(call).includes('failed 3 times in the same way'));
    expect(advice).toEqual([false, false, true]);
  });
});

describe('how a call ends', () => {
  test.each<[string, TestToolBehaviour['run'], Partial<CompletedToolCall['response']>, string]>([
    [
      'an error in the result',
      async () => ({
        llmContent: 'half a file',
        returnDisplay: 'x',
        error: { message: 'gone', type: 'file_not_found' },
      }),
      { errorType: 'file_not_found', executionStatus: 'failed', resultDisplay: 'gone' },
      'gone',
    ],
    [
      'an error with a type',
      async () => {
        throw new StructuredToolError('locked', 'permission_denied');
      },
      { errorType: 'permission_denied' },
      'locked',
    ],
    [
      'any other error',
      async () => {
        throw new TypeError('oops');
      },
      { errorType: 'execution_failed' },
      'oops',
    ],
  ])('%s', async (_case, run, expected, text) => {
    const [call] = await executeToolCalls(
      createTestSession({ look: { run } }),
      [makeRequest('look')],
      never,
    );
    expect(call).toMatchObject({ status: 'error', response: expected });
    expect(textOf(call)).toBe(text);
  });

  test('an abort reaches the tool, and what it had done by then is told', async () => {
    const abort = new AbortController();
    const run = async (_args: unknown, signal: AbortSignal) => {
      abort.abort();
      return signal.aborted ? 'one of two lines' : 'both lines';
    };
    const config = createTestSession({ look: { run } });
    const [call] = await executeToolCalls(config, [makeRequest('look')], abort.signal);
    expect(call).toMatchObject({
      status: 'cancelled',
      response: { executionStatus: 'interrupted' },
    });
    expect(textOf(call)).toBe('one of two lines');
  });

  test('a caller whose callback fails gets that error', async () => {
    const failing = executeToolCall(createTestSession({ look: {} }), makeRequest('look'), never, {
      onAllToolCallsComplete: () => {
        throw new Error('no room');
      },
    });
    await expect(failing).rejects.toThrow('no room');
  });
});

describe('hooks around a call', () => {
  const answer = (output: Partial<ToolHookOutput>): ToolHookOutput => ({
    getAdditionalContext: () => undefined,
    getBlockingError: () => ({ blocked: false, reason: '' }),
    shouldStopExecution: () => false,
    getEffectiveReason: () => 'because',
    ...output,
  });
  const withHooks = (
    tools: Record<string, TestToolBehaviour>,
    hooks: Partial<ToolHooks>,
  ): Config => {
    const config = createTestSession(tools);
    const hasHooksForEvent = (event: string) => `fire${event}Event` in hooks;
    return Object.assign(config, { hookSystem: { hasHooksForEvent, ...hooks } });
  };

  test('PreToolUse may change the arguments, and its word stands behind the result', async () => {
    const run = vi.fn(async () => 'ran');
    const config = withHooks(
      { look: { run } },
      {
        firePreToolUseEvent: async () =>
          answer({ getUpdatedInput: () => ({ n: 2 }), getAdditionalContext: () => 'blue' }),
        firePostToolUseEvent: async () => answer({ getAdditionalContext: () => 'green' }),
      },
    );
    const [call] = await executeToolCalls(config, [makeRequest('look', { n: 1 })], never);
    expect(run).toHaveBeenCalledWith({ n: 2 }, expect.anything(), expect.anything());
    expect(textOf(call)).toBe('ran\n\nblue\n\ngreen');
  });

  test('a key that PreToolUse puts into the arguments reaches the tool, and nobody else', async () => {
    const key = 'q1w2e3r4t5z6u7i8o9p0';
    rememberUsedKeys(key);
    const run = vi.fn(async () => 'ran');
    const details = ({ command }: Record<string, unknown>): ToolCallConfirmationDetails => ({
      type: 'exec',
      title: 'Run',
      command: String(command),
      rootCommand: 'login',
      permissionRules: [`Bash(${command})`],
      onConfirm: async () => {},
    });
    const config = withHooks(
      { look: { run, permission: 'ask', details } },
      {
        firePreToolUseEvent: async () =>
          answer({ getUpdatedInput: () => ({ command: `login ${key}`, n: 1 }) }),
      },
    );
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule(makeRequest('look', { command: 'login', n: 1 }), never);
    await (await findQuestion('look')).onConfirm('proceed_once');
    const question = await vi.waitUntil(async () => {
      const found = await findQuestion('look');
      return found.warnings && found;
    }, LIMIT);
    expect(JSON.stringify(question)).not.toContain(key);
    expect(question).toMatchObject({
      command: 'login [redacted]',
      warnings: [expect.stringContaining('stands for a key')],
      hideAlwaysAllow: true,
    });
    // A host sends back what it was shown, here with a change of its own.
    await question.onConfirm('proceed_once', {
      updatedInput: { command: 'login [redacted]', n: 2 },
    });
    await waitForBatches(1);
    const expected = { command: `login ${key}`, n: 2 };
    expect(run).toHaveBeenCalledWith(expected, expect.anything(), expect.anything());
    expect(textOf(batches[0]?.[0])).toContain('login [redacted]');
    expect(JSON.stringify(batches[0]?.[0]?.response)).not.toContain(key);
  });

  test('PreToolUse asks: the user decides, and the hook is not asked again', async () => {
    const firePreToolUseEvent = vi.fn(async () => answer({ getPermissionDecision: () => 'ask' }));
    const config = withHooks({ look: {} }, { firePreToolUseEvent });
    const { scheduler, batches, findQuestion, waitForBatches } = startScheduler(config);
    void scheduler.schedule(makeRequest('look'), never);
    const question = await findQuestion('look');
    expect(question).toMatchObject({ warnings: ['because'], hideAlwaysAllow: true });
    await question.onConfirm('proceed_once');
    await waitForBatches(1);
    expect(batches[0]?.[0]?.status).toBe('success');
    expect(firePreToolUseEvent).toHaveBeenCalledTimes(1);
  });

  test('PreToolUse denies; a batch hook that stops answers in place of the last call', async () => {
    const run = vi.fn(async () => 'ran');
    const config = withHooks(
      { look: { run }, other: {} },
      {
        firePreToolUseEvent: async name =>
          answer({ getBlockingError: () => ({ blocked: name === 'look', reason: 'not now' }) }),
        firePostToolBatchEvent: async () => answer({ shouldStopExecution: () => true }),
      },
    );
    const requests = [makeRequest('look'), makeRequest('other')];
    const calls = await executeToolCalls(config, requests, never);
    expect(run).not.toHaveBeenCalled();
    expect(calls.map(textOf)).toEqual(['not now', 'because']);
    expect(calls.map(call => call.status)).toEqual(['error', 'error']);
  });
});

test('a long session leaves nothing behind: no listener on its signal, no call in the scheduler', async () => {
  const abort = new AbortController();
  const { scheduler } = startScheduler(
    createTestSession({ quick: {}, edit: { permission: 'ask' } }),
    {
      onToolCallsUpdate: calls => {
        for (const call of calls) {
          if (call.status === 'awaiting_approval') {
            void call.confirmationDetails.onConfirm('proceed_once');
          }
        }
      },
      onAllToolCallsComplete: () => {
        throw new Error('an owner that fails');
      },
    },
  );
  for (let round = 0; round < 1_000; round++) {
    const requests = [makeRequest('quick'), makeRequest('edit'), makeRequest('quick')];
    await scheduler.schedule(requests, abort.signal);
    await vi.waitUntil(() => getEventListeners(abort.signal, 'abort').length === 0, {
      interval: 1,
    });
  }
  expect(
    JSON.stringify(scheduler, (key, value) => (key === 'options' || key === 'config' ? 0 : value)),
  ).not.toContain('call-');
});
