/*
 * Runs the file history against real files in a temporary folder, with the project in `work` and
 * the backups below `home`. A test announces an edit, writes the file, goes back to a prompt and
 * compares what is then on disk. What the service reports is serialized into `recorded`, from
 * which a second service can be filled as a later process would be. `rewindCount` is raised by
 * hand where the conversation, and not just the files, is meant to go back.
 */
import {
  chmodSync,
  chownSync,
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getBackupFolder } from './backups.ts';
import { FileHistoryService } from './fileHistoryService.ts';
import {
  collectBackups,
  deserializeSnapshots,
  type FileHistorySnapshot,
  MAX_SNAPSHOTS,
  type SerializedSnapshot,
  SessionFileHistoryAccumulator,
  serializeSnapshot,
} from './snapshots.ts';

let folder: string;
let history: FileHistoryService;
let recorded: SerializedSnapshot[];
/** How often the conversation went back. */
let rewindCount: number;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'history-'));
  vi.stubEnv('TARN_HOME', join(folder, 'home'));
  mkdirSync(at('.'));
  recorded = [];
  rewindCount = 0;
  history = createHistory();
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test('every prompt can be undone, also for files that later ones were the first to touch', async () => {
  write('old.txt', 'zero');
  write('late.txt', 'untouched');
  write('doomed.txt', 'here');
  chmodSync(at('old.txt'), 0o750);

  await history.makeSnapshot('p1');
  await change('old.txt', 'one');
  await change('deep/new.txt', 'created');
  await history.makeSnapshot('p2');
  await change('old.txt', 'two');
  await change('old.txt', 'two and a half');
  await change('late.txt', 'touched');
  await history.trackEdit(at('doomed.txt'));
  rmSync(at('doomed.txt'));

  // Counts what has happened since p2: old.txt and late.txt each have one line replaced, which
  // gives 2 insertions and 2 deletions, and the removed doomed.txt adds the third deletion.
  expect(await history.getRewindStats('p2')).toMatchObject({ insertions: 2, deletions: 3 });
  await history.makeSnapshot('p3');
  // The user goes on by himself, in a file that the last prompt has left alone.
  write('late.txt', 'mine');
  // Against p1 all four files differ. Against p2 deep/new.txt is unchanged, which leaves three,
  // and against p3 there is just the user's own edit of late.txt.
  expect([...(await history.countChangedSince())]).toEqual([
    ['p1', 4],
    ['p2', 3],
    ['p3', 1],
  ]);
  const second = await history.rewind('p2', { truncateHistory: false });
  expect(second.filesFailed).toEqual([]);
  expect(second.filesChanged.toSorted()).toEqual(['doomed.txt', 'late.txt', 'old.txt'].map(at));
  expect(readAll()).toEqual({
    'old.txt': 'one',
    'late.txt': 'untouched',
    'doomed.txt': 'here',
    'deep/new.txt': 'created',
  });

  // Without `truncateHistory: false` the later prompts are dropped, so p2 can't be found
  // afterwards. deep/new.txt did not exist at p1 and has to vanish.
  await history.rewind('p1');
  expect(readAll()).toEqual({ 'old.txt': 'zero', 'late.txt': 'untouched', 'doomed.txt': 'here' });
  // A restored file is a fresh copy renamed into place, so its mode has to be taken over from the
  // backup.
  expect(statSync(at('old.txt')).mode & 0o777).toBe(0o750);
  await expect(history.rewind('p2')).rejects.toThrow('The selected snapshot was not found');
});

test.runIf(process.getuid?.() === 0)('files go back to their owner too', async () => {
  // One file is still there at the rewind and one is gone, so for the second the owner can come
  // from the backup alone. Giving files to another user takes root.
  for (const name of ['changed.txt', 'removed.txt']) {
    write(name, 'zero');
    chownSync(at(name), 1234, 1234);
  }
  await history.makeSnapshot('p1');
  await change('changed.txt', 'one');
  await history.trackEdit(at('removed.txt'));
  rmSync(at('removed.txt'));
  await history.rewind('p1');
  for (const name of ['changed.txt', 'removed.txt']) expect(statSync(at(name)).uid).toBe(1234);
});

