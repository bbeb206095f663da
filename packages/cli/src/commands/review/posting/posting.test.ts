/*
 * Pins how review texts are written, cleaned and read back, and how the gates, checks, test runs
 * and write permission are judged. The cases call the functions directly on small literal inputs,
 * without a network or a repository. Many of them are tables whose last column is the expected
 * result, so a new edge case is usually one more row. `FOOTER`, `check` and `PLACE` are shared by
 * the tests around them and are not changed by any. Expected strings are compared exactly in most
 * places, so a changed word or space in an output shows up here.
 */
import { expect, test } from 'vitest';
import type { BuildTestReport, TestDeltaReport } from '../lib/reviewRecords.ts';
import {
  axesOfClaim,
  linkifyCommentRefs,
  quotedProse,
  readClaimHead,
  stripFooterSpans,
  stripSeverityPrefix,
  stripTrailingFooter,
  writeClaimLine,
} from './commentText.ts';
import {
  boundDeferredLine,
  criticalFloorKind,
  describeChunkGap,
  splitDeferralChannel,
  testPlanGate,
} from './composeGates.ts';
import { normalizeInlineComments } from './composeReview.ts';
import { judgeTests, type ReviewEvidence } from './evidence.ts';
import { inertMarkdown, markdownField, readField } from './inertMarkdown.ts';
import { blankQuotedCode, linkRefDefLines, rendersAsNothing, scanLines } from './markdownLines.ts';
import { classifyDovaChecks } from './presubmit.ts';
import { sniffImageFormat, validateAssetContent } from './publishAssets.ts';
import { reviewFooter } from './reviewFooter.ts';
import { refuseWrite } from './writeAuthorization.ts';

// The prefix goes together with an invisible character around it, a colon of either width, and a
// second prefix behind the first. Text without a prefix comes back unchanged.
test.each([
  ['**[Critical]**\u200b', ''],
  ['**[Suggestion]**： word', 'word'],
  ['\u200b **[Critical]**: **[Suggestion]** text', 'text'],
  ['plain', 'plain'],
])('%j without its severity', (body, expected) => {
  expect(stripSeverityPrefix(body)).toBe(expected);
});

// The order of the tags is fixed by the writer. `stripped` lacks only the axes, while `claim`
// lacks the id and the mark of a fix as well but keeps the source.
test('what is written in front of a claim is read back', () => {
  const facts = { id: 'R2-7', fixInduced: true, direction: 'fails-open', source: 'test' } as const;
  const line = writeClaimLine(facts, 'It breaks.');
  expect(line).toBe('R2-7 [fix-induced] [fails-open] [test] It breaks.');
  expect(readClaimHead(line)).toEqual({
    id: 'R2-7',
    fixInduced: true,
    axes: ['fails-open'],
    source: 'test',
    sourceText: '[test]',
    title: 'It breaks.',
    stripped: 'R2-7 [fix-induced] [test] It breaks.',
    claim: '[test] It breaks.',
  });
  // Two directions that contradict each other cancel out, so neither is reported. The baseline is
  // not touched by that.
  expect(axesOfClaim('[fails-open] [fails-closed] [regression] x')).toEqual({
    baseline: 'regression',
  });
});

/**
 * Built by the real writer, so the tests of removal follow when the wording of the footer changes.
 */
const FOOTER = reviewFooter('model', '1.2.3');

// A footer is still found when a character reference and an invisible character disguise its
// command. Inside a fence it is quoted code and stays, and a mere mention of the command is no
// footer.
test.each([
  [`Text.\n\n${FOOTER}`, 'Text.'],
  [`Text.\n\n${FOOTER.replace('/review', '&#47;rev\u200biew')}`, 'Text.'],
  [`Text.\n\n\`\`\`\n${FOOTER}\n\`\`\``, `Text.\n\n\`\`\`\n${FOOTER}\n\`\`\``],
  ['See /review.', 'See /review.'],
])('the footer at the end of %j', (body, expected) => {
  expect(stripTrailingFooter(body)).toBe(expected);
});

// A plain line break inside the footer does not hide it, and the empty lines around it remain.
test('a footer goes also when it is broken over two lines', () => {
  const split = FOOTER.replace('/review', '\n/review');
  expect(stripFooterSpans(`One.\n\n${split}\n\nTwo.`)).toBe('One.\n\n\n\nTwo.');
  // With a backslash before the break the text is not taken for a footer, and the command stays.
  expect(stripFooterSpans(`One.\n\n${FOOTER.replace('/review', ' \\\n/review')}`)).toContain(
    '/review',
  );
  // A name of 65 characters is cut to 63 and an ellipsis, 64 in all.
  expect(reviewFooter('m'.repeat(65), '1')).toContain(`${'m'.repeat(63)}… `);
});

