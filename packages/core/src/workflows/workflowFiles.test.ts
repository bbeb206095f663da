/*
 * Checks against real files how workflow scripts, snapshots and journals are saved, found and
 * cleared away, and which links are followed. Two further tests cover the claim that keeps others
 * off a run and the keys by which a resumed run finds earlier answers. The file tests work in the
 * folders that Storage derives from the project of the test home, so what one call writes is what
 * the next one finds or refuses. The order of the steps within a test therefore matters.
 */
import { lstatSync, readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Storage } from '../config/storage/storage.ts';
import { getWorkflowTaskMutationKey, tryWithWorkflowTaskMutation } from './mutationClaims.ts';
import type { WorkflowRunEntry } from './runEntry.ts';
import { buildReplay, CallKeys } from './runJournal.ts';
import {
  deleteWorkflowSnapshot,
  listWorkflowSnapshots,
  writeWorkflowSnapshot,
} from './runSnapshots.ts';
import {
  listSavedWorkflows,
  persistInlineWorkflowScript,
  readWorkflowFileSecurely,
  resolveSavedWorkflowNameForPath,
  saveWorkflowScript,
} from './scriptFiles.ts';

const home = useTestHome();

/**
 * One Storage serves all calls of a host; the functions under test need nothing else of the
 * config.
 */
function createHost() {
  const storage = new Storage(home.project);
  return { getStorage: () => storage };
}