// Nothing is protected from root.
test.skipIf(process.getuid?.() === 0)(
  'a folder that takes no new files is no obstacle',
  async () => {
    write('sub/a.txt', 'zero');
    // No temporary file can be created beside a.txt now, so the restore has to fall back to
    // writing into the file itself, which is still writable.
    chmodSync(at('sub'), 0o555);
    await history.makeSnapshot('p1');
    await change('sub/a.txt', 'one');
    const result = await history.rewind('p1');
    // Set back before the expectations, so that `afterEach` can delete the folder even if one of
    // them fails.
    chmodSync(at('sub'), 0o755);
    expect(result).toEqual({ filesChanged: [at('sub/a.txt')], filesFailed: [] });
    expect(read('sub/a.txt')).toBe('zero');
  },
);

test('a later process takes back what an earlier one recorded', async () => {
  write('a.txt', 'zero');
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  const later = createHistory();
  later.restoreFromSnapshots(restoreRecorded());
  await later.validateRestoredSnapshots();
  await later.rewind('p1');
  expect(read('a.txt')).toBe('zero');
});

test('a lost backup fails its file only, and keeps the history for another try', async () => {
  write('lost.txt', 'zero');
  write('kept.txt', 'zero');
  await history.makeSnapshot('p1');
  await change('lost.txt', 'one');
  // Read before kept.txt is changed, while the copy of lost.txt is the one file in the folder.
  const [backup = ''] = readdirSync(getBackupFolder('session'));
  await change('kept.txt', 'one');
  await history.makeSnapshot('p2');
  renameSync(join(getBackupFolder('session'), backup), at('aside'));

  const failed = { filesChanged: [at('kept.txt')], filesFailed: [at('lost.txt')] };
  expect(await history.rewind('p1')).toEqual(failed);
  renameSync(at('aside'), join(getBackupFolder('session'), backup));
  // The failed attempt must not have cut off the history. kept.txt is already as it was at p1, so
  // the second try names lost.txt alone.
  expect(await history.rewind('p1')).toEqual({ filesChanged: [at('lost.txt')], filesFailed: [] });

  const later = createHistory();
  later.restoreFromSnapshots(restoreRecorded());
  rmSync(join(getBackupFolder('session'), backup));
  await later.validateRestoredSnapshots();
  // lost.txt holds `zero` again by now, but without its backup that can't be confirmed, so it has
  // to be reported as failed.
  expect((await later.rewind('p1')).filesFailed).toEqual([at('lost.txt')]);
});

test('a session that changes twice as many files records twice as much', async () => {
  const sizes = [];
  for (let prompt = 0; prompt < 40; prompt++) {
    await history.makeSnapshot(`p${prompt}`);
    for (const name of ['a', 'b', 'c']) await change(`${prompt}/${name}`, 'new');
    sizes.push(JSON.stringify(recorded).length);
  }
  // After 40 prompts 120 files were changed, after 20 it was 60, so the size should about double.
  // If each snapshot listed all files so far, it would grow to nearly four times as much (2460
  // entries against 630).
  expect(sizes[39]! / sizes[19]!).toBeLessThan(2.1);

  const start = JSON.stringify(recorded).length;
  for (let file = 0; file < 200; file++) {
    await change(`many/${file}`, 'new');
    if (file === 99) sizes.push(JSON.stringify(recorded).length - start);
  }
  // The same within one prompt: the growth for 200 files is compared with that for the first 100.
  // If each addition repeated the ones before it, the ratio would be close to four.
  expect((JSON.stringify(recorded).length - start) / sizes.at(-1)!).toBeLessThan(2.1);
});

test('what changed long ago is known to a later process, at the oldest prompt and the newest', async () => {
  write('old.txt', 'zero');
  // Five prompts more than are kept, so p5 is the oldest one left. old.txt was changed in p0
  // alone, yet its state `one` has to be known at p5 as well.
  for (let prompt = 0; prompt < MAX_SNAPSHOTS + 5; prompt++) {
    await history.makeSnapshot(`p${prompt}`);
    if (prompt === 0) await change('old.txt', 'one');
    await change('busy.txt', `${prompt}`);
  }
  write('old.txt', 'by hand');
  const accumulator = new SessionFileHistoryAccumulator();
  for (const snapshot of recorded) {
    const systemPayload = { snapshots: [snapshot] };
    accumulator.add({ type: 'system', subtype: 'file_history_snapshot', systemPayload });
  }
  const later = createHistory();
  later.restoreFromSnapshots(accumulator.finish() ?? []);
  // The newest prompt comes first, because going back to p5 drops the later ones. busy.txt was
  // written after each snapshot, so at p5 it still held `4`.
  for (const prompt of [MAX_SNAPSHOTS + 4, 5]) {
    write('old.txt', 'by hand');
    await later.rewind(`p${prompt}`);
    expect(readAll()).toEqual({ 'old.txt': 'one', 'busy.txt': `${prompt - 1}` });
  }
});