// The body brings two footers, one in the middle and one at the end. Both must go before a new one
// is added, otherwise the remark would be signed by several models.
test('each remark has one footer, or none', () => {
  const comment = {
    path: 'a',
    line: 1,
    body: `**[Critical]** x\n\n${FOOTER}\n\nMore.\n\n${FOOTER}`,
  };
  const write = (attribution: boolean) => {
    const signature = { attribution, modelId: 'new', version: '2' };
    return normalizeInlineComments([comment], signature)[0]!.body;
  };
  expect(write(true).match(/\/review/g)).toHaveLength(1);
  expect(write(true)).toMatch(/More\.\n\n_— new .*\(v2\)_$/);
  expect(write(false)).not.toContain('/review');
  expect(quotedProse(`**[Critical]** a<!-- x --> ${FOOTER}`, false)).toBe('a');
});

// Six digits are enough for a link and five are not. The words in front decide between the anchor
// of a line comment and that of an issue comment.
test.each([
  ['see comment 123456', '[comment 123456](https://github.com/o/r/pull/7#discussion_r123456)'],
  ['see comment 12345', 'see comment 12345'],
  [
    'issue-level comment 123456',
    '[issue-level comment 123456](https://github.com/o/r/pull/7#issuecomment-123456)',
  ],
])('%s', (text, expected) => {
  expect(linkifyCommentRefs(text, { number: 7, ownerRepo: 'o/r' })).toContain(expected);
  // On another host the text must stay as it is, since the links are built for GitHub.
  const elsewhere = { number: 7, ownerRepo: 'g/o/r', host: 'dova.invalid' };
  expect(linkifyCommentRefs(text, elsewhere)).toBe(text);
});

test.each([
  ['see [x](https://a.test) and @team', 'see \\[x\\](`https://a.test)` and `@team`'],
  ['`a` <b>', '`a` &lt;b>'],
  ['a ` b @x', "a ' b `@x`"],
  ['\\`@x`', '\\\\`@x`'],
  ['# Title', '\\# Title'],
  ['&#64;team &lt;b&gt;', '&amp;#64;team &lt;b&amp;gt;'],
  ['a\nb\u200b', 'a b'],
  ['_@team_ left-pad@1.3 @a@b', '`_@team_` `left-pad@1.3` `@a@b`'],
  ['* ~~~suggestion', '\\* ~~~suggestion'],
])('%j as a field', (text, expected) => {
  expect(markdownField(text)).toBe(expected);
});

// The number at the beginning is written as `1\.`, and reading back must drop that backslash too.
// The fence in the second text is never closed, so a closing line is added, and its `suggestion`
// is removed.
test('a field can be read back, and code in a text stays code', () => {
  expect(readField(markdownField('1. [a] < b'))).toBe('1. [a] < b');
  expect(inertMarkdown('<img src=x>\n```suggestion\n@a <b>')).toBe(
    '&lt;img src=x>\n```\n@a <b>\n```',
  );
});

// Commands are wrapped as code in prose, but inside a fence a space is put in front, since
// backticks would be shown there as they are. Paths such as `/etc/hosts` and `/a.ts` are no
// commands. An open `~~~` is closed with the same sign.
test.each([
  // No definition of a link is left, so the line behind it is no code.
  ['[x]: y\n    ![](https://a.test) @team', '\\[x\\]: y\n    !\\[\\](`https://a.test)` `@team`'],
  ['- ```suggestion\n  a\n  ```', '- ```\n  a\n  ```'],
  ['```&#115;uggestion\na\n```', '```\na\n```'],
  ['~~~ts\u2028x\na', '~~~ts\u2028x\na\n~~~'],
  // Bots of a repository obey them.
  ['It is lost.\n/approve\n /lgtm cancel', 'It is lost.\n`/approve`\n `/lgtm` cancel'],
  ['/cherry-pick:main\n/lgtm, x\n/a.ts', '`/cherry-pick:main`\n`/lgtm,` x\n/a.ts'],
  ['See /etc/hosts:\n/etc/hosts', 'See /etc/hosts:\n/etc/hosts'],
  ['```\n/approve\n```', '```\n /approve\n```'],
])('%j calls nobody and changes nothing', (text, expected) => {
  expect(inertMarkdown(text)).toBe(expected);
});

