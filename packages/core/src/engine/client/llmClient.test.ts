/*
 * Checks through a real Config what the client must keep in step with its history: token counts,
 * known file reads, reminders, the plan mode notice and loaded skills. Histories are set directly,
 * replayed from records, or grown by prompts to a local model server. Initialization returns
 * before the first entry is complete, so tests that look at that entry await waitForStart first.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import { DEFAULT_MEMORY_PRESSURE_CONFIG } from '../../runtime/memoryPressure/memoryPressureConfig.ts';
import type { ChatRecord } from '../../sessions/records/chatRecord.ts';
import type { Content } from '../content/contentTypes.ts';
import { OpenAIContentGenerator } from '../openaiContentGenerator/openaiContentGenerator.ts';
import { restoreReads } from './restoreReads.ts';

const home = useTestHome();

/**
 * The call and its response share an id and come as two entries, so dropping the last entry of a
 * list leaves an open call.
 */
function readFile(id: string): Content[] {
  const call = { id, name: 'read_file', args: { file_path: `${id}.txt` } };
  const response = { id, name: 'read_file', response: { output: 'x'.repeat(5_000) } };
  return [
    { role: 'model', parts: [{ functionCall: call }] },
    { role: 'user', parts: [{ functionResponse: response }] },
  ];
}

test('memory runs short: old results go, but not while a turn works with them', async () => {
  // Without a pause between cleanups the second check can act right after the first.
  const memoryPressureConfig = { ...DEFAULT_MEMORY_PRESSURE_CONFIG, cleanupCooldownMs: 0 };
  const config = new Config({ targetDir: home.project, memoryPressureConfig });
  await config.initialize();
  const client = config.getLlmClient();
  const monitor = config.getMemoryPressureMonitor();
  const work = Array.from({ length: 20 }, (_, index) => readFile(`${index}`)).flat();
  const usage = { rss: monitor?.effectiveMemoryLimit ?? 0, heapUsed: 0 };
  // A result of 5,000 characters holds one whole run of 3,000, so each kept result adds one split,
  // and the pieces minus one are the results.
  const countKept = () =>
    JSON.stringify(client?.getHistory()).split('xxx'.repeat(1_000)).length - 1;

  // Without its last entry the history ends in an unanswered call. That counts as a running turn,
  // so the cleanup must leave all 19 results alone.
  client?.setHistory([{ role: 'user', parts: [{ text: 'Read all.' }] }, ...work.slice(0, -1)]);
  await monitor?.performCheck(usage);
  expect(countKept()).toBe(19);

  // All 20 results are back, and a closing text instead of a call means that no turn is running.
  client?.setHistory([...work, { role: 'model', parts: [{ text: 'Done.' }] }]);
  await monitor?.performCheck(usage);
  expect(countKept()).toBeLessThan(10);
  await config.shutdown();
});

test('a session that was left after large results knows its size when it goes on', async () => {
  const config = new Config({ sessionId: 's', targetDir: home.project });
  // Counted when the model made its calls, so the results that follow are not in it.
  const usageMetadata = { promptTokenCount: 1_000, totalTokenCount: 1_000 };
  const calls = ['a', 'b', 'c'].map(id => ({ functionCall: { id, name: 'read_file', args: {} } }));
  const results = calls.map(({ functionCall: { id, name } }) => ({
    functionResponse: { id, name, response: { output: 'x'.repeat(80_000) } },
  }));
  const records: Array<Pick<ChatRecord, 'type' | 'message' | 'usageMetadata'>> = [
    { type: 'user', message: { role: 'user', parts: [{ text: 'Read.' }] } },
    { type: 'assistant', message: { role: 'model', parts: calls }, usageMetadata },
    ...results.map(part => ({
      type: 'tool_result' as const,
      message: { role: 'user' as const, parts: [part] },
    })),
  ];
  const common = {
    parentUuid: null,
    sessionId: 's',
    timestamp: '',
    cwd: home.project,
    version: '',
  };
  // The uuids are the indexes 0 to 4, so '4' below names the last tool result.
  const messages = records.map((record, index) => ({ ...common, ...record, uuid: `${index}` }));
  const conversation = { sessionId: 's', startTime: '', messages };
  // Must be set before initialize, which reads it to decide whether the session is resumed.
  config.resumedSessionData = { conversation, lastCompletedUuid: '4' };
  await config.initialize();
  // The results add 240,000 characters after a count of 1,000; an estimate above 60,000 has to
  // include them.
  expect(config.getLlmClient()?.getChat().estimatePromptTokens()).toBeGreaterThan(60_000);
  await config.shutdown();
});