test('an older transcript, with every file in each snapshot, is taken up', async () => {
  write('a.txt', 'zero');
  write('b.txt', 'zero');
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  await history.makeSnapshot('p2');
  await change('b.txt', 'two');
  await history.makeSnapshot('p3');
  const snapshots = restoreRecorded();
  // Builds the older form: each snapshot carries the merged backups of itself and all before it,
  // instead of just its own.
  const older = snapshots.map((snapshot, index) => ({
    ...snapshot,
    trackedFileBackups: collectBackups(snapshots.slice(0, index + 1)),
  }));
  history = createHistory();
  history.restoreFromSnapshots(older);
  await history.makeSnapshot('p4');
  await change('a.txt', 'four');
  const states = [];
  // From the newest to the oldest, since each rewind drops the prompts after its target. b.txt was
  // first touched after p2, so it is `two` at p3 and `zero` at p2.
  for (const prompt of ['p4', 'p3', 'p2', 'p1']) {
    await history.rewind(prompt);
    states.push([read('a.txt'), read('b.txt')]);
  }
  expect(states).toEqual([
    ['one', 'two'],
    ['one', 'two'],
    ['one', 'zero'],
    ['zero', 'zero'],
  ]);
});

test.each([
  ['the files', ['p1', 'p2', 'p3', 'p4']],
  ['the conversation', ['p1', 'p4']],
])('a later process knows how the files were after %s went back', async (what, stillThere) => {
  write('a.txt', 'zero');
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  await history.makeSnapshot('p2');
  // Only the conversation goes back here and a.txt stays at `one`. The transcript of the later
  // process then lacks p2, so p4 itself has to say how a.txt was.
  if (what === 'the conversation') rewindCount++;
  else {
    await change('a.txt', 'two');
    await history.makeSnapshot('p3');
    // The files go back while p3 stays in the transcript with a.txt at `two`. p4 has to record
    // `one` again, or the later process would take over the state of p3.
    await history.rewind('p2');
  }
  await history.makeSnapshot('p4');
  write('a.txt', 'four');

  const later = createHistory();
  later.restoreFromSnapshots(restoreRecorded().filter(it => stillThere.includes(it.promptId)));
  await later.rewind('p4');
  expect(read('a.txt')).toBe('one');
});

test('edits side by side keep the first state', async () => {
  write('a.txt', 'x'.repeat(5_000_000));
  await history.makeSnapshot('p1');
  // The second call begins while the first may still be copying; the five million bytes make that
  // overlap likely. Were the second to take a copy of its own, it could catch `first edit`.
  const first = history.trackEdit(at('a.txt')).then(() => write('a.txt', 'first edit'));
  const second = history.trackEdit(at('a.txt'));
  await Promise.all([first, second]);
  await history.rewind('p1');
  expect(read('a.txt')).toHaveLength(5_000_000);
});

test('an edit waits for the snapshot that was begun before it', async () => {
  write('a.txt', 'zero');
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  // Deliberately not awaited. If the edit did not wait for it, p2 could find `two` in the file
  // instead of `one`.
  void history.makeSnapshot('p2');
  await change('a.txt', 'two');
  await history.rewind('p2');
  expect(read('a.txt')).toBe('one');
});

test('a file of the same size and an older time, moved over the tracked one, is a change', async () => {
  write('a.txt', 'zero');
  await history.makeSnapshot('p1');
  await history.trackEdit(at('a.txt'));
  // Both texts have four bytes and the new file gets a time near 1970, so neither the size nor a
  // newer time gives the change away. The contents have to be compared.
  write('other', 'ZERO');
  utimesSync(at('other'), 1, 1);
  renameSync(at('other'), at('a.txt'));
  await history.rewind('p1');
  expect(read('a.txt')).toBe('zero');
});

