/*
 * Checks the path from a shell command to the note on a commit: whether a command commits in the
 * current folder, how large the commit is, which files count as generated, and how much the agent
 * wrote. The later tests follow the recorded edits through snapshots, taking back and saving. Git
 * runs for real in just one of them, in a home of its own; the others work on strings and on
 * services they create themselves.
 */
import { join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, onTestFinished, test } from 'vitest';
import { buildGitNotesCommand, CommitAttributionService } from './commitAttribution.ts';
import { attributeCommit } from './commitNote.ts';
import { isGeneratedFile } from './generatedFiles.ts';
import {
  findAttributableCommitSegment,
  findGhPrCreateSegment,
  gitCommitContext,
  isAmendCommit,
  parseNumstat,
} from './shellGitCommands.ts';

useTestHome();

test.each([
  ['git status', 'none'],
  ['git commit -m x', 'here'],
  ['cd sub && git commit -m x', 'here'],
  ['git commit -m x && cd /tmp', 'here'],
  ['GIT_AUTHOR_NAME=x git --no-pager commit', 'here'],
  ['git -C . commit', 'here'],
  ['cd sub && cd .. && git commit -m x', 'here'],
  ['timeout 60 git commit -m x', 'here'],
  ['nice -n 5 nohup git commit -m x', 'here'],
  ['time sudo -u me env A=1 git commit -m x', 'here'],
  ['X=commit; git $X -m x', 'here'],
  ['env -C ../other git commit', 'elsewhere'],
  ['ssh host git commit', 'none'],
  ['cd ../other && git commit -m x', 'elsewhere'],
  ['cd && git commit', 'elsewhere'],
  ['cd $DIR && git commit', 'elsewhere'],
  ['popd; git commit', 'elsewhere'],
  ['git -C ../other commit', 'elsewhere'],
  ['git --git-dir=/x/.git commit', 'elsewhere'],
])('%s makes a commit: %s', (command, place) => {
  const { hasCommit, attributableInCwd } = gitCommitContext(command);
  // The place matters only once a commit is found. `cd sub` still counts as here, and a `cd` after
  // the commit changes nothing, while a folder that can't be known, as in `cd $DIR`, counts as
  // elsewhere.
  expect(hasCommit ? (attributableInCwd ? 'here' : 'elsewhere') : 'none').toBe(place);
  // Both functions have to agree: a segment is found exactly when the commit is here.
  expect(findAttributableCommitSegment(command) !== null).toBe(place === 'here');
});

test.each([
  ['eval "git commit -m x"', true],
  ["bash -c 'git add . && git commit -m x'", true],
  ["bash -c 'cd .. && git commit -m x'", false],
])('%s is seen, and its text stays as it is', (command, attributableInCwd) => {
  expect(gitCommitContext(command)).toEqual({ hasCommit: true, attributableInCwd });
  // A commit inside a quoted script counts, but gives no segment, even where it is attributable.
  expect(findAttributableCommitSegment(command)).toBeNull();
});

test('a folder may be named in full', () => {
  const judge = (command: string) => gitCommitContext(command, '/w/app').attributableInCwd;
  expect(judge('cd /w/app && git commit')).toBe(true);
  // `/w/app2` begins with the same letters as `/w/app`, so comparing bare prefixes would fail
  // here.
  expect(judge('cd /w/app2 && git commit')).toBe(false);
});

test('amended commits and new pull requests', () => {
  const commands = [
    'git commit --amend --no-edit',
    'git commit --amend=x',
    'cd .. && git commit --amend',
  ];
  // The last one does amend, but in another folder, so it gives false.
  expect(commands.map(command => isAmendCommit(command))).toEqual([true, true, false]);
  const found = ['gh --repo=o/r pr create --fill', 'gh -R o/r pr new', 'gh pr view'].map(
    command => findGhPrCreateSegment(`true; ${command}`)?.start,
  );
  // `true; ` has six characters, so the segment starts at 6, at `gh` itself.
  expect(found).toEqual([6, 6, undefined]);
});

test('sizes of a commit', () => {
  const output = '3\t4\tsrc/{a => b}/f\n-\t-\timg.png\n1\t0\told => new\nnonsense\n';
  // Added and removed lines count 40 each: (3 + 4) * 40 = 280. A binary file, which has dashes for
  // numbers, counts 1,024. Renamed files stand under their new path, and a line that doesn't parse
  // is left out.
  expect([...parseNumstat(output)]).toEqual([
    ['src/b/f', 280],
    ['img.png', 1_024],
    ['new', 40],
  ]);
});

test('generated files', () => {
  const files = [
    'a/Package-Lock.json',
    'x.min.js',
    'src/api.pb.go',
    'a\\node_modules\\x.ts',
    'x_pb2.py',
  ];
  expect(files.filter(file => !isGeneratedFile(file))).toEqual([]);
  // `src/build` is here a file with that name, not a folder with output in it.
  expect(['src/build', 'src/main.ts', 'lock.json'].filter(isGeneratedFile)).toEqual([]);
});

