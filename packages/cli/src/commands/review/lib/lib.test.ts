/*
 * Checks the helpers that the steps of a review share: reading arguments, naming and guarding
 * files, accepting plans, keeping prompts and noticing changed sources. Most of the file work
 * happens in the folders of a test home, with the working directory pointed at its project and
 * stderr gathered in `notes`. A stubbed session id switches on the stricter rules for paths and
 * plans, so several tests run the same call with and without it and take the stub away in between.
 */
import { mkdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, test, vi } from 'vitest';
import { bundleStaleness, measureReviewSources } from './bundleStaleness.ts';
import { isOwnPlan, noteOwnPlan } from './ownPlans.ts';
import { readPlan, stringifyPlanReport } from './planFile.ts';
import { readRecordedPrompts, writeBrief } from './promptRecords.ts';
import { parseReviewArgsWithMemory, tokenizeArgs } from './reviewArguments.ts';
import {
  besidePlan,
  ensureWritableReviewWorkflowsDir,
  promptRecordDir,
  reviewWorkflowScriptPath,
  safeTarget,
  scratchWorktreePath,
} from './reviewPaths.ts';
import { assertWritableOutPath, writeStepFile } from './stepFiles.ts';
import { assertOwnerRepo, isSafeRepositoryRelativePath } from './validators.ts';

const home = useTestHome();
let notes = '';

// Relative paths and the search for the project start from the working directory, so it has to be
// the test project before a helper runs. Notes are emptied here because they would otherwise pile
// up over the tests.
beforeEach(() => {
  notes = '';
  vi.spyOn(process, 'cwd').mockReturnValue(home.project);
  vi.spyOn(process.stderr, 'write').mockImplementation(text => {
    notes += text;
    return true;
  });
});

// A name has at most 64 characters. With 65 it becomes 55 of them, a tilde and 8 hex digits, which
// is 64 again, and the digits keep long names with the same beginning apart.
test.each([
  ['../x', 'x'],
  ['a..b', 'a_b'],
  ['...', 'target'],
  ['a'.repeat(64), 'a'.repeat(64)],
  ['a'.repeat(65), expect.stringMatching(/^a{55}~[\da-f]{8}$/)],
])('%s becomes %s in a file name', (target, name) => {
  expect(safeTarget(target)).toEqual(name);
  // Names that are already converted get converted again on some paths, and must still lead to the
  // same file.
  expect(safeTarget(safeTarget(target))).toBe(safeTarget(target));
});

// Quotes join what touches them into one token, an empty pair still makes a token, and an unclosed
// quote reaches to the end of the text.
test.each([
  ['a "b c" \'\'', ['a', 'b c', '']],
  ['a"b c"d', ['ab cd']],
  ['"abc', ['abc']],
])('%s is read as %j', (raw, tokens) => {
  expect(tokenizeArgs(raw)).toEqual(tokens);
});

const parse = (raw: string, defaults = {}) =>
  parseReviewArgsWithMemory(raw, { comment: false, ...defaults }, join(home.home, 'store/effort'));

// With neither option, memory nor setting, the kind of target decides: medium for a pull request,
// low for a file. An option may stand in the middle of a wish and is taken out of it, so "look at
// --effort low locks" leaves "look at locks".
test.each([
  ['7', { target: { type: 'pr-number', number: 7 }, effort: 'medium' }],
  ['#7 --comment', { target: { type: 'pr-number', number: 7 }, comment: true }],
  ['https://github.com/a/b/pull/9/files', { target: { type: 'pr-url', number: 9 } }],
  ['https://dova.invalid/a/b/c/merge_requests/5', { target: { type: 'pr-url', number: 5 } }],
  ['7 look at --effort low locks', { wish: 'look at locks', effort: 'low' }],
  ['src/a.ts', { target: { type: 'file', path: 'src/a.ts' }, effort: 'low' }],
  ['', { target: { type: 'local' }, resume: false }],
])('/review %s', (raw, expected) => {
  expect(parse(raw)).toMatchObject(expected);
});