// The comment counts as text because it begins with no tag, whereas `<details>` is HTML up to the
// empty line. The four spaces after that make code without a fence.
test('lines are known by their kind, and code can be blanked in its place', () => {
  const body =
    'a\r\n```\r\ncode\r\n```\r\n> > b\r\n\r\n<!-- note -->\r\n\r\n<details>\r\n\r\n    four';
  expect(scanLines(body).map(({ kind }) => kind)).toEqual([
    'text',
    'fence',
    'fence',
    'fence',
    'text',
    'text',
    'text',
    'text',
    'html',
    'text',
    'code',
  ]);
  expect(scanLines(body)[4]).toMatchObject({ depth: 2, content: 'b' });
  // The line ends have two characters here, and the length holds only if they are kept as they
  // were.
  expect(blankQuotedCode(body)).toHaveLength(body.length);
  expect(blankQuotedCode(body)).not.toContain('code');
});

// An unclosed `<` gives no target, and words behind the target must be a quoted title. A title on
// the next line counts as a second line of the definition.
test.each([
  [['[x]: <target'], 0],
  [['[x]: /path "Title"'], 1],
  [['[x]: /path', '"Title"'], 2],
  [['[x]: /path more'], 0],
])('%j defines a link on %i lines', (lines, expected) => {
  expect(linkRefDefLines(lines, 0)).toBe(expected);
});

// `<p><b></b></p>` takes two passes: the inner pair goes first, and only then is the outer one
// empty.
test.each([
  ['<!-- -->&nbsp;\u200d<p><b></b></p>', true],
  ['```\n```', true],
  ['>\n> >', true],
  [FOOTER, true],
  ['<!-- a --> b', false],
])('%j shows nothing: %s', (text, expected) => {
  expect(rendersAsNothing(text)).toBe(expected);
});

// The floor rises by itself from the fifth previous round on, unless the context is unavailable. A
// floor that was asked for wins over both the rounds and the signal.
test.each([
  [{ floor: 'critical' }, 'explicit'],
  [{ previousRound: 4 }, undefined],
  [{ previousRound: 5 }, 'auto-resolved'],
  [{ previousRound: 5, contextUnavailable: true }, undefined],
  [{ isSignalled: true }, 'auto-signaled'],
  [{ floor: 'suggestion', isSignalled: true, previousRound: 9 }, undefined],
])('the floor of %j', (facts, expected) => {
  const usual = {
    floor: undefined,
    contextUnavailable: false,
    previousRound: 0,
    isSignalled: false,
  };
  expect(criticalFloorKind({ ...usual, ...facts })).toBe(expected);
});

// The plain Critical is moved back to posting with a note, and the one that fails closed on a new
// surface may wait. With the switch off nothing is deferred.
test('a Critical waits only when it refuses too much in something new', () => {
  const entry = { file: 'a.ts', severity: 'Critical', source: 'review', title: 'T' } as const;
  const mild = { ...entry, direction: 'fails-closed', baseline: 'new-surface' } as const;
  const suggestion = { ...entry, severity: 'Suggestion' } as const;
  const split = splitDeferralChannel([entry, mild, suggestion], true);
  expect(split.deferred).toEqual([mild, suggestion]);
  expect(split.relocated).toEqual([expect.stringContaining('this one posts')]);
  expect(splitDeferralChannel([mild], false).deferred).toEqual([]);
  expect(boundDeferredLine('x'.repeat(300))).toHaveLength(300);
  // The text has 301 characters, one too many. The cut removes the whole reference it falls into,
  // so no shortened number can point to another comment.
  expect(boundDeferredLine(`${'x'.repeat(285)} (comment 123456`)).toBe(`${'x'.repeat(285)}…`);
});

// A repeated id counts once, and files are named in the order of the chunks, not of the ids.
// Sections 2 and 3 hold seven files, too many to list, so they are counted instead.
test('parts of the diff are named by their files, as long as there are few', () => {
  const chunk = (id: number, ...paths: string[]) => ({
    id,
    files: paths.map(path => ({ path, newStart: 1, newEnd: 2 })),
  });
  const chunks = [chunk(1, 'a'), chunk(2, 'b', 'c'), chunk(3, 'd', 'e', 'f', 'g', 'h')];
  expect(describeChunkGap([2, 1, 2], chunks).phrase).toBe('the diff sections covering a, b, c');
  expect(describeChunkGap([2, 3], chunks).phrase).toBe("2 of the diff's 3 sections");
  expect(describeChunkGap([1, 2, 3], chunks).phrase).toBe('the entire diff');
});

