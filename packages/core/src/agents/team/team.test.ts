/*
 * Checks how teams, members, inboxes, tasks and shutdown ledgers behave, for the most part on real
 * files below a test home. The helpers bind the calls to that home and to a team called `t`, then
 * the tests look at the results and at what is left on disk. Damage and foreign leaders are made
 * by writing files by hand, past the functions under test. Several tests start calls side by side
 * without waiting in between, since the order and the single winner are what they check.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { findDependencyCycle } from '../../tools/tasks/taskDependencies.ts';
import { formatLeaderDisplay } from './leaderInbox.ts';
import { assignTeammateColor, generateUniqueTeammateName, TEAMMATE_COLORS } from './memberNames.ts';
import { createTeam, endTeam } from './reclaimTeam.ts';
import { ShutdownLedgers } from './shutdownLedger.ts';
import { consumeUnread, getInboxPath, readInbox, writeMessage } from './teamInbox.ts';
import {
  changeTask,
  claimTask,
  createTask,
  deleteTask,
  findTask,
  getNextTaskId,
  linkTasks,
  listTasks,
  TaskOwnershipError,
  unassignTeammateTasks,
  unblockDependents,
} from './teamTasks.ts';

const home = useTestHome();
const inHome = (...names: string[]) => join(home.home, '.tarn', ...names);
const create = (name: string) => createTeam(name, { leadAgentId: 'leader@1' });
/**
 * In a fresh team the ids count up from 1, so a test can name a task by its place: the second one
 * added is `2`.
 */
const add = (subject: string, blockedBy: string[] = []) =>
  createTask('t', { subject, description: 'x', blockedBy });

// Names are cleaned before they are compared. `!?` has nothing left after that, ` Leader ` loses
// its spaces and capital and meets the reserved name, and `ANNA` meets `anna`.
test.each([
  ['!?', 'sanitizes to an empty string'],
  [' Leader ', 'is reserved for the team leader'],
  ['ANNA', 'already exists in this team (existing: anna)'],
])('no teammate can be called "%s"', (name, reason) => {
  const anna = { name: 'anna', agentId: 'anna@1', joinedAt: 0 };
  expect(() => generateUniqueTeammateName(name, [anna])).toThrow(reason);
  expect(generateUniqueTeammateName('Jürgen K.', [anna])).toBe('jurgen-k');
});

test('when all colours are taken, they begin anew', () => {
  // One member for each colour. With two taken the third is given; with all taken the choice goes
  // back to the first.
  const members = TEAMMATE_COLORS.map(color => ({ name: '', agentId: '', joinedAt: 0, color }));
  expect(assignTeammateColor(members.slice(0, 2))).toBe(TEAMMATE_COLORS[2]);
  expect(assignTeammateColor(members)).toBe(TEAMMATE_COLORS[0]);
});

test('a name belongs to one team of all sessions, whoever asks at the same time', async () => {
  // All ten calls are under way before the first can finish, so a check followed by a separate
  // write would let several through.
  const results = await Promise.allSettled(Array.from({ length: 10 }, () => create('t')));
  expect(results.filter(({ status }) => status === 'fulfilled')).toHaveLength(1);
  // The task shows that a refused creation leaves the files of the running team alone.
  await add('kept');
  await expect(create('t')).rejects.toThrow('its leader is still at work');
  expect(await listTasks('t')).toHaveLength(1);
  await endTeam('t');
  // The parent folders must be empty, so nothing may stay beside the team's own folder either.
  expect(readdirSync(inHome('teams'))).toEqual([]);
  expect(readdirSync(inHome('tasks'))).toEqual([]);
});

// Linux gives no process id above 2 ** 22, so 4194305 belongs to nobody. The parent process surely
// lives while the test runs: with a start token that isn't its own it counts as a stranger,
// without one as the leader. An id of 0 tells of no leader at all, and then the name stays taken.
test.each([
  ['of a dead leader', { leadPid: 2 ** 22 + 1 }, true],
  ['of another process that has got its id', { leadPid: process.ppid, leadStart: 'x:1' }, true],
  ['of a living leader', { leadPid: process.ppid }, false],
  ['without a leader', { leadPid: 0 }, false],
])('a team %s gives its name free: %s', async (_name, leader, isFree) => {
  home.write(inHome('teams', 't', 'team.json'), leader);
  // Tells whether creation has cleared the old tasks: the file is gone when the name was free, and
  // still there when it was refused.
  home.write(inHome('tasks', 't', '1.json'), {});
  const created = await create('t').then(
    () => true,
    () => false,
  );
  expect(created).toBe(isFree);
  expect(existsSync(inHome('tasks', 't', '1.json'))).toBe(!isFree);
  if (created) await endTeam('t');
});