test('files that differ only in bytes which are no text are different', async () => {
  writeFileSync(at('a.bin'), Buffer.from([0x61, 0xff]));
  await history.makeSnapshot('p1');
  await history.trackEdit(at('a.bin'));
  // Neither 0xff nor 0xfe is valid in UTF-8. Decoded as text, both become the same replacement
  // character and the files would look equal.
  writeFileSync(at('a.bin'), Buffer.from([0x61, 0xfe]));
  await history.rewind('p1');
  expect(readFileSync(at('a.bin'))).toEqual(Buffer.from([0x61, 0xff]));
});

test('what a restore replaces is kept, and comes back with Undo', async () => {
  write('a.txt', 'zero');
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  await change('new.txt', 'made');
  write('a.txt', 'one, and lines of the user');
  await history.rewind('p1');
  expect(readAll()).toEqual({ 'a.txt': 'zero' });
  expect(history.countReplaced()).toBe(2);
  // The session was resumed meanwhile.
  history = createHistory();
  // The new service was given no snapshots, so what it knows of the replaced files has to come
  // from the disk.
  expect(history.countReplaced()).toBe(2);
  await history.undoRestore();
  expect(readAll()).toEqual({ 'a.txt': 'one, and lines of the user', 'new.txt': 'made' });
  // An undo is itself a restore that can be undone: the second one leads back to the state after
  // the rewind, in which new.txt is gone.
  await history.undoRestore();
  expect(readAll()).toEqual({ 'a.txt': 'zero' });
  // Only the copies of the last one are kept.
  const copies = readdirSync(getBackupFolder('session')).filter(name => name.includes('replaced'));
  expect(copies).toHaveLength(2);
});

test('what the user has written comes back after several steps back, too', async () => {
  write('a.txt', 'zero');
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  await history.makeSnapshot('p2');
  await change('a.txt', 'two');
  await change('new.txt', 'made');
  write('a.txt', 'two, and lines of the user');
  write('new.txt', 'made, and lines of the user');
  await history.rewind('p2');
  await history.rewind('p1');
  expect(readAll()).toEqual({ 'a.txt': 'zero' });
  // A single undo covers both rewinds. a.txt returns to what the user wrote before the first of
  // them, not to the `one` that lay there between the two.
  await history.undoRestore();
  const written = {
    'a.txt': 'two, and lines of the user',
    'new.txt': 'made, and lines of the user',
  };
  expect(readAll()).toEqual(written);
  // What was changed after a step back is newer than what lay there before it.
  await history.makeSnapshot('p3');
  await change('a.txt', 'three');
  await history.rewind('p1');
  // Written after a rewind and without an announced edit. The undo has to bring back this text,
  // not `three` or the user's older lines.
  write('a.txt', 'four');
  await history.rewind('p1');
  await history.undoRestore();
  expect(read('a.txt')).toBe('four');
});

test('each restore can be undone, whatever was changed and restored after it', async () => {
  write('a.txt', 'zero');
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  write('a.txt', 'one, and lines of the user');
  await history.rewind('p1');
  await history.makeSnapshot('p2');
  await change('a.txt', 'two');
  await history.rewind('p2');
  // The session was resumed meanwhile.
  history = createHistory();
  // The rewind to p2 is the latest restore, so the older list holds just the rewind to p1, which
  // had replaced the user's lines.
  const [older, ...others] = history.listOlderReplaced();
  expect(others).toEqual([]);
  await history.undoRestore(older);
  expect(read('a.txt')).toBe('one, and lines of the user');
  // Without an argument the latest restore is undone, which by now is the undo just above. It had
  // replaced `zero`, so that text returns.
  await history.undoRestore();
  expect(read('a.txt')).toBe('zero');
  expect(history.listOlderReplaced()).toHaveLength(1);
  await history.undoRestore(history.listOlderReplaced()[0]);
  expect(read('a.txt')).toBe('two');
});

test('a change is recorded before the file is touched', async () => {
  write('a.txt', 'zero');
  let isRecorded = false;
  history = new FileHistoryService('session', true, folder, async ({ isAddition }) => {
    // The delay makes sure that the flag is set only if `trackEdit` waits for the recording to
    // end. Otherwise it would return some 20 ms too early.
    await new Promise(resolve => setTimeout(resolve, 20));
    if (isAddition) isRecorded = true;
  });
  await history.makeSnapshot('p1');
  await history.trackEdit(at('a.txt'));
  expect(isRecorded).toBe(true);
});

