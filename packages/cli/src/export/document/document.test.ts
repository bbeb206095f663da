/*
 * These tests build whole documents from small made-up sessions and check what a reader would get,
 * with the diagnostics that go with it. Most go through `build`, which wraps messages in a session
 * and hands it to the real builder, so redaction, limits and counting are tested together. The
 * rest call the validator, the page injection, the permission words and the picture check
 * directly. Since the sample session has a repository name that is refused, a document from
 * `build` is incomplete from the start; a test that needs a complete one must replace that name.
 */
import { expect, test } from 'vitest';
import type { CollectedSession } from '../collectSessionData.ts';
import type { ExportMessage } from '../exportContext.ts';
import { toMarkdown } from '../exportFormats.ts';
import { injectJsonScript } from '../htmlPage.ts';
import { createExportTranscriptDocumentV1 } from './buildDocument.ts';
import { assertExportTranscriptDocumentV1 } from './documentValidation.ts';
import { classifyPermissionResolutionForExport } from './permissionOutcome.ts';
import { hasRasterSignature } from './rasterImages.ts';

const build = (...messages: ExportMessage[]) => createExportTranscriptDocumentV1(collect(messages));

/**
 * The repository `<b>` is deliberate: angle brackets are refused in a label, so each document made
 * from this session carries `repository_rejected` unless the test sets another name.
 */
function collect(messages: ExportMessage[]): CollectedSession {
  const facts = { exportTime: '2026-01-02', cwd: '', promptCount: 1, totalTokens: 0 };
  const changes = { filesWritten: 0, linesAdded: 0, linesRemoved: 0, uniqueFiles: [] };
  const about = { sessionId: 's', startTime: '2026-01-01' };
  return {
    ...about,
    messages,
    metadata: { ...about, ...facts, ...changes, gitRepo: '<b>', model: 'm' },
  };
}
/**
 * The codes come sorted by name, as `DiagnosticCounter.toArray` gives them, so the tests can
 * compare whole lists.
 */
const codes = ({ diagnostics }: Awaited<ReturnType<typeof build>>) =>
  diagnostics.map(({ code }) => code);

test('what was taken out is counted, and the document says that it is not complete', async () => {
  // The search for addresses takes in `),` as well, and both signs have to be put back behind the
  // cleaned address or the Markdown link would break. The lone `%` begins no valid escape and must
  // survive as it is.
  const text = 'see [docs](https://u:p@a.org/x?token=1), /home/ann/y and 100% of it';
  const document = await build({ type: 'assistant', text });
  expect(document.blocks).toEqual([
    { kind: 'assistant', text: 'see [docs](https://a.org/x), [home]/y and 100% of it' },
  ]);
  // Leaving something out makes a document incomplete, but only a limit that was reached makes it
  // truncated.
  expect(document.metadata).toMatchObject({ complete: false, truncated: false, model: 'm' });
  expect(document.metadata).not.toHaveProperty('repository');
  // The whole list is compared, which also shows that putting `[home]` in place of a home folder
  // adds no code of its own.
  expect(codes(document)).toEqual(['repository_rejected', 'url_sanitized']);
});

test('what looks like a password or key is in no part of the document', async () => {
  const key = `ghp_${'a1'.repeat(18)}`;
  const call = { callId: 'c', toolName: 'run_shell_command', status: 'completed' } as const;
  const output = { type: 'content', content: { type: 'text', text: `API_KEY=${key}` } } as const;
  const rawInput = { command: `login --token ${key}` };
  // The same key goes in by four ways: what the user said, the title of a call, its input and its
  // output.
  const document = await build(
    { type: 'user', text: `use ${key}` },
    { type: 'tool', call: { ...call, title: rawInput.command, rawInput, content: [output] } },
  );
  // A piece of four characters is searched for rather than the whole key, so a key that was only
  // partly masked fails too.
  expect(JSON.stringify(document)).not.toContain('a1a1');
  expect(document.blocks[0]).toMatchObject({ text: 'use [secret omitted]' });
  expect(codes(document)).toContain('secret_omitted');
});

test('no text moves a cursor, turns a line round or is half a character', async () => {
  const text = 'a\u001b[2J\u202eb \ud83e c';
  const call = { callId: 'c', toolName: 'x', status: 'completed' } as const;
  // With an empty old text there are no lines to take away, so the patch is a single `+` line. Of
  // the path only the last part may remain.
  const diff = { type: 'diff', path: `/home/ann/${text}`, oldText: '', newText: text } as const;
  const document = await build(
    { type: 'user', text },
    { type: 'tool', call: { ...call, title: text, content: [diff] } },
  );
  expect(document.blocks).toMatchObject([
    { text: 'ab \ufffd c' },
    { title: 'ab \ufffd c', diffs: [{ path: 'ab \ufffd c', patch: '+ab \ufffd c' }] },
  ]);
});