test.each([
  ['7 --bad', 'unknown option "--bad"'],
  ['--effort huge', 'must be low, medium or high'],
  ['https://example.org/x', 'no address of a pull request'],
])('/review %s is refused', (raw, reason) => {
  expect(() => parse(raw)).toThrow(reason);
});

// The steps build on each other through the memory file. The setting counts while nothing is
// remembered; the named `high` is stored and then outweighs the setting `low`; once the file holds
// no known level, the setting counts again and a note says why.
test('an effort that was named once holds until another one is', () => {
  expect(parse('7', { effort: 'low' }).effort).toBe('low');
  expect(parse('--effort=high').effort).toBe('high');
  expect(parse('7', { effort: 'low' }).effort).toBe('high');
  // The folder exists by now because remembering `high` has created it.
  writeFileSync(join(home.home, 'store/effort'), 'HIGHEST');
  expect(parse('7', { effort: 'low' }).effort).toBe('low');
  expect(notes).toContain('got "HIGHEST"');
});

test('inside of a session nothing is written but the files of reviews', () => {
  const folder = join(home.project, '.tarn/tmp');
  mkdirSync(folder, { recursive: true });
  // Both links have names that fit a review but lead out of the folder, so a check of the name
  // alone would let them pass.
  symlinkSync(home.home, join(folder, 'tarn-review-link'));
  symlinkSync(join(home.home, '.bashrc'), join(folder, 'tarn-review-file'));
  // These name no file, and are refused even outside of a session.
  for (const out of ['', `${folder}/`, folder]) {
    expect(() => assertWritableOutPath(out)).toThrow('--out');
  }
  assertWritableOutPath(join(home.home, 'x'));
  // From here on the same path in the home folder that was just accepted is refused, and so is the
  // worktree `review-pr-7`, whose name lacks the `tarn-` prefix.
  vi.stubEnv('TARN_CODE_SESSION_ID', 'one');
  assertWritableOutPath(join(folder, 'tarn-review-pr-7-prompts/x'));
  const refused = [join(home.home, 'x'), join(home.project, 'x'), join(folder, 'review-pr-7/.git')];
  for (const out of [...refused, join(folder, 'tarn-review-link/x')]) {
    expect(() => assertWritableOutPath(out)).toThrow('--out must name a file such as');
  }
  vi.unstubAllEnvs();
  // The writer refuses links by itself, without a session too, whether the link is a folder on the
  // way or the file at the end.
  for (const name of ['tarn-review-link/x', 'tarn-review-file']) {
    expect(() => writeStepFile(join(folder, name), 'x')).toThrow('symbolic link');
  }
});

// Being written by this user's own step is not enough for a plan: the places it names must also
// belong to a review. The places of each case lie in the home folder and replace the proper ones,
// as they are spread last.
test.each([
  [{}, true],
  [{ worktreePath: 'elsewhere/notes' }, false],
  [{ diffPathAbsolute: '.ssh/id_rsa' }, false],
])('a plan with %j leads a session: %s', (places, isTaken) => {
  const folder = join(home.project, '.tarn/tmp');
  const plan = join(folder, 'tarn-review-pr-7-plan.json');
  const named = Object.entries(places).map(([key, place]) => [key, join(home.home, place)]);
  const facts = { target: 'pr-7', files: [], chunks: [], mergeBaseSha: null };
  const own = { diffPathAbsolute: join(folder, 'x'), worktreePath: join(folder, 'review-pr-7') };
  mkdirSync(folder, { recursive: true });
  const text = JSON.stringify({ ...facts, ...own, ...Object.fromEntries(named) });
  writeFileSync(plan, text);
  vi.stubEnv('TARN_CODE_SESSION_ID', 'one');
  // A repository may bring one, and a remark of a stranger may be written there.
  expect(() => readPlan(plan)).toThrow('is no plan of a review');
  // The plan and its place are unchanged since the refusal above, so the recorded hash is what
  // makes the difference.
  noteOwnPlan(plan, text);
  if (isTaken) expect(readPlan(plan)).toMatchObject(own);
  else expect(() => readPlan(plan)).toThrow('no place of a review');
  // The record keeps two hashes. After this call it holds the next plan and `text`, so a plan that
  // is still on disk while its successor is being written stays known; one more call pushes `text`
  // out.
  noteOwnPlan(plan, 'the next one');
  expect(isOwnPlan(plan, text)).toBe(true);
  noteOwnPlan(plan, 'the one after that');
  expect(isOwnPlan(plan, text)).toBe(false);
  vi.unstubAllEnvs();
});

