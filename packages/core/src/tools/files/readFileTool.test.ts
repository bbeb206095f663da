/*
 * Runs the read tool on real files in a temporary folder and checks what the model gets, what is
 * refused and what needs a question. Each test has its own config, whose read cache carries over
 * from one call to the next, so the order of reads within a test is part of what it checks.
 * Several tests also ask `checkPriorRead`, because the record left by reading decides what may be
 * changed later. Scanned PDFs are tested with fake programs and a local model server.
 */
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import {
  createFakePrograms,
  type FakePrograms,
} from '@tarn-code/testkit/programs/createFakePrograms';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import { Storage } from '../../config/storage/storage.ts';
import { partToString } from '../../engine/content/parts.ts';
import { visionBridge } from '../../engine/visionBridge/runBridge.ts';
import { ModelsConfig } from '../../models/modelsConfig.ts';
import { runExitCleanup } from '../../runtime/exitCleanup.ts';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import { checkPriorRead } from './priorRead.ts';
import { ReadFileTool, type ReadFileToolParams } from './readFileTool.ts';

let folder: string;
let config: Config;
beforeEach(() => {
  // The system's temporary folder may lie behind a link, as on macOS. With the real path, expected
  // paths and resolved ones agree.
  folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'tarn-read-tool-')));
  const project = path.join(folder, 'project');
  mkdirSync(project);
  // Project and runtime folder lie side by side, which leaves room in `folder` for files outside
  // both.
  const storage = new Storage(project, path.join(folder, 'runtime'));
  config = new Config({ targetDir: project, storage });
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Makes a new tool and a new params object for each call, so whatever is remembered between two
 * reads must come from the config.
 */
const build = (params: ReadFileToolParams) => new ReadFileTool(config).build({ ...params });
const read = (params: ReadFileToolParams) => build(params).execute(new AbortController().signal);
const write = (text: string) => writeFileSync(path.join(folder, 'project', 'a.txt'), text);

test('an unchanged file is not sent twice, a changed one is', async () => {
  write('one\ntwo\n');
  const whole = { file_path: 'a.txt' };
  expect((await read(whole)).llmContent).toBe('one\ntwo\n');
  // Giving the notice also marks the text as gone from the history. That is why the next plain
  // read below gets the text again.
  expect((await read(whole)).llmContent).toContain('has not changed');
  // A read with a limit is not plain and goes to the file, even though the whole text is known.
  expect((await read({ ...whole, limit: 1 })).llmContent).toContain('one');
  // Whoever insists can't see the text any more.
  expect((await read(whole)).llmContent).toBe('one\ntwo\n');
  write('three\n');
  expect((await read(whole)).llmContent).toBe('three\n');
});