test('who goes on with a session may change what it shows in full, unless it has changed since', async () => {
  const config = new Config({ sessionId: 's', targetDir: home.project });
  const read = 'as read\n';
  const change = { old_string: 'as', new_string: 'just' };
  // Replayed in this order. 'edited' is read, changed and then read in part, which must not undo
  // what is known of the whole; 'unread' is changed without its full text ever having been shown.
  const calls: ReadonlyArray<readonly [name: string, file: string, args: object, output: string]> =
    [
      ['read_file', 'same', {}, read],
      ['read_file', 'other', {}, read],
      ['read_file', 'edited', {}, read],
      ['edit', 'edited', change, 'Changed edited:1.'],
      ['read_file', 'edited', { limit: 1 }, 'just read'],
      ['write_file', 'written', { content: 'mine' }, 'Created written.'],
      ['edit', 'unread', change, 'Changed unread:1.'],
      ['run_shell_command', '', { command: 'cat print*; git diff' }, 'as printed\nby cat\ndiff'],
    ];
  // The disk as the resumed session finds it, written before restoreReads runs. 'other' differs
  // from what was read, while 'edited' is the text read with 'as' replaced by 'just'.
  home.write('same', read);
  home.write('other', 'changed\n');
  home.write('edited', 'just read\n');
  home.write('written', 'mine');
  home.write('unread', 'just read\n');
  home.write('printed', 'as printed\nby cat\n');
  // The shell output holds 'by cat' but not ', later', so this file was not shown as it is now.
  home.write('printed-later', 'as printed\nby cat, later\n');
  await restoreReads(
    config,
    calls.flatMap(([name, file_path, args, output], index): Content[] => {
      const id = `${index}`;
      return [
        { role: 'model', parts: [{ functionCall: { id, name, args: { file_path, ...args } } }] },
        { role: 'user', parts: [{ functionResponse: { id, name, response: { output } } }] },
      ];
    }),
  );
  const names = ['same', 'other', 'edited', 'written', 'unread', 'printed', 'printed-later'];
  // The cache is asked with the file's present stat; 'fresh' stands for a file the model is taken
  // to know as it is.
  const known = names.filter(name => {
    const { state } = config.getFileReadCache().check(statSync(`${home.project}/${name}`));
    return state === 'fresh';
  });
  expect(known).toEqual(['same', 'edited', 'written', 'printed']);
});

test('the model hears that the user stopped its answer, and which one', async () => {
  const server = await startModelServer();
  onTestFinished(() => server.close());
  // The second answer sends some text and then stays open, so that it can end by the abort alone.
  server.addSteps({ text: 'Done.' }, { text: 'First, ', ending: 'silence' }, { text: 'Fine.' });
  const config = new Config({ sessionId: 's', targetDir: home.project });
  const settings = {
    authType: 'openai' as const,
    model: 'm',
    apiKey: 'k',
    baseUrl: server.baseUrl,
  };
  // Put in place before initialize, so that requests go to the local server.
  config.contentGeneratorConfig = settings;
  config.contentGenerator = new OpenAIContentGenerator(settings, config);
  await config.initialize();
  const client = config.getLlmClient()!;
  // Reads the stream to its end, so one prompt is over before the next is sent.
  const ask = async (text: string, signal: AbortSignal, onText = () => {}) => {
    const options = { promptId: text, kind: 'prompt' as const };
    for await (const { type } of client.sendMessageStream(text, signal, options)) {
      if (type === 'content') onText();
    }
  };
  const abort = new AbortController();
  const { signal } = new AbortController();
  await ask('Begin.', signal);
  // Stops at the first piece of text, when the history already has 'First, ' to keep.
  await ask('Go on.', abort.signal, () => abort.abort());
  await ask('And now?', signal);
  const texts = JSON.stringify(server.requests.at(-1)?.body.messages);
  expect(texts).toMatch(/First, .*The user stopped this answer.*And now\?/);
  // Two pieces mean that the words occur once: the finished answer 'Done.' is not marked as
  // stopped.
  expect(texts.split('The user stopped this answer')).toHaveLength(2);
  await config.shutdown();
});