// GitHub has exactly an owner and a repository, while the other kind allows nested groups. A
// leading dash is refused since a command could take the name for an option.
test.each([
  ['a/b', 'github', true],
  ['a/b;touch x', 'github', false],
  ['group/sub/app', 'github', false],
  ['group/sub/app', 'dova', true],
  ['-a/b', 'dova', false],
  ['a/..', 'github', false],
] as const)('%s names a repository on %s: %s', (name, kind, isValid) => {
  const check = () => assertOwnerRepo(name, kind);
  if (isValid) check();
  else expect(check).toThrow('expected owner/repo');
});

test('paths of strangers stay in the repository', () => {
  // The last entry is one character over the limit of 1,024. Filtering, rather than asserting one
  // by one, makes a failure show which paths were let through.
  const refused = ['a//b', './a', 'a/..', 'C:x', 'a\\b', '/a', 'a\tb', '', 'a'.repeat(1_025)];
  expect(refused.filter(isSafeRepositoryRelativePath)).toEqual([]);
  expect(isSafeRepositoryRelativePath('src/a b.ts')).toBe(true);
});

test('files of a review lie beside its plan, and its script where workflows are loaded from', () => {
  const plan = join(home.project, '.tarn/tmp/tarn-review-pr-7-plan.json');
  expect(besidePlan(plan, 'issues.md')).toMatch(/tarn-review-pr-7-issues\.md$/);
  expect(scratchWorktreePath('/w/review-pr-7', 'a/ b')).toMatch(/review-pr-7\.scratch-ab$/);
  expect(() => scratchWorktreePath('/w', '/')).toThrow('keeps no path-safe character');

  // The environment is handed over as an argument here, so nothing has to be stubbed or restored.
  const env = { TARN_CODE_PROJECT_DIR: join(home.home, 'store'), TARN_CODE_SESSION_ID: 'one' };
  mkdirSync(join(home.home, 'store'));
  const folder = ensureWritableReviewWorkflowsDir(env);
  expect(dirname(reviewWorkflowScriptPath(plan, env))).toBe(folder);
  // Two spellings of one plan must give one script, or a later step would look for it under
  // another name.
  expect(reviewWorkflowScriptPath('x.json', env)).toBe(reviewWorkflowScriptPath('./x.json', env));
  expect(() => ensureWritableReviewWorkflowsDir({})).toThrow('did not export');
  // The folder of a session is named by its id, so this link takes the place where session `two`
  // would have its own and leads into that of session `one`.
  symlinkSync(folder, join(dirname(folder), 'two'));
  const linked = { ...env, TARN_CODE_SESSION_ID: 'two' };
  expect(() => ensureWritableReviewWorkflowsDir(linked)).toThrow('symlinked directory');
});