test('a commit says how much of it the agent wrote, and so does the one that replaces it', async () => {
  const home = createTestHome();
  onTestFinished(home.remove);
  // `attributeCommit` is given no service, so the edits have to be recorded in the shared one.
  const service = CommitAttributionService.getInstance();
  const edit = (name: string, before: string | null, after: string) => {
    home.write(name, after);
    service.recordEdit(join(home.project, name), before, after);
  };
  const commit = async (...options: string[]) => {
    // Read before the commit, because afterwards HEAD is already the new one.
    const before = options.includes('--amend') ? home.git('rev-parse', 'HEAD').trim() : undefined;
    home.git('add', '.');
    home.git('commit', '--quiet', '-m', 'x', ...options);
    await attributeCommit(home.project, home.git('rev-parse', 'HEAD').trim(), before);
    return JSON.parse(home.git('notes', '--ref=refs/notes/tarn-attribution', 'show', 'HEAD')).files;
  };
  edit('a.txt', null, 'hello\n');
  edit('later.txt', null, 'x');
  // Git now leaves this file out of `add .`, so its edit stays uncommitted.
  home.write('.git/info/exclude', 'later.txt\n');
  home.write('mine.txt', 'mine\n');
  home.write('yarn.lock', 'x');
  // `hello\n` has 6 characters, and one added line makes a total of 40. `mine.txt` was written
  // without `recordEdit`, so the agent has 0 of it; `yarn.lock` is missing as a generated file.
  expect(await commit()).toEqual({
    'a.txt': { agent: 6, total: 40 },
    'mine.txt': { agent: 0, total: 40 },
  });
  expect(Object.keys(service.toSnapshot().fileStates)).toEqual([join(home.project, 'later.txt')]);
  edit('a.txt', 'hello\n', 'hello you\n');
  // The edit adds the 4 characters of ` you`. The other 6 were cleared from the service by the
  // first commit, so they have to come from the note of the replaced one.
  expect(await commit('--amend')).toMatchObject({ 'a.txt': { agent: 10 } });
  expect(buildGitNotesCommand({ x: 'ä'.repeat(16_000) }, 'HEAD')).toBeNull();
});

test('a snapshot adds to what the process knows', () => {
  const snapshot = new CommitAttributionService();
  snapshot.recordEdit('/a', null, 'xy');
  const service = new CommitAttributionService();
  service.recordEdit('/b', 'x', 'xyz');
  // The trip through JSON shows that a snapshot survives being stored as text.
  service.restoreFromSnapshot(JSON.parse(JSON.stringify(snapshot.toSnapshot())));
  // `null` as the text before marks a file that the agent created; `/b` had a text already.
  expect(service.toSnapshot().fileStates).toEqual({
    '/b': { charactersAdded: 2, charactersRemoved: 0, createdByAgent: false },
    '/a': { charactersAdded: 2, charactersRemoved: 0, createdByAgent: true },
  });
  expect(() => service.restoreFromSnapshot({ version: 99 })).toThrow();
  // The second call finds nothing new since the first, and gives nothing.
  expect([service.endPrompt()?.promptCount, service.endPrompt()]).toEqual([1, undefined]);
});

test('what was taken back was not written by the agent', () => {
  const service = new CommitAttributionService();
  service.recordEdit('/w/old', 'a', 'ab');
  const snapshot = service.toSnapshot();
  const before = service.getFile('/w/old');
  service.recordEdit('/w/old', 'ab', 'abcdef');
  service.recordEdit('/w/new', null, 'new');
  // `/w/old` goes back to its state in the snapshot; `/w/new` isn't in there, so it is dropped.
  service.takeBack(['/w/old', '/w/new'], snapshot);
  expect(service.getFile('/w/old')).toEqual(before);
  expect(service.getFile('/w/new')).toBeUndefined();
});

test('snapshots of a long session take a few times the room of its last one', () => {
  const service = new CommitAttributionService();
  let written = 0;
  for (let prompt = 0; prompt < 400; prompt++) {
    service.recordEdit(`/${prompt}`, null, 'x');
    written += JSON.stringify(service.endPrompt() ?? '').length;
  }
  // Writing all files at every prompt would add up to about 200 times the last snapshot: 1 + 2 +
  // ... + 400 entries against 400. Staying below 2 means that most prompts write little more than
  // their own news.
  expect(written / JSON.stringify(service.toSnapshot()).length).toBeLessThan(2);
  expect(service.takeUnsaved()?.fileStates).toHaveProperty('/399');
  expect(service.takeUnsaved()).toBeUndefined();
});