test('a text that could not be brought back is kept for another try', async () => {
  write('sub/a.txt', 'zero');
  await history.makeSnapshot('p1');
  await change('sub/a.txt', 'one');
  write('sub/a.txt', 'of the user');
  await history.rewind('p1');
  renameSync(at('sub'), at('moved'));
  symlinkSync(at('moved'), at('sub'));
  // The link leads to the very folder that was moved, yet a path through a link is still refused.
  // The kept text must outlast this failure.
  expect((await history.undoRestore()).filesFailed).toEqual([at('sub/a.txt')]);
  // Removes the link alone; the folder it leads to stays and is moved back next.
  rmSync(at('sub'));
  renameSync(at('moved'), at('sub'));
  await history.undoRestore();
  expect(read('sub/a.txt')).toBe('of the user');
});

test('files outside of the project go back only when the user has agreed', async () => {
  const outside = join(folder, '.bashrc');
  writeFileSync(outside, 'of the user');
  write('a.txt', 'zero');
  await history.makeSnapshot('p1');
  await history.trackEdit(outside);
  writeFileSync(outside, 'changed');
  await change('a.txt', 'one');
  expect((await history.getRewindStats('p1')).filesOutside).toEqual([outside]);
  // The history is kept so that the same prompt can be chosen again with consent. Until then the
  // outside file is reported apart, neither as changed nor as failed.
  const result = await history.rewind('p1', { truncateHistory: false });
  expect(result).toEqual({
    filesChanged: [at('a.txt')],
    filesFailed: [],
    filesOutside: [outside],
  });
  expect(readFileSync(outside, 'utf8')).toBe('changed');
  await history.rewind('p1', { restoresOutside: true });
  expect(readFileSync(outside, 'utf8')).toBe('of the user');
});

test('nothing is written through a folder that has become a link', async () => {
  write('sub/a.txt', 'zero');
  await history.makeSnapshot('p1');
  await change('sub/a.txt', 'one');
  renameSync(at('sub'), at('moved'));
  mkdirSync(join(folder, 'elsewhere'));
  writeFileSync(join(folder, 'elsewhere/a.txt'), 'of the user');
  symlinkSync(join(folder, 'elsewhere'), at('sub'));
  // The path is the recorded one, but it now ends in the user's own file. Writing there would
  // overwrite something that was never tracked.
  expect((await history.rewind('p1')).filesFailed).toEqual([at('sub/a.txt')]);
  expect(readFileSync(join(folder, 'elsewhere/a.txt'), 'utf8')).toBe('of the user');
});

test('a file that could not be copied is named before and after, and never taken for restored', async () => {
  write('a.txt', 'zero');
  write('b.txt', 'zero');
  await history.makeSnapshot('p1');
  // In place of the folder for the copies.
  mkdirSync(dirname(getBackupFolder('session')), { recursive: true });
  // A plain file where the folder should be makes the copying fail.
  writeFileSync(getBackupFolder('session'), '');
  await change('a.txt', 'one');
  rmSync(getBackupFolder('session'));
  // Copies are possible again, but a.txt already holds `one`. A copy taken now would pass for its
  // state at p1, so the file has to remain marked as failed.
  await change('a.txt', 'two');
  await change('b.txt', 'one');
  expect((await history.getRewindStats('p1')).filesFailed).toEqual([at('a.txt')]);
  const later = createHistory();
  later.restoreFromSnapshots(restoreRecorded());
  // The later process has to learn of the failure from the recording. b.txt is restored by the
  // first service already.
  for (const service of [history, later]) {
    expect((await service.rewind('p1')).filesFailed).toEqual([at('a.txt')]);
  }
  expect(readAll()).toEqual({ 'a.txt': 'two', 'b.txt': 'zero' });
});

test('after a correction of the clock, a change is still one', async () => {
  write('a.txt', 'zero');
  await history.makeSnapshot('p1');
  await history.trackEdit(at('a.txt'));
  write('a.txt', 'ZERO');
  const [backup = ''] = readdirSync(getBackupFolder('session'));
  const later = Date.now() / 1_000 + 3_600;
  // Puts the backup an hour ahead of the clock (`utimes` takes seconds). The changed file has the
  // same size and looks older than its backup, so times must not be trusted.
  utimesSync(join(getBackupFolder('session'), backup), later, later);
  await history.rewind('p1');
  expect(read('a.txt')).toBe('zero');
});

