/*
 * Checks the helpers of the review context against small inputs written out in place: threads and
 * their blockers, references to code, commands, globs and manifests, and the documents and issues
 * read along with a change. Apart from the last, the tests keep to values in memory. The last one
 * works in a temporary home with a real repository and symbolic links, and its steps depend on
 * their order.
 */
import { mkdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import { expect, onTestFinished, test } from 'vitest';
import { createdCommentId, extractStatusChecks } from '../platforms/dovaComments.ts';
import { dovaCommentToStatusComment, dovxCause } from '../platforms/dovaReader.ts';
import { commentBodyCommand } from './commentBodyCommand.ts';
import {
  carriesBlockerSignal,
  classifyInlineThreads,
  extractCodeRefs,
  type StatusComment,
} from './commentThreads.ts';
import { globMatches, selectContext, validateGlob } from './contextManifest.ts';
import { isContractDocument } from './contractDocuments.ts';
import { renderOutcome } from './issueContext.ts';
import { extractCodeReviewSection } from './loadRules.ts';
import { commitPlanPreservingEpoch, identityReader } from './repoContext.ts';

const comment = (id: number, repliesTo?: number, body = '', login = 'ann'): StatusComment => ({
  id,
  user: { login },
  body,
  path: 'a.ts',
  line: 1,
  original_line: 1,
  created_at: '',
  subject_type: 'line',
  ...(repliesTo !== undefined && { in_reply_to_id: repliesTo }),
});

test('answers lie below the remark with which it began', () => {
  // 5 answers 3, and 3 answers 1, so both end under 1. 4 answers itself and appears nowhere. 6 and
  // 7 answer each other, so the walk from either stops at the other. 8 points to a remark that is
  // not in the list, and is kept under that number, 99.
  const threads = classifyInlineThreads(
    [
      comment(1),
      comment(5, 3),
      comment(3, 1),
      comment(2, undefined, 'This must fix the leak.'),
      comment(4, 4),
      comment(6, 7),
      comment(7, 6),
      comment(8, 99),
      comment(9, undefined, '**[Suggestion]** a blocking call', 'me'),
      comment(10, undefined, '**[Critical]** crash', 'me'),
    ],
    'me',
  );
  const ids = (comments: readonly StatusComment[]) => comments.map(({ id }) => id);
  expect(ids(threads.repliedRoots)).toEqual([1]);
  // 9 comes from the reviewer, whose `[Suggestion]` outweighs the word blocking. Below, 2 is a
  // blocker by its words and 10 by its mark.
  expect(ids(threads.openRoots)).toEqual([9]);
  expect(ids(threads.openBlockerRoots)).toEqual([2, 10]);
  const replies = [...threads.repliesByRoot].map(([root, found]) => [root, ids(found)]);
  // Groups stand in the order in which their first answer was met. Within a group the ids ascend,
  // so 3 precedes 5 although 5 was listed first.
  expect(replies).toEqual([
    [1, [3, 5]],
    [7, [6]],
    [6, [7]],
    [99, [8]],
  ]);
});

// A negation right before the words cancels just that match: in the fourth row `blocker` is
// cancelled, but `do not merge` still counts. Quoted lines and code are removed before the search.
test.each([
  ['This is a blocker.', true],
  ['Not a blocker, but ugly', false],
  ['non-blocking: rename it', false],
  ['no blocker here. Still: do not merge', true],
  ['> this is a blocker\n\nI disagree', false],
  ['```\nblocker\n```\nfine', false],
  ['`blocking` is the name', false],
])('%j stands in the way: %s', (body, isBlocker) => {
  expect(carriesBlockerSignal(body)).toBe(isBlocker);
});

test('places in the code are taken from a remark, the longest form of each', () => {
  // a.ts:12 is dropped as the end of src/a.ts:12, the paths with a leading slash, a tilde or two
  // dots are refused, and 10:30 has no file name before the colon.
  const body = 'See src/a.ts:12, a.ts:12, /etc/x.ts:1, ~/x.ts:1, ../x.ts:3 and b.ts:4-9. At 10:30.';
  expect(extractCodeRefs(body)).toEqual(['src/a.ts:12', 'b.ts:4-9']);
  const many = Array.from({ length: 20 }, (_, line) => `c.ts:${line}`).join(' ');
  expect(extractCodeRefs(many)).toHaveLength(10);
});

test('the command for a whole remark names what its platform needs', () => {
  const place = { number: 7, ownerRepo: 'a/b' };
  const start = '"${TARN_CODE_CLI:-tarn}" review comment-body 5 --kind';
  const read = (kind: 'issue' | 'review', isDova: boolean) =>
    commentBodyCommand(5, kind, { ...place, isDova });
  expect(read('issue', false)).toBe(`${start} issue --repo a/b`);
  expect(read('review', false)).toBe(`${start} review --pr 7 --repo a/b`);
  expect(read('issue', true)).toBe(`${start} issue --pr 7 --repo a/b`);
});

test('remarks of Dova are brought into the same form', () => {
  const given = {
    id: 3,
    note: 'x',
    author: { username: 'u', account: 'a' },
    path: 'a.ts',
    line: 12,
  };
  // An outdated remark moves its line to original_line and leaves line null, which is how
  // describeRemarks recognises it.
  expect(dovaCommentToStatusComment({ ...given, outdated: true, parentNoteId: 1 })).toMatchObject({
    user: { login: 'u' },
    line: null,
    original_line: 12,
    in_reply_to_id: 1,
    subject_type: 'line',
  });
  expect(dovaCommentToStatusComment({ id: 3, body: 'x' })).toMatchObject({ subject_type: 'file' });
  expect(dovxCause({ stderr: '\n', status: 2 })).toBe('dovx failed without stderr (exit 2)');
  expect(dovxCause({ stderr: `\n ${'x'.repeat(301)}` })).toHaveLength(301);
});

// The title fits in spite of lower case and trailing blanks, but not at the third level. Deeper
// headings belong to the section; the next one of the same level ends it.
test.each([
  [
    '# A\n## code review  \nNo tabs.\n### More\nx\n## Next\ny',
    '## code review  \nNo tabs.\n### More\nx',
  ],
  ['### Code Review\nx', undefined],
])('%j has the rules %j', (markdown, section) => {
  expect(extractCodeReviewSection(markdown)).toBe(section);
});

// An id counts only as a number: the text `3` is passed over for the 7 inside data, and a text
// alone yields nothing.
test.each([
  [{ id: 3 }, 3],
  [{ id: '3', data: { id: 7 } }, 7],
  [{ id: '7' }, undefined],
])('%j is the remark %j', (output, id) => {
  expect(createdCommentId(output)).toBe(id);
});

// An empty list is a valid answer, but a list without a single record counts as not found.
test.each([
  [{ checks: [] }, []],
  [{ checks: ['x'] }, undefined],
  [{ a: { checks: [{ name: 'x' }, 1] } }, [{ name: 'x' }]],
  [{}, undefined],
])('%j has the checks %j', (output, checks) => {
  expect(extractStatusChecks(output)).toEqual(checks);
});

test('an issue that can not be read is named', () => {
  const key = { number: 3, ownerRepo: 'a/b' };
  expect(renderOutcome({ ...key, error: 'HTTP 404' })).toContain('**Fetch failed:** HTTP 404');
  const issue = { ...key, title: 'T', body: ' ', comments: [] };
  expect(renderOutcome({ ...key, issue })).toBe(
    '## Issue #3 of a/b: T\n\n### Body\n\n_(empty body)_\n\n### Comments (0)\n\n_(no comments)_\n',
  );
});

// Two stars also stand for no folder at all, while one star stays within a folder. In the fourth
// row the star has to take `bbc`, past the first c, so that `c?` can fit `cd`.
test.each([
  ['src/**/x', 'src/x', true],
  ['src/**/x', 'src/a/b/x', true],
  ['src/*.md', 'src/a/b.md', false],
  ['src/a*c?.ts', 'src/abbccd.ts', true],
  ['src/**', 'src', true],
])('%s fits %s: %s', (pattern, path, expected) => {
  expect(globMatches(pattern, path)).toBe(expected);
});

test.each(['a**/b', './a', 'a//b', 'a/../b', '!a', '/a', 'a/{b}', 'a/Node_Modules/b'])(
  '%s is no pattern of a manifest',
  pattern => {
    expect(() => validateGlob(pattern, 'paths')).toThrow('repository context manifest paths');
  },
);

test('a manifest speaks of the paths that it names', () => {
  const manifest = (paths: string[]) =>
    JSON.stringify({ label: 'App', contexts: [{ paths, domains: ['shell-model'] }] });
  expect(selectContext(manifest(['src/**']), ['src/a.ts'])).toMatchObject({
    label: 'App',
    domains: ['shell-model'],
    recommendedTests: [],
  });
  expect(selectContext(manifest(['src/**']), ['docs/a.md'])).toBeUndefined();
  expect(() => selectContext(manifest(['*/a']), [])).toThrow('requires a directory prefix');
});

test.each([
  ['docs/api/users/endpoints.md', true],
  ['packages/core/docs/reference/config.mdx', true],
  ['sdk-js/README.md', true],
  ['packages/sdks/guide.md', true],
  ['docs/users/sdk/quickstart.md', false],
  ['examples/sdk/README.md', false],
  ['docs/api/CHANGELOG.md', false],
  ['docs/api/release-notes.md', false],
  ['docs/design/api/x.md', false],
  ['vendor/lib/docs/api/x.md', false],
  ['docs/api/AGENTS.md', false],
  ['docs/api/readme.txt', false],
])('%s describes an interface: %s', (path, expected) => {
  expect(isContractDocument(path)).toBe(expected);
});

test('the context is read as it was before the change, and the plan keeps its time', () => {
  const home = createTestHome();
  onTestFinished(home.remove);
  home.write('dir/x.json', 'text\r\n');
  // Targets are relative to docs: the first stays in the project, the second leaves it, and the
  // slash at the end of the third asks for a folder where a file is.
  for (const [name, target] of [
    ['docs/link', '../dir/x.json'],
    ['docs/out', '../../x'],
    ['docs/folder', '../dir/x.json/'],
  ] as const) {
    mkdirSync(join(home.project, 'docs'), { recursive: true });
    symlinkSync(target, join(home.project, name));
  }
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'x');
  const read = identityReader(home.project, home.git('rev-parse', 'HEAD').trim());
  // Written after the commit, so the reader must get `text` from the commit and not from the
  // working tree. The expected value also shows CRLF turned into LF.
  home.write('dir/x.json', 'changed');
  expect(read('docs/link')).toBe('text\n');
  expect([read('docs/folder'), read('gone')]).toEqual([undefined, undefined]);
  expect(() => read('docs/out')).toThrow('escapes the worktree');

  const plan = join(home.project, 'plan.json');
  writeFileSync(plan, 'old');
  const epoch = statSync(plan);
  commitPlanPreservingEpoch(plan, 'new', epoch);
  expect(home.read('plan.json')).toBe('new');
  expect(Math.abs(statSync(plan).mtimeMs - epoch.mtimeMs)).toBeLessThan(1);
  // The same epoch is refused the second time, although the time of the file was kept, and the
  // content stays as it was.
  expect(() => commitPlanPreservingEpoch(plan, 'newer', epoch)).toThrow('another run captured it');
  expect(home.read('plan.json')).toBe('new');
});