test.each(['../..', 'a/b', '.', 'A', ''])('"%s" is no name, and nothing is removed', async name => {
  // From the folder `teams`, `../..` leads to the folder that holds `.tarn`. If such a name got as
  // far as the removal, this file would go with it.
  home.write(inHome('settings.json'), {});
  await expect(create(name)).rejects.toThrow();
  await expect(endTeam(name)).rejects.toThrow();
  expect(existsSync(inHome('settings.json'))).toBe(true);
});

test('each message is taken once, and a damaged inbox is put aside', async () => {
  await create('t');
  const write = (type: 'message' | 'report', text: string) =>
    writeMessage('t', 'leader', { from: 'anna', type, text });
  // The three writes wait in one queue for the same path, in the order of the calls. That is why
  // `a` must come before `c` below.
  await Promise.all([write('message', 'a'), write('report', 'b'), write('message', 'c')]);
  const read = async (type?: 'report') =>
    (await consumeUnread('t', 'leader', type)).map(({ text }) => text);
  // Taking one type leaves the others unread for the next call.
  expect(await read('report')).toEqual(['b']);
  expect(await read()).toEqual(['a', 'c']);
  expect(await read()).toEqual([]);
  const path = getInboxPath('t', 'leader');
  // The next write drops a message only if it is read and older than the retention time. The first
  // copy goes, the unread one stays despite its age, and the one dated `?` stays because a
  // comparison with NaN is false. The `old` expected below is that last one.
  const old = { from: 'x', text: 'old', timestamp: '2001-01-01', read: true };
  home.write(path, [old, { ...old, text: 'unread', read: false }, { ...old, timestamp: '?' }]);
  await write('message', 'new');
  expect((await readInbox('t', 'leader')).map(({ text }) => text)).toEqual([
    'unread',
    'old',
    'new',
  ]);
  // Text that can't be parsed makes the writer rename the file and begin with an empty list, so
  // `after` stands alone.
  home.write(path, '{');
  await write('message', 'after');
  expect(await read()).toEqual(['after']);
  expect(readdirSync(join(path, '..')).filter(name => name.includes('corrupt'))).toHaveLength(1);
  await endTeam('t');
});

test('a task is claimed once, and a member has one at a time', async () => {
  await create('t');
  await add('one');
  await add('two');
  const claim = (id: string, agentId: string) =>
    claimTask('t', id, agentId, { checkAgentBusy: true, ownerName: agentId.split('@')[0]! });
  // Anna gets 1, so Ben is too late for it. Her claim of 2 fails because she now has a task, which
  // leaves 2 to Ben.
  const claims = await Promise.all([
    claim('1', 'anna@1'),
    claim('1', 'ben@1'),
    claim('2', 'anna@1'),
    claim('2', 'ben@1'),
  ]);
  expect(claims.map(task => task?.owner)).toEqual(['anna', undefined, undefined, 'ben']);
  expect(await unassignTeammateTasks('t', 'anna@1')).toBe(1);
  // The task is as it was before the claim. `toEqual` passes over keys that are undefined, so it
  // doesn't matter whether `owner` is absent or undefined.
  expect(await findTask('t', '1')).toEqual({
    id: '1',
    subject: 'one',
    description: 'x',
    status: 'pending',
    blocks: [],
    blockedBy: [],
  });
  await endTeam('t');
});

test('a damaged task does not hide the others', async () => {
  await create('t');
  await add('sound');
  // One file breaks off in the middle of its JSON; the next is valid JSON but lacks fields that a
  // task has.
  home.write(inHome('tasks', 't', '2.json'), '{"id":"2","sub');
  home.write(inHome('tasks', 't', '3.json'), { id: '3', subject: 'x', status: 'pending' });
  expect((await listTasks('t')).map(({ subject }) => subject)).toEqual(['sound']);
  // Ids follow from file names, so getting `2` means that neither damaged file stands under its
  // old name any more.
  expect((await add('next')).id).toBe('2');
});