test('the beginning of a long file is not sent twice, and the way to the rest is', async () => {
  // With 3,000 lines the file is longer than the 2,000 that one read gives by default, so the
  // first answer is just a beginning.
  write('some words\n'.repeat(3_000));
  const whole = { file_path: 'a.txt' };
  const { llmContent: first } = await read(whole);
  // Takes the number of lines from the answer itself, so the test holds wherever the reader stops.
  const [, lines] = /^\[Lines 1-(\d+) of 3000\./.exec(String(first)) ?? [];
  expect((await read(whole)).llmContent).toContain(
    `lines 1-${lines} of 3000, earlier in this conversation. To go on, read with offset ${lines}.`,
  );
  expect((await read(whole)).llmContent).toBe(first);
  // The read before this one sent the text again and would make the next answer a notice. Once the
  // history is marked as evicted, the text must come in full.
  config.getFileReadCache().markAllReadsEvictedFromHistory();
  expect((await read(whole)).llmContent).toBe(first);
});

test('a long line is not cut through a key of the user', async () => {
  rememberUsedKeys('q8w7e6r5t4y3u2i1o0p9');
  // The key stands at characters 1,991 to 2,010 of the line. A cut at 2,000 would leave its first
  // half, which no longer equals the known key and so would not be hidden.
  write(`${'a '.repeat(995)}q8w7e6r5t4y3u2i1o0p9 ${'b '.repeat(100)}\nend\n`);
  expect((await read({ file_path: 'a.txt' })).llmContent).toMatch(
    /a \[redacted\]\.\.\. \[line cut/,
  );
});

test('a question names all of a long path', async () => {
  // Far longer than a description would show, as descriptions shorten the path. Whoever has to
  // decide must see the whole of it.
  const file = path.join(folder, 'private '.repeat(12), 'a', 'b.txt');
  const details = await build({ file_path: file }).getConfirmationDetails(
    new AbortController().signal,
  );
  expect(details).toMatchObject({ prompt: expect.stringContaining(file) });
});

test('who changes no files reads the number of each line', async () => {
  write('one\ntwo\nthree\n');
  // Both tools must be missing: an agent that still has one of them gets the exact text.
  const disabled = new Set(['edit', 'write_file']);
  config.getDisabledTools = () => disabled;
  expect((await read({ file_path: 'a.txt' })).llmContent).toBe('1: one\n2: two\n3: three\n');
  const part = await read({ file_path: 'a.txt', offset: 1, limit: 1 });
  expect(part.llmContent).toBe('[Lines 2-2 of 3. To go on, read with offset 2.]\n2: two');
});

// Such files report a size of 0 whatever they hold, so the second read must fetch the text again
// instead of calling it unchanged.
test.runIf(process.platform === 'linux')('what the system says is never old', async () => {
  for (const _ of [1, 2]) {
    expect((await read({ file_path: '/proc/uptime' })).llmContent).toMatch(/^[\d.]+ [\d.]+$/m);
  }
});

test('what was read decides what may be changed', async () => {
  write('one\ntwo\n');
  const file = path.join(folder, 'project', 'a.txt');
  // Asks for both purposes in the same state, as overwriting demands more than editing.
  const check = async () => {
    const cache = config.getFileReadCache();
    const results = [
      await checkPriorRead(cache, file, 'editing'),
      await checkPriorRead(cache, file, 'overwriting'),
    ];
    return results.map(result => (result.ok ? 'ok' : result.rawMessage));
  };
  const unread = expect.stringContaining('Read the file first');
  expect(await check()).toEqual([unread, unread]);
  await read({ file_path: 'a.txt', limit: 1 });
  expect(await check()).toEqual(['ok', expect.stringContaining('Only a part')]);
  await read({ file_path: 'a.txt' });
  expect(await check()).toEqual(['ok', 'ok']);
  // Changes the times and not the text: that alone makes the record stale.
  utimesSync(file, 1, 1);
  const stale = expect.stringContaining('has changed since');
  expect(await check()).toEqual([stale, stale]);
  // Where no file is left, there is nothing unseen that a write could destroy.
  rmSync(file);
  expect(await check()).toEqual(['ok', 'ok']);
});

test('what was read piece by piece has been read whole', async () => {
  const long = 'x'.repeat(2_500);
  const file = path.join(folder, 'project', 'long.md');
  // The file has 2,003 lines, the second of which is too long to be sent whole along with others.
  // The first two reads cover all lines between them, but that one was cut, so overwriting stays
  // refused.
  writeFileSync(file, `# Title\n${long}\nend\n`.concat('line\n'.repeat(2_000)));
  const canOverwrite = async () =>
    (await checkPriorRead(config.getFileReadCache(), file, 'overwriting')).ok;
  await read({ file_path: 'long.md' });
  await read({ file_path: 'long.md', offset: 1_900 });
  expect(await canOverwrite()).toBe(false);
  // A limit of 1 gives the long line in full, which fills the last gap.
  const { llmContent } = await read({ file_path: 'long.md', offset: 1, limit: 1 });
  expect(llmContent).toContain(long);
  expect(await canOverwrite()).toBe(true);
});

test('only the workspace and the own folders are open, and no link leads out of them', async () => {
  const own = config.getStorage().getProjectTempDir();
  mkdirSync(own, { recursive: true });
  writeFileSync(path.join(folder, 'secret'), 'x');
  // The link lies in an open folder but leads to a file outside, so its target must decide and not
  // its own place.
  symlinkSync(path.join(folder, 'secret'), path.join(own, 'link'));
  const ask = (target: string) => build({ file_path: target }).getDefaultPermission();
  expect(await ask('a.txt')).toBe('allow');
  // This file does not exist: the permission is judged by the path alone.
  expect(await ask(path.join(own, 'grep_search_0.output'))).toBe('allow');
  expect(await ask(path.join(own, 'link'))).toBe('ask');
  expect(await ask('../secret')).toBe('ask');
});

// Offsets count from 0 and the lines in the description from 1. Pages win over a limit when both
// are given.
test.each([
  [{ offset: 10, limit: 20 }, 'a.txt (lines 11-30)'],
  [{ offset: 10 }, 'a.txt (from line 11)'],
  [{ limit: 5 }, 'a.txt (first 5 lines)'],
  [{ limit: 5, pages: '2-3' }, 'a.txt (pages 2-3)'],
  [{}, 'a.txt'],
])('%j is described as %s', (params, description) => {
  expect(build({ file_path: 'a.txt', ...params }).getDescription()).toBe(description);
});

// These must fail when the call is built, before any file is touched.
test.each([
  [{ pages: '5-2' }, 'Invalid pages'],
  [{ region: [0, 0, 2000, 10] }, 'region'],
  [{ offset: -1 }, 'offset'],
])('%j is refused', (params, message) => {
  expect(() => new ReadFileTool(config).build({ file_path: 'a', ...params })).toThrow(message);
});

test('scanned pages are described by another model, or else their text must do', async () => {
  // The answers are used in order: the first read gets a description, the second a refused
  // request.
  const server = await startModelServer([
    { text: 'An invoice.' },
    { status: 400, body: { error: { message: 'no' } } },
  ]);
  const programs = createFakePrograms();
  try {
    vi.stubEnv('TARN_HOME', path.join(folder, 'home'));
    vi.stubEnv('EYE_KEY', 'test-key');
    vi.stubEnv('PATH', programs.path);
    programs.add('pdfinfo', { stdout: 'Pages: 12\n' });
    programs.add('pdftotext', { stdout: 'p. 1\n\f' });
    addPageRenderer(programs);
    const { baseUrl } = server;
    // This model can see images, while the main one below declares no modalities. So the pages
    // have to go through the bridge.
    const eye = { id: 'eye', baseUrl, envKey: 'EYE_KEY', capabilities: { vision: true } };
    config.modelsConfig = new ModelsConfig({ modelProvidersConfig: { openai: [eye] } });
    config.contentGeneratorConfig = { authType: 'openai', model: 'main', baseUrl, modalities: {} };
    config.visionBridge = visionBridge;
    const pdf = path.join(folder, 'project', 'a.pdf');
    writeFileSync(pdf, '%PDF-1.7');

    // Nine pages are asked for and eight are rendered at once, so both the text and the display
    // must name page 9 as remaining.
    const described = await read({ file_path: 'a.pdf', pages: '1-9' });
    expect(partToString(described.llmContent)).toMatch(
      /pages 1-8 of the original PDF "a.pdf".* Pages 9-9 exist.*\nAn invoice\.$/s,
    );
    expect(described.returnDisplay).toContain('(transcribed PDF pages 1-8; remaining pages 9-9)');
    expect(described.pdfVisionBridgeNotice).toContain('Converted 8 image(s) to text via eye');

    // A description by another model is not the file's own text. It must neither allow overwriting
    // nor be answered with a notice later.
    const entry = config.getFileReadCache().check(statSync(pdf, { bigint: true }));
    expect(entry).toMatchObject({ entry: { wasReadWhole: false, isCacheable: false } });

    // The bridge fails this time, and the text from pdftotext takes the place of the images.
    const refused = await read({ file_path: 'a.pdf', pages: '1' });
    expect(refused.llmContent).toContain('p. 1');
    expect(refused.returnDisplay).toContain('(rendered PDF pages 1-1)');
    expect(refused.pdfVisionBridgeNotice).toContain('request failed');
  } finally {
    // Waits for the record of what the answers have used.
    await runExitCleanup();
    vi.unstubAllEnvs();
    programs.remove();
    await server.close();
  }
});

/** Leaves an image for each page that is asked for. */
function addPageRenderer({ path: searchPath }: FakePrograms): void {
  // A call with -v just reports success. Otherwise the fifth and seventh arguments are the first
  // and last page, and the empty loop leaves the last argument in `prefix`. For pages 1 to 8 it
  // writes eight images, from `$prefix-1.jpg` to `$prefix-8.jpg`.
  const script = `#!/bin/sh
[ "$1" = -v ] && exit 0
page=$5
for prefix; do :; done
while [ "$page" -le "$7" ]; do echo x > "$prefix-$page.jpg"; page=$((page+1)); done
`;
  const [bin = ''] = searchPath.split(path.delimiter);
  writeFileSync(path.join(bin, 'pdftoppm'), script, { mode: 0o755 });
}

test('who works in his whole home folder is asked about what is hidden there', async () => {
  // Makes the workspace and the home folder the same, so that being in the workspace is not enough
  // to open a file.
  vi.stubEnv('HOME', path.join(folder, 'project'));
  const judge = (file_path: string) => build({ file_path }).getDefaultPermission();
  const open = ['a.txt', '.tarn/settings.json', '.tarn/agents/reader.md'];
  // The folder .tarn appears in both lists: its settings and agents are open, its tokens and
  // daemon records are not.
  const hidden = ['.ssh/id_rsa', '.tarn/mcp-oauth-tokens.json', '.tarn/daemon/live.json'];
  expect(await Promise.all(open.map(judge))).toEqual(open.map(() => 'allow'));
  expect(await Promise.all(hidden.map(judge))).toEqual(hidden.map(() => 'ask'));
  vi.unstubAllEnvs();
});
