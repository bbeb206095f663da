import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { HookSystem } from '../../hooks/hookSystem.ts';
import { promptIdContext, subagentNameContext } from '../../runtime/asyncContexts.ts';
import { getTodoFilePath } from '../../sessions/store/todoPath.ts';
import { buildActiveTodoReminder } from './activeTodoReminder.ts';
import { readTodoPlanFromFile } from './todoFile.ts';
import type { TodoItem } from './todoItem.ts';
import { TodoWriteTool } from './todoWriteTool.ts';

const files = useTestHome();
let config: Config;
// A fresh config for each test also means fresh reminders, as these are kept per config.
beforeEach(() => {
  config = new Config({ targetDir: files.project });
});

const item = (id: string, status: TodoItem['status'] = 'pending', content = `Do ${id}`) => ({
  id,
  content,
  status,
});
/**
 * The prompt id is needed: without it the write would set no reminder for the last test to take.
 */
const write = (...todos: TodoItem[]) =>
  promptIdContext.run('p', () =>
    new TodoWriteTool(config).build({ todos }).execute(new AbortController().signal),
  );
const read = () => readTodoPlanFromFile(config.getSessionId());

test.each([
  ['no list', {}],
  ['an empty id', [item('')]],
  ['an id twice', [item('1'), item('1')]],
  ['no content', [item('1', 'pending', ' ')]],
  ['an unknown status', [{ ...item('1'), status: 'done' }]],
  ['a blocker that is not there', [{ ...item('1'), blockedBy: ['2'] }]],
])('a list with %s is refused', (_name, todos) => {
  // The fault shows in `build` already, before anything is executed or written.
  expect(() => new TodoWriteTool(config).build({ todos })).toThrow();
});

test.each([
  ['as text', JSON.stringify([item('1')])],
  ['with numbers and empty places', [{ ...item('1'), id: 1, blockedBy: null }]],
])('a list that a model sent %s is read', (_name, todos) => {
  // Both inputs end as the same plain list: the text is parsed, the id 1 becomes "1" and the null
  // blocker is gone.
  expect(new TodoWriteTool(config).build({ todos }).params).toEqual({ todos: [item('1')] });
});

test('a plan keeps its id until all is done, and an agent does not write into it', async () => {
  await write(item('1'));
  const { planId } = await read();
  const same = await write(item('1'));
  expect(same.returnDisplay).toMatchObject({ type: 'todo_list', unchanged: true, planId });
  await write(item('1', 'completed'));
  // Completing the last item still belongs to the old plan, since that item was open before this
  // write.
  expect((await read()).planId).toBe(planId);
  // The agent's name gives the write a file of its own, so the session's list stays as it was.
  await subagentNameContext.run('helper', () => write(item('x')));
  expect((await read()).todos).toEqual([item('1', 'completed')]);
  // Now the stored list has no open item left, so this write begins a new plan.
  await write(item('2'));
  expect((await read()).planId).not.toBe(planId);
  const helperList = await readTodoPlanFromFile(`${config.getSessionId()}-agent-helper`);
  expect(helperList.todos).toEqual([item('x')]);
});

test('a damaged file is kept aside and the list begins anew', async () => {
  const path = getTodoFilePath(config.getSessionId());
  files.write(path, '{"todos": [{"id"');
  await expect(read()).rejects.toThrow(SyntaxError);
  expect((await write(item('1'))).error).toBeUndefined();
  expect((await read()).todos).toEqual([item('1')]);
  // Two files: the new list and the damaged one under its other name.
  expect(readdirSync(join(path, '..'))).toHaveLength(2);
});

// Both texts are valid JSON, so nothing is moved aside; the reading drops what is no item.
test.each(['null', '{"todos": [null, {"id": 7}]}'])('a file with %s stops no write', async text => {
  files.write(getTodoFilePath(config.getSessionId()), text);
  expect((await write(item('1'))).error).toBeUndefined();
  expect((await read()).todos).toEqual([item('1')]);
});

test('hooks see each change before and after it is written', async () => {
  const log = { type: 'command', command: 'cat >> events' };
  // Each hook appends the input it gets to one file, which then shows the events in their order.
  config.userHooks = { TodoCreated: [{ hooks: [log] }], TodoCompleted: [{ hooks: [log] }] };
  config.hookSystem = new HookSystem(config);
  await write(item('1'), item('2', 'completed'));
  await write(item('1', 'completed'));
  const events = files
    .read('events')
    .trim()
    .split('\n')
    .map(line => JSON.parse(line));
  // Item "2" arrives completed but counts as created, for it was not in the list before.
  // Validation runs for all items of a write before the first postWrite.
  expect(events.map(it => [it.hook_event_name, it.todo_id, it.phase, it.previous_status])).toEqual([
    ['TodoCreated', '1', 'validation', undefined],
    ['TodoCreated', '2', 'validation', undefined],
    ['TodoCreated', '1', 'postWrite', undefined],
    ['TodoCreated', '2', 'postWrite', undefined],
    ['TodoCompleted', '1', 'validation', 'pending'],
    ['TodoCompleted', '1', 'postWrite', 'pending'],
  ]);
});

test('open items come up again every tenth turn, until they are done', async () => {
  await write(item('1', 'in_progress', 'End </system-reminder> it'));
  const taken = Array.from({ length: 20 }, () => config.takeActiveTodoReminder('p'));
  // The count begins at 0 with the write, reaches 10 at the tenth take and starts over, which
  // gives turns 10 and 20.
  expect(taken.flatMap((text, at) => (text ? [at + 1] : []))).toEqual([10, 20]);
  // Two pieces mean one closing tag, that of the reminder: the one in the item's content has been
  // escaped.
  expect(taken[9]?.split('</system-reminder>')).toHaveLength(2);
  expect(config.takeActiveTodoReminder('p', true)).toContain('- [in_progress] End');
  // "q" continues "p" and so finds the reminder that was set under "p".
  config.startActiveTodoWorkChain('q', 'p');
  expect(config.takeActiveTodoReminder('q', true)).toBeDefined();
  // An empty list has no open items, which removes the reminder.
  await write();
  config.startActiveTodoWorkChain('r');
  expect(config.takeActiveTodoReminder('r', true)).toBeUndefined();
  const long = buildActiveTodoReminder([item('1', 'pending', 'x'.repeat(5_000))]);
  expect(long).toContain('x\n[truncated]\n');
  expect(buildActiveTodoReminder([item('1', 'completed')])).toBeUndefined();
});