test('results that wait for another request are kept when the turn is stopped', async () => {
  const config = new Config({ targetDir: home.project });
  await config.initialize();
  const client = config.getLlmClient()!;
  const [call, result] = readFile('a');
  // Ends in an open call, which the results sent below belong to.
  client.setHistory([{ role: 'user', parts: [{ text: 'Read.' }] }, call!]);
  const { sendQueue } = client.getChat();
  // The test holds the queue itself, so the send has to wait. It enters before the spy is set,
  // which then counts the send alone.
  const leaveQueue = await sendQueue.enter();
  const enter = vi.spyOn(sendQueue, 'enter');
  const controller = new AbortController();
  const send = async () => {
    const options = { promptId: 'p', kind: 'tool_results' as const };
    const events = client.sendMessageStream(result!.parts!, controller.signal, options);
    for await (const event of events) if (event.type === 'turn_end') return event.reason;
    return undefined;
  };
  // Not awaited yet, since it can't finish while the queue is held.
  const end = send();
  // The abort must come while the send is waiting in the queue; any earlier and another path would
  // be tested.
  await expect.poll(() => enter.mock.calls.length).toBe(1);
  controller.abort();
  expect(await end).toBe('cancelled');
  // Without the result the call would stay unanswered in the history.
  expect(client.getHistoryShallow().at(-1)).toEqual(result);
  leaveQueue();
  await config.shutdown();
});

test('what a cut takes away of the news about tools is told at the beginning', async () => {
  const config = new Config({ targetDir: home.project });
  await config.initialize();
  const client = config.getLlmClient()!;
  await client.waitForStart();
  // Kept to tell by identity whether the entry was built again.
  const [first] = client.getHistoryShallow();
  const lookup = { name: 'lookup', description: 'Finds', serverName: 'library' };
  client.reminders.queueAddedMcpToolsReminder([lookup]);
  // Taking the reminder and adding it to the history is what tells the model of the new tool.
  client.addReminder(client.reminders.takeChangedMcpToolsReminder() ?? '');
  await client.refreshStartupContextReminder();
  // The news is still in the history, so the entry stays the same object.
  expect(client.getHistoryShallow()[0]).toBe(first);

  // Keeps the first entry and drops the reminder behind it.
  client.truncateHistory(1);
  await client.refreshStartupContextReminder();
  expect(client.getHistoryShallow()).toEqual([first]);
  // Equal in content but another object: the entry was rebuilt, not left alone.
  expect(client.getHistoryShallow()[0]).not.toBe(first);
  await config.shutdown();
});

test('a rewind takes back that plan mode was left, so the model hears it again', async () => {
  const config = new Config({ targetDir: home.project, approvalMode: 'plan' });
  await config.initialize();
  const client = config.getLlmClient()!;
  await client.waitForStart();
  config.setApprovalMode('default');
  // Taking the notice uses it up, as the next line shows; from here on just the history tells of
  // the change.
  client.addReminder(`Left: ${config.takePendingManualPlanExitNotice()?.currentMode}`);
  expect(config.takePendingManualPlanExitNotice()).toBeUndefined();
  // The cut removes that reminder, and because the history became shorter the client makes the
  // notice pending again.
  client.truncateHistory(1);
  expect(config.takePendingManualPlanExitNotice()?.currentMode).toBe('default');
  await config.shutdown();
});

test('a skill that was taken back with the conversation can be loaded again', async () => {
  const text = '---\nname: tides\ndescription: Tells the tides.\n---\nLook at the moon.\n';
  // Written before initialize, so that the skill exists when the session starts.
  home.write(join(home.home, '.tarn/skills/tides/SKILL.md'), text);
  const config = new Config({ targetDir: home.project });
  await config.initialize();
  const tool = await config.getToolRegistry()?.ensureTool('skill');
  const load = () => tool?.build({ skill: 'tides' }).execute(new AbortController().signal);
  const loaded = { llmContent: expect.stringContaining('Look at the moon.') };
  expect(await load()).toMatchObject(loaded);
  // The text is already in the conversation, so a second load does not give it again.
  expect(await load()).not.toMatchObject(loaded);
  // Replacing the history also forgets which skills were loaded, even when the new one is empty.
  config.getLlmClient()?.setHistory([]);
  expect(await load()).toMatchObject(loaded);
  await config.shutdown();
});