// A brief with the project's rules may not be replaced by one without them during the same run,
// and the refused attempt leaves the old text in place.
test('a brief does not lose the rules, and prompts are read back by their keys', () => {
  const plan = join(home.project, 'tarn-review-pr-7-plan.json');
  const path = writeBrief(plan, 'chunk-1', 'Read.\n\n## Project rules\n\nNo tabs.');
  expect(() => writeBrief(plan, 'chunk-1', 'Read.')).toThrow("without the project's rules");
  expect(readFileSync(path, 'utf8')).toContain('No tabs.');
  // A later capture is another run, and the project may have dropped its rules.
  writeFileSync(plan, '{}');
  // The plan is now a minute newer than the brief, which marks the brief as one of an earlier run,
  // so it may be replaced.
  utimesSync(plan, new Date(), new Date(Date.now() + 60_000));
  expect(writeBrief(plan, 'chunk-1', 'Read.')).toBe(path);
  rmSync(plan);
  // Keys are percent-encoded in file names, as a slash could not stand there. `%zz` cannot be
  // decoded, and that file is passed over without spoiling the others.
  writeFileSync(join(promptRecordDir(plan), 'a%2Fb.txt'), 'Go.');
  writeFileSync(join(promptRecordDir(plan), '%zz.txt'), 'Never.');
  expect([...readRecordedPrompts(plan)]).toEqual([['a/b', 'Go.']]);
  // Prompts written before the given time belong to an earlier run and are left out.
  expect(readRecordedPrompts(plan, Date.now() + 60_000).size).toBe(0);
});

test('a plan that no capture has written is refused', () => {
  const plan = { target: 'pr-7', diffPathAbsolute: '/x', files: [], chunks: [] };
  home.write('plan.json', { ...plan, prNumber: 7 });
  const path = join(home.project, 'plan.json');
  expect(readPlan(path).prNumber).toBe(7);
  vi.stubEnv('TARN_CODE_SESSION_ID', 'one');
  expect(() => readPlan(path)).toThrow('--plan must name the plan');
  vi.unstubAllEnvs();
  // Each fault is laid over a plan that was accepted above, and the session is over, so the
  // refusal comes from the content and not from the place. The number and the target would lead
  // out of the folder once they became part of a path, and the hash would look like an option.
  const faults = [{ prNumber: '7/../../../src' }, { mergeBaseSha: '--x' }, { files: 1 }];
  for (const fault of [...faults, { target: 'x/../../../../.tarn/skills/x' }]) {
    home.write('plan.json', { ...plan, ...fault });
    expect(() => readPlan(path)).toThrow('is no plan of a review');
  }
});

// A range with just its path and two bounds fits on one line; one with a further field keeps the
// usual layout. The text that looks like a range stays whole because JSON writes its line breaks
// as escapes.
test('ranges in a plan stand on one line, and nothing else is changed', () => {
  const range = { path: 'a "b".ts', newStart: 1, newEnd: 2 };
  const report = { files: [range, { ...range, more: 1 }], text: '{\n "start": 1,\n "end": 2\n}' };
  const text = stringifyPlanReport(report);
  expect(JSON.parse(text)).toEqual(report);
  expect(text).toContain('\n    { "path": "a \\"b\\".ts", "newStart": 1, "newEnd": 2 },\n');
  expect(text).toContain('"newEnd": 2,\n      "more": 1');
});

test('a program notices that its sources have changed since', () => {
  home.write('src/a.ts', 'a');
  // `texts` does not exist, so one of two folders is missing: the measurement is partial, yet it
  // still has a digest from `src`.
  const roots = [
    { path: 'src', kind: 'code' },
    { path: 'texts', kind: 'texts' },
  ] as const;
  const { digest, partial } = measureReviewSources(home.project, roots);
  expect(partial).toBe(true);
  // Tests are not built into the program, so a new one must not make it look outdated.
  home.write('src/a.test.ts', 'a');
  expect(measureReviewSources(home.project, roots).digest).toBe(digest);
  home.write('src/a.ts', 'b');
  const now = measureReviewSources(home.project, roots).digest;
  expect(bundleStaleness(digest, now)).toEqual({ stale: true });
  expect(bundleStaleness(undefined, now).stale).toBe(false);
  // When all folders are missing, the program simply lies elsewhere. That is neither partial nor
  // incomplete, and there is no digest to compare.
  expect(measureReviewSources(home.project, [{ path: 'no', kind: 'code' }])).toEqual({
    incomplete: false,
    partial: false,
  });
});