test('a file that is changed under two names goes back to its first state', async () => {
  write('packages/one/a.txt', 'zero');
  mkdirSync(at('libraries'));
  symlinkSync(at('packages/one'), at('libraries/one'));
  await history.makeSnapshot('p1');
  await change('packages/one/a.txt', 'one');
  // This is the same file by another path, and it already holds `one`. A second entry for it could
  // restore that text over `zero`, hence one changed file is expected, under its real path.
  await change('libraries/one/a.txt', 'two');
  const { filesChanged } = await history.rewind('p1');
  expect(filesChanged).toEqual([at('packages/one/a.txt')]);
  expect(read('packages/one/a.txt')).toBe('zero');
});

test('so does one with two hard links', async () => {
  write('a.txt', 'zero');
  linkSync(at('a.txt'), at('b.txt'));
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  // b.txt already reads `one`, since both names share one file. Its first state has to come from
  // the backup taken through a.txt.
  await change('b.txt', 'two');
  await history.rewind('p1');
  expect([read('a.txt'), read('b.txt')]).toEqual(['zero', 'zero']);
});

test('a hard link that came later takes nothing to its other name', async () => {
  write('a.txt', 'zero');
  write('precious', 'precious');
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  rmSync(at('a.txt'));
  // a.txt now shares its content with `precious`. Writing into it would change both, so the
  // restore has to replace the name instead.
  linkSync(at('precious'), at('a.txt'));
  await history.rewind('p1');
  expect([read('a.txt'), read('precious')]).toEqual(['zero', 'precious']);
});

test('a link keeps leading to its file, and one that appeared later is not followed', async () => {
  write('file', 'zero');
  symlinkSync('file', at('link'));
  write('mine', 'mine');
  write('precious', 'precious');
  await history.makeSnapshot('p1');
  await change('link', 'one');
  await change('mine', 'changed');
  rmSync(at('mine'));
  symlinkSync('precious', at('mine'));
  await history.rewind('p1');
  expect(readAll()).toMatchObject({
    file: 'zero',
    link: 'zero',
    mine: 'mine',
    precious: 'precious',
  });
  // Shows that `link` is still a link: had the restore put a copy in its place, the new text would
  // not appear there.
  write('file', 'through the link');
  expect(read('link')).toBe('through the link');
});

test('unchanged files share a backup, and only backups nobody needs are deleted', async () => {
  write('a.txt', 'zero');
  write('b.txt', 'zero');
  // Leaves out the copies of replaced files, whose names go on after the version.
  const names = () =>
    readdirSync(getBackupFolder('session'))
      .filter(name => /@v\d+$/.test(name))
      .toSorted();
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  await history.trackEdit(at('b.txt'));
  const afterFirst = names();
  await history.makeSnapshot('p2');
  await history.makeSnapshot('p3');
  // Two copies from p1 and one of a.txt with `one` at p2. b.txt has not changed and p3 found
  // nothing new, so neither adds a copy.
  expect(names()).toHaveLength(3);
  await change('a.txt', 'two');
  await history.makeSnapshot('p4');
  expect(names()).toHaveLength(4);
  await history.rewind('p1');
  // Until the next prompt, the user can return to what he has taken back.
  expect(names()).toHaveLength(4);
  await history.makeSnapshot('p5');
  // The new prompt ends the way back to p2, p3 and p4, so their copies go. a.txt and b.txt are as
  // at p1 again and share its two backups.
  expect(names()).toEqual(afterFirst);
});

test('who returns to prompts that he has taken back can still restore their files', async () => {
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  await history.makeSnapshot('p2');
  await change('a.txt', 'two');
  await history.makeSnapshot('p3');
  await change('a.txt', 'three');
  await history.rewind('p2');
  rewindCount++;
  await history.undoRestore();
  // Takes up the snapshots that the rewind had left, so p3 can be chosen again although the
  // conversation has gone back and forth in between.
  await history.returnToLeftSnapshots();
  rewindCount++;
  await history.makeSnapshot('p4');
  await change('a.txt', 'four');
  const later = createHistory();
  later.restoreFromSnapshots(restoreRecorded());
  await later.validateRestoredSnapshots();
  for (const service of [history, later]) {
    await service.rewind('p3', { truncateHistory: false });
    expect(read('a.txt')).toBe('two');
    // Brings back `four`, so that the second service starts from the same files as the first.
    await service.undoRestore();
  }
});