// Seven claims give five notes and one line for the remaining two.
test('what the description claims is quoted as a field', () => {
  const claim = {
    kind: 'count',
    verdict: 'differs',
    note: '',
    text: '9 passed, ask @team',
  } as const;
  const notes = testPlanGate({ claims: Array.from({ length: 7 }, () => claim) });
  expect(notes).toHaveLength(6);
  expect(notes[0]).toBe('9 passed, ask `@team` — this review observed a different result');
  expect(notes[5]).toBe('and 2 more');
});

/**
 * A running check is made with an empty conclusion, so its state has to come from the status.
 */
const check = (conclusion: string, status = 'COMPLETED') => ({
  name: conclusion,
  conclusion,
  status,
});

// Failure outweighs pending, and pending outweighs success. The last row has an unknown
// conclusion, so the known word in the status decides.
test.each([
  [[], 'no_checks'],
  [[check('SKIPPED')], 'no_checks'],
  [[check('SUCCESS'), check('SKIPPED')], 'all_pass'],
  [[check('SUCCESS'), check('', 'IN_PROGRESS')], 'all_pending'],
  [[check('FAILURE'), check('', 'QUEUED')], 'any_failure'],
  [[check('strange', 'passed')], 'all_pass'],
])('checks %j', (checks, expected) => {
  expect(classifyDovaChecks(checks).class).toBe(expected);
});

// A failing run passes only if its delta shows failures shared with the base and no new ones. A
// missing or inconclusive delta, no run at all, or an unfinished report gives `unknown`, even with
// exit code 0.
test('tests speak for a change only when each failure is explained', () => {
  const run = (exitCode: number) => ({ command: 'npm test', exitCode, output: '', durationMs: 1 });
  const judge = (tests: object[], entries: object[], more: object = {}) =>
    judgeTests({
      buildTest: { build: [], test: tests, timedOut: [], ...more } as unknown as BuildTestReport,
      testDelta: { entries } as TestDeltaReport,
    } as ReviewEvidence);
  const delta = { command: 'npm test', shared: ['a.test.ts'], netNew: [], flaky: [] };
  expect(judge([run(0)], [])).toBe('passed');
  expect(judge([run(1)], [delta])).toBe('passed');
  expect(judge([run(1)], [])).toBe('unknown');
  expect(judge([run(1)], [{ ...delta, inconclusive: 'x' }])).toBe('unknown');
  expect(judge([run(1)], [{ ...delta, netNew: ['b.test.ts'] }])).toBe('failed');
  expect(judge([], [])).toBe('unknown');
  expect(judge([run(0)], [], { finished: false })).toBe('unknown');
});

const PLACE = { number: 7, ownerRepo: 'team/app', host: 'github.com' };

// `isAuthorized` is false in each row, so only the typed words and the default can permit the
// post. Owner and repository match in any case of letters, but another host or number is refused,
// and so is a flag without a target.
test.each([
  ['7 --comment', false, true],
  ['--effort high 7 --comment look at "it"', false, true],
  ['https://github.com/Team/App/pull/7/files --comment', false, true],
  ['https://other.test/team/app/pull/7 --comment', false, false],
  ['7', false, false],
  ['7', true, true],
  ['8', true, false],
  ['--comment', false, false],
  [undefined, true, true],
  [undefined, false, false],
])('typed %j, by default %s: posted %s', (typed, commentsByDefault, expected) => {
  const refusal = refuseWrite({ isAuthorized: false, commentsByDefault, typed, place: PLACE });
  expect(refusal === undefined).toBe(expected);
});

// The letters after `WEBP` are checked as well. `latin1` turns each character into one byte, which
// `\xff` needs to stay a single byte.
test('pictures are known by their content', () => {
  const webp = Buffer.from('RIFF1234WEBPVP8X', 'latin1');
  expect(sniffImageFormat(webp)).toBe('webp');
  expect(sniffImageFormat(Buffer.from('RIFF1234WEBPEVIL', 'latin1'))).toBeUndefined();
  expect(validateAssetContent('a.png', Buffer.from('\xff\xd8\xff', 'latin1'))).toBe(
    'content is jpeg but the extension claims png — evidence is admitted by content, not by name',
  );
  // The extension is refused although the content is a known picture.
  expect(validateAssetContent('a.svg', webp)).toContain('only png');
});