test('a session of a newer version says that not all of it is shown', async () => {
  const session = collect([{ type: 'user', text: 'a' }]);
  // A name that passes as a label, since otherwise the refused one would make even the first
  // document incomplete.
  session.metadata.gitRepo = 'painter';
  // A record of the system that readers don't see is counted as information only and leaves the
  // document complete.
  const records = [{ type: 'user' }, { type: 'system', subtype: 'ui_telemetry' }];
  const document = await createExportTranscriptDocumentV1(session, records);
  expect(document.metadata.complete).toBe(true);
  // A type of record that is not known may have held part of the conversation, so it costs the
  // document its completeness.
  const newer = await createExportTranscriptDocumentV1(session, [...records, { type: 'dream' }]);
  expect(newer.metadata.complete).toBe(false);
  expect(codes(newer)).toEqual(['record_internal_excluded', 'record_unknown_excluded']);
});

test('a session that is too long keeps its beginning', async () => {
  // Below the limit of 262,144 bytes for one text, so no single message is replaced and only the
  // size of the whole document counts.
  const text = `${'x'.repeat(200_000)}`;
  const messages = Array.from({ length: 200 }, (): ExportMessage => ({ type: 'user', text }));
  const document = await build(...messages);
  // A block takes about 200,026 bytes with its JSON and comma, and 32 MiB hold about 167 of them.
  // The bounds are loose so that small changes around the blocks don't matter.
  expect(document.blocks.length).toBeGreaterThan(150);
  expect(document.blocks.length).toBeLessThan(200);
  expect(document.metadata).toMatchObject({ complete: false, truncated: true });
  expect(codes(document)).toContain('envelope_budget_exceeded');
});

test('ids of a plan mean nothing outside of the document', async () => {
  const _meta = { tarnTodo: { id: 'native-2', blockedBy: ['native-1'] } };
  const entry = { content: 'paint', priority: 'medium', status: 'pending', _meta } as const;
  const { blocks } = await build({ type: 'plan', entries: [entry], planId: 'native' });
  expect(blocks[0]).toMatchObject({
    plan: { entries: [{ id: 'todo-0', blockedBy: ['todo-1'] }], planId: 'plan-2' },
  });
});

// The expected codes also fix the order of the checks. The list of 10,001 numbers fails by its
// length before the schema sees that they are no blocks, and `sessionId` fails by the schema
// before the forbidden names are looked at.
test.for([
  [{ meta: 1 }, 'schema_validation_failed'],
  [{ blocks: [{ kind: 'user', text: '/Users/ann/x' }] }, 'home_path_forbidden'],
  [{ blocks: [{ kind: 'user', text: 'x', sessionId: 's' }] }, 'schema_validation_failed'],
  [{ blocks: Array.from({ length: 10_001 }, () => 1) }, 'array_budget_exceeded'],
] as const)('a document that is not safe is refused: %#', async ([change, code]) => {
  const document = { ...(await build()), ...change };
  await expect(assertExportTranscriptDocumentV1(document)).rejects.toThrow(code);
});

test('no text can end the element that holds it, or stand for a part of the page', () => {
  const template = '<script id="data">old</script>';
  // The first part would close the element, `$&` would insert the match if the text were used as a
  // replacement pattern, and `<!--` changes how a browser reads what follows in a script.
  const text = '</SCRIPT>$&<!--';
  const page = injectJsonScript(template, 'data', text);
  expect(page).toMatch(/^<script id="data">"[^<]*"<\/script>$/);
  // The opening tag has 18 characters and the closing one 9, so the slice is exactly the JSON.
  // Parsing it must give the text back unchanged.
  expect(JSON.parse(page.slice(18, -9))).toBe(text);
  expect(() => injectJsonScript('<p>', 'data', 1)).toThrow('is missing data');
});

test('Markdown shows what the page shows', async () => {
  const text = toMarkdown(
    await build({ type: 'user', text: 'a\nb' }, { type: 'gap', text: 'lost' }),
  );
  expect(text).toContain('## User\n\n> a\n> b\n\n*lost*');
});

// The rows cover the kind of a chosen option in odd spelling, an option that isn't offered, blanks
// and capitals, a detail behind the colon, an unknown word, and `resolved` itself, which loses
// nothing.
test.each([
  ['selected:x', [{ optionId: 'x', kind: 'Allow_Once ' }], 'approved', false],
  ['selected:y', [{ optionId: 'x' }], 'resolved', true],
  [' REJECT ', [], 'rejected', false],
  ['timeout: 5', [], 'expired', false],
  ['proceed_always_server', [], 'resolved', true],
  ['resolved', [], 'resolved', false],
])('the answer %s to a question for permission', (text, options, value, lossy) => {
  expect(classifyPermissionResolutionForExport(text, options)).toEqual({ value, lossy });
});

test('a picture is one only when its data says so', () => {
  // Latin-1 turns each sign into one byte. As UTF-8, `\xff` would become two and no signature
  // would fit.
  const encode = (text: string) => Buffer.from(text, 'latin1').toString('base64');
  const frame = '\x21\xf9\x04 and its lines';
  // One frame is a still picture and two are an animation, which is refused. The last two fail
  // because the bytes don't fit the type and because blanks are not Base64.
  expect([
    hasRasterSignature(encode('\xff\xd8\xff and more data'), 'image/jpeg'),
    hasRasterSignature(encode(`GIF89a......${frame}`), 'image/gif'),
    hasRasterSignature(encode(`GIF89a......${frame}${frame}`), 'image/gif'),
    hasRasterSignature(encode('<svg onload="alert(1)">'), 'image/png'),
    hasRasterSignature('no base 64 at all', 'image/png'),
  ]).toEqual([true, true, false, false, false]);
});