test('saved workflows come from project and user, and only the links of the user lead elsewhere', async () => {
  const host = createHost();
  const save = (name: string, scope: 'project' | 'user', overwrite = false) =>
    saveWorkflowScript(host, { name, scope, script: `// ${scope}`, overwrite });
  // Each scope has its own folder, so the same name can be saved once in both. The third save
  // meets the file of the second and, without overwrite, leaves it alone.
  expect((await save('both', 'user')).status).toBe('saved');
  expect((await save('both', 'project')).status).toBe('saved');
  expect((await save('both', 'project')).status).toBe('exists');
  expect((await save('../x', 'user')).status).toBe('invalid-name');
  const folder = host.getStorage().getProjectWorkflowsDir();
  const outside = join(home.project, '../outside.js');
  home.write(outside, 'mine');
  // A cloned project may bring such a thing.
  symlinkSync(outside, join(folder, 'trap.js'));
  const linked = join(Storage.getUserWorkflowsDir(), 'linked.js');
  symlinkSync(outside, linked);
  // Neither file may turn up in the list below: one has the wrong extension, the other a name with
  // a space.
  home.write(join(folder, 'notes.txt'), '');
  home.write(join(folder, 'no name.js'), '');
  // A link counts as an existing file. With overwrite the save must fail, because writing through
  // the link would change the file outside the project.
  expect((await save('trap', 'project')).status).toBe('exists');
  await expect(save('trap', 'project', true)).rejects.toThrow('symbolic link');
  expect(home.read('../outside.js')).toBe('mine');
  // Of the two scripts called "both" just that of the project is listed, and "trap" is left out
  // although its target can be read.
  expect(await listSavedWorkflows(host)).toEqual([
    { name: 'both', source: 'project', scriptPath: join(folder, 'both.js') },
    { name: 'linked', source: 'user', scriptPath: linked },
  ]);
  expect(await readWorkflowFileSecurely(linked, host)).toBe('mine');
  // The name comes from the link, not from its target, which is called outside.js.
  expect(await resolveSavedWorkflowNameForPath(linked, host)).toBe('linked');
  expect(await readWorkflowFileSecurely(join(folder, 'both.js'), host)).toBe('// project');
  expect(await resolveSavedWorkflowNameForPath(join(folder, 'both.js'), host)).toBe('both');
  // The target is the same as that of "linked", which could be read; what differs is that this
  // link lies in the project.
  await expect(readWorkflowFileSecurely(join(folder, 'trap.js'), host)).rejects.toThrow(
    /outside the workflow script roots \(checked: .*trap\.js'\.$/,
  );
});

/**
 * A finished run with the least it needs. The null key in perPhaseTokens stands for tokens used
 * outside a phase, and shows below how a Map is stored.
 */
function createEntry(runId: string, startTime: number): WorkflowRunEntry {
  return {
    runId,
    description: '',
    startMode: 'fresh',
    meta: null,
    status: 'completed',
    script: 'x',
    currentPhase: null,
    currentPhaseVisitId: null,
    phases: ['A'],
    phaseVisits: [],
    dispatches: [],
    agentsDispatched: 0,
    agentsCompleted: 0,
    agentsRespawned: 0,
    recentLogs: [],
    events: [],
    tokensSpent: 0,
    tokenBudgetTotal: null,
    perPhaseTokens: new Map([[null, 3]]),
    pendingApprovals: [],
    resumeInBackground: false,
    startTime,
    notified: true,
    abortController: new AbortController(),
  };
}

test('old runs go with all that they have left, and damaged files harm nobody', async () => {
  const host = createHost();
  const storage = host.getStorage();
  // Hexadecimal with four digits: 10 gives wf_000a and 100 gives wf_0064.
  const id = (index: number) => `wf_${index.toString(16).padStart(4, '0')}`;
  // One run more than the 100 that are kept, so the last round has to push an old one out.
  for (let index = 0; index < 101; index++) {
    await persistInlineWorkflowScript(host, id(index), 'x');
    home.write(storage.getWorkflowRunJournalPath(id(index)), '{}');
    expect(await writeWorkflowSnapshot(host, createEntry(id(index), index))).toBe(true);
  }
  const runs = storage.getWorkflowRunsDir();
  const copies = join(storage.getGeneratedWorkflowsDir(), 'inline');
  expect(readdirSync(copies)).toHaveLength(100);
  // That is 100 snapshots and 100 journals: the journal went together with its snapshot, as did
  // the copy of the script counted above.
  expect(readdirSync(runs)).toHaveLength(200);
  // The first file is cut off and no valid JSON; the second can be parsed but lacks nearly all
  // fields of a run. Neither may make the listing fail or appear in it.
  home.write(join(runs, 'a.json'), '{"runId": "wf_1"');
  home.write(join(runs, 'b.json'), '{"runId": "wf_1"}');
  const [newest, ...others] = await listWorkflowSnapshots(host);
  // JSON knows no Map, so the snapshot holds its entries as pairs.
  expect(newest).toMatchObject({ runId: id(100), perPhaseTokens: [[null, 3]] });
  expect(others).toHaveLength(99);
  // The mask drops the bits for the file type; what remains lets nobody but the owner read and
  // write.
  expect(lstatSync(join(copies, `${id(100)}.js`)).mode & 0o777).toBe(0o600);
  expect(await deleteWorkflowSnapshot(host, '../x')).toBe(false);
  // A run that has not ended gets no snapshot.
  const active = { ...createEntry('wf_1', 0), status: 'running' as const };
  expect(await writeWorkflowSnapshot(host, active)).toBe(false);
});

test('who changes a run keeps others off it, but not himself', async () => {
  const key = getWorkflowTaskMutationKey(createHost(), 'wf_1');
  const inner = () => tryWithWorkflowTaskMutation(key, async () => 'in');
  // The outer call holds the claim for 20 ms and then asks for it again. As a timer lies between,
  // the holder must be recognised across asynchronous steps, not by the call stack.
  const outer = tryWithWorkflowTaskMutation(key, async () => {
    await new Promise(resolve => setTimeout(resolve, 20));
    return await inner();
  });
  // This call starts while the outer one is waiting, and is refused at once instead of being
  // queued.
  expect(await inner()).toEqual({ acquired: false });
  expect(await outer).toEqual({ acquired: true, value: { acquired: true, value: 'in' } });
  expect((await inner()).acquired).toBe(true);
});

test('a call is found again by its prompt and what changes its answer', () => {
  // Each list gets a fresh CallKeys, so that keys of different lists can be compared as if they
  // came from two runs.
  const keys = (calls: ReadonlyArray<[prompt: string, options?: object]>) => {
    const found = new CallKeys();
    return calls.map(([prompt, options = {}]) => found.next({ prompt, options: { ...options } }));
  };
  const [plain, labelled, again] = keys([['a'], ['a', { label: 'x', stallMs: 1 }], ['a']]);
  // The first and the third call are equal, yet get different keys: repeated calls are told apart
  // by their order.
  expect(new Set([plain, labelled, again]).size).toBe(3);
  // Label and stall time do not count. The labelled call above differed from the plain one just by
  // coming second; as the first of its list it gets the same key.
  expect(keys([['a', { label: 'y' }]])).toEqual([plain]);
  // The order of properties must not matter, also in nested objects, while a schema or a model
  // makes another call of it.
  const [one, other, third] = [
    { schema: { a: 1, b: { c: 1, d: 2 } } },
    { schema: { b: { d: 2, c: 1 }, a: 1 } },
    { model: 'm' },
  ].map(options => keys([['a', options]])[0]);
  expect([one === other, one === plain, third === plain]).toEqual([true, false, false]);

  // For "a" the later result outweighs the earlier failure; "b" ends with its failure and has no
  // result to replay.
  const { results, failed } = buildReplay([
    ...['started', 'failed', 'started', 'result'].map(type => ({ type, key: 'a', value: 1 })),
    ...['started', 'failed'].map(type => ({ type, key: 'b' })),
  ]);
  expect([[...results], [...failed]]).toEqual([[['a', 1]], ['b']]);
});