test('what a deleted or completed task held back is free', async () => {
  await create('t');
  await add('1');
  await add('2', ['1']);
  await add('3', ['2']);
  // The owner is stored with an agent id here, yet the plain name `anna` is enough to delete the
  // task, and `ben` is refused.
  await changeTask('t', '2', task => ({ ...task, owner: 'anna@x' }));
  await expect(deleteTask('t', '2', 'ben')).rejects.toThrow(TaskOwnershipError);
  expect(await deleteTask('t', '2', 'anna')).toBe(true);
  // Task 2 stood between 1 and 3. Its deletion has to clean both ends: the `blocks` of 1 and the
  // `blockedBy` of 3.
  expect((await listTasks('t')).map(({ blocks, blockedBy }) => [blocks, blockedBy])).toEqual([
    [[], []],
    [[], []],
  ]);
  await linkTasks('t', '1', '3');
  expect((await findTask('t', '3'))?.blockedBy).toEqual(['1']);
  const done = await changeTask('t', '1', task => ({ ...task, status: 'completed' }));
  await unblockDependents('t', '1', done?.blocks ?? []);
  expect((await findTask('t', '3'))?.blockedBy).toEqual([]);
  // Nobody would ever free a task that waits for one that is done.
  await linkTasks('t', '1', '3');
  expect((await findTask('t', '3'))?.blockedBy).toEqual([]);
  // Even an empty file keeps its number taken. The numbers are compared as numbers, since as text
  // `3` would come after `10`, and `notes.txt` doesn't count.
  home.write(inHome('tasks', 't', '10.json'), '');
  home.write(inHome('tasks', 't', 'notes.txt'), '');
  expect(await getNextTaskId(inHome('tasks', 't'))).toBe('11');
  await endTeam('t');
});

// Task 1 blocks 2, and 2 blocks 3. If 3 also blocked 1, the chain would run 3, 1, 2, 3. That 1
// blocks 3 directly is only a shortcut and closes no circle. A task that blocks itself is the
// shortest one.
test.each([
  ['3', { addBlocks: ['1'], addBlockedBy: [] }, ['3', '1', '2', '3']],
  ['1', { addBlocks: ['3'], addBlockedBy: [] }, undefined],
  ['3', { addBlocks: [], addBlockedBy: ['3'] }, ['3', '3']],
])('task %s with %j waits for itself by way of %j', async (id, dependencies, cycle) => {
  await create('t');
  await add('1');
  await add('2', ['1']);
  await add('3', ['2']);
  expect(await findDependencyCycle('t', id, dependencies)).toEqual(cycle);
  await endTeam('t');
});

test('a request to end is answered once', async () => {
  const ledgers = new ShutdownLedgers();
  expect(ledgers.reserveShutdownResponse('anna')).toBeUndefined();
  await ledgers.request('anna', async () => {});
  ledgers.markShutdownRequested('anna');
  // Two answers may be reserved for one request. The first to settle counts, but the shutdown
  // stays pending until the second has settled too, with false.
  const first = ledgers.reserveShutdownResponse('anna')!;
  const second = ledgers.reserveShutdownResponse('anna')!;
  expect(ledgers.settleShutdownResponse('anna', first, true)).toBe(true);
  expect(ledgers.hasShutdownWork('anna')).toBe(true);
  expect(ledgers.settleShutdownResponse('anna', second, true)).toBe(false);
  expect(ledgers.hasShutdownWork('anna')).toBe(false);
  // When the request can't be delivered it is taken back, or Ben would count as ending without
  // knowing of it.
  await expect(ledgers.request('ben', () => Promise.reject(new Error('full')))).rejects.toThrow();
  expect(ledgers.hasShutdownWork('ben')).toBe(false);
});

// A summary is shown only when there is a single message. Otherwise the senders are named, each
// once, however often they wrote.
test.each([
  [[{ from: 'a', summary: 'done' }], '**a**: done'],
  [[{ from: 'a' }], '**a** reported back'],
  [[{ from: 'a', summary: 'x' }, { from: 'b' }, { from: 'a' }], '**a**, **b** reported back'],
  [[], 'Teammate reported back'],
])('%j reads as %s', (messages, text) => {
  expect(formatLeaderDisplay(messages)).toBe(text);
});