test('a backup never takes the name of one that was deleted', async () => {
  await history.makeSnapshot('p1');
  await change('a.txt', 'one');
  await history.makeSnapshot('p2');
  const before = [...recorded];
  await history.rewind('p1');
  write('a.txt', 'other');
  // By now the copy of `one` from p2 has been deleted and one of `other` is made. If that took the
  // old name, the rewind to p2 below would restore `other` and report success.
  await history.makeSnapshot('p3');
  // A transcript that still knows the second prompt.
  const later = createHistory();
  later.restoreFromSnapshots(deserializeSnapshots(before));
  await later.validateRestoredSnapshots();
  expect((await later.rewind('p2')).filesFailed).toEqual([at('a.txt')]);
});

test('tells what changed in each turn', async () => {
  write('a.txt', 'a\nb\n');
  write('b.bin', 'old\0');
  await history.makeSnapshot('p1');
  await change('a.txt', 'a\nB\nc\n');
  await change('b.bin', 'new\0');
  await history.makeSnapshot('p2');
  await change('new.txt', '1\n2\n');
  // The same text again, so a.txt must not show up in the second turn although its edit was
  // announced.
  await change('a.txt', 'a\nB\nc\n');
  const [first, second] = await history.getTurnChanges();
  // In a.txt `b` gives way to `B` and `c`, hence 2 lines added and 1 removed. b.bin contains a
  // zero byte, so it counts as binary and has no line counts.
  expect(first?.files).toMatchObject([
    { filePath: 'a.txt', linesAdded: 2, linesRemoved: 1, isBinary: false, isNewFile: false },
    { filePath: 'b.bin', linesAdded: 0, linesRemoved: 0, isBinary: true },
  ]);
  expect(second?.files).toMatchObject([
    { filePath: 'new.txt', linesAdded: 2, linesRemoved: 0, isNewFile: true, isDeleted: false },
  ]);
});

test('switched off, or before the first prompt, nothing is kept', async () => {
  write('a.txt', 'zero');
  // The history is switched on here, but there is no snapshot yet to which a backup could belong.
  await history.trackEdit(at('a.txt'));
  const off = createHistory(false);
  await off.makeSnapshot('p1');
  await off.trackEdit(at('a.txt'));
  expect(await off.rewind('p1')).toEqual({ filesChanged: [], filesFailed: [] });
  expect(existsSync(getBackupFolder('session'))).toBe(false);
});

function createHistory(enabled = true): FileHistoryService {
  // Serialized at once, so `recorded` keeps each snapshot as it was when reported, even if the
  // service changes the object later.
  const record = (snapshot: FileHistorySnapshot) => recorded.push(serializeSnapshot(snapshot));
  return new FileHistoryService('session', enabled, at('.'), record, () => rewindCount);
}

function restoreRecorded(): FileHistorySnapshot[] {
  const reader = new SessionFileHistoryAccumulator();
  // The round trip through JSON leaves what a transcript file could hold. Each snapshot is fed as
  // a record of its own, additions included.
  for (const snapshot of JSON.parse(JSON.stringify(recorded))) {
    const systemPayload = { snapshots: [snapshot] };
    reader.add({ type: 'system', subtype: 'file_history_snapshot', systemPayload });
  }
  return reader.finish() ?? [];
}

async function change(name: string, text: string): Promise<void> {
  // Must end before the file is written, since it keeps the old content. It goes to the current
  // `history`, so after a test has replaced that, the new service gets the edit.
  await history.trackEdit(at(name));
  write(name, text);
}

function write(name: string, text: string): void {
  mkdirSync(dirname(at(name)), { recursive: true });
  writeFileSync(at(name), text);
}

function read(name: string): string {
  return readFileSync(at(name), 'utf8');
}

function readAll(): Record<string, string> {
  const names = readdirSync(at('.'), { recursive: true, encoding: 'utf8' });
  // `statSync` follows links, so a link to a file is listed with the content of its target, while
  // folders are left out.
  const files = names.filter(name => statSync(at(name)).isFile());
  return Object.fromEntries(files.map(name => [name, read(name)]));
}

function at(name: string): string {
  return join(folder, 'work', name);
}
