/*
 * Checks what different models are given for a PDF, by writing a small file of page marks and
 * reading it through readFileContent. The fakes for pdfinfo, pdftotext and pdftoppm lie in a
 * folder that is the whole PATH, so a test decides which programs exist and what they print.
 * Modules are reset before each test, so the code under test is imported at call time, not at the
 * top. The last table looks at parsePDFPageRange alone.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import {
  createFakePrograms,
  type FakePrograms,
} from '@tarn-code/testkit/programs/createFakePrograms';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import type { InputModalities } from '../../models/modelModalities.ts';
import type { ReadForModelOptions } from './readResult.ts';

let folder: string;
let programs: FakePrograms;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'tarn-pdf-test-'));
  programs = createFakePrograms();
  // Only these: the machine may have the real ones.
  vi.stubEnv('PATH', programs.path.split(path.delimiter)[0]);
  // Whether the programs exist is asked once for each process.
  vi.resetModules();
});
afterEach(() => {
  vi.unstubAllEnvs();
  programs.remove();
  rmSync(folder, { recursive: true, force: true });
});

/** As many page marks as a real file of this length has; nobody looks at the rest. */
async function read(
  pageCount: number,
  modalities: InputModalities,
  options: ReadForModelOptions = {},
) {
  // Imported after the reset, so that a fresh module asks anew which programs exist. A static
  // import would keep the answer of the first test.
  const { readFileContent } = await import('./readFileContent.ts');
  const file = path.join(folder, 'doc.pdf');
  const pages = '<< /Type /Page >>\n'.repeat(pageCount);
  // With pageCount 30 the estimate finds 30 marks: the line with /Pages doesn't count, because a
  // letter follows /Page there.
  writeFileSync(file, `%PDF-1.7\n<< /Type /Pages >>\n${pages}%%EOF`);
  const config = new Config({ targetDir: folder });
  config.contentGeneratorConfig = { authType: 'openai', model: 'm', modalities };
  return readFileContent(file, config, options);
}

/** Writes a page image for each page asked for, as the real program does. */
function addRenderer(): void {
  // A call with -v only succeeds. Otherwise $5 is the first page and $7 the last, and the empty
  // loop leaves the last argument in prefix. Pages 3 to 4 give prefix-3.jpg and prefix-4.jpg.
  const script = `#!/bin/sh
[ "$1" = -v ] && exit 0
page=$5
for prefix; do :; done
while [ "$page" -le "$7" ]; do echo x > "$prefix-$page.jpg"; page=$((page+1)); done
`;
  const [bin = ''] = programs.path.split(path.delimiter);
  writeFileSync(path.join(bin, 'pdftoppm'), script, { mode: 0o755 });
}

/**
 * The form feed ends the page. Its 40 characters without spaces are above the 20 a page needs so
 * as not to count as scanned.
 */
const prose = 'This page has a good many words on it, as pages do.\n\f';

test('a model that takes PDFs gets the file; without any program too', async () => {
  const { llmContent } = await read(3, { pdf: true });
  expect(llmContent).toMatchObject({
    inlineData: { mimeType: 'application/pdf', displayName: 'doc.pdf' },
  });
  const [bin] = programs.path.split(path.delimiter);
  vi.stubEnv('PATH', bin);
  vi.resetModules();
  expect((await read(3, {})).llmContent).toContain('[Unsupported pdf file: "doc.pdf"');
});

test('others get the text of the pages asked for, and learn what is left', async () => {
  programs.add('pdfinfo', { stdout: 'Title: x\nPages:          7\n' });
  programs.add('pdftotext', { stdout: prose.repeat(2) });
  // Two form feeds in the output stand for pages 2 and 3. The range is used up then, so nothing is
  // reported as left although the file has 7 pages.
  const result = await read(7, {}, { pages: '2-3' });
  expect(result.llmContent).toMatch(/^\[PDF "doc.pdf", pages 2-3, as text.*\]\nThis page/);
  expect(result.llmContent).not.toContain('are left');
  const [call] = programs.calls('pdftotext').slice(-1);
  expect(call?.arguments).toEqual(expect.arrayContaining(['-layout', '-f', '2', '-l', '3']));
  expect((await read(7, {}, { pages: '9' })).error).toContain('only 7 pages');
});

// When pdfinfo fails, the 30 marks in the file are counted and the message says "about". When it
// answers 31, that wins over the marks.
test.each([
  [undefined, 'appears to have about 30 pages'],
  ['Pages: 31\n', 'has 31 pages'],
])('a long one asks for pages (pdfinfo: %j)', async (stdout, message) => {
  programs.add('pdfinfo', stdout ? { stdout } : { exitCode: 1 });
  programs.add('pdftotext', { stdout: prose.repeat(10) });
  expect((await read(30, { pdf: true })).error).toContain(message);
  const first = await read(30, { pdf: true }, { largePdfBehavior: 'first-pages' });
  expect(first.llmContent).toContain('pages 1-10, as text. ');
  expect(first.isTruncated).toBe(true);
});

test('too much text is refused with fewer pages to ask for', async () => {
  programs.add('pdfinfo', { stdout: 'Pages: 40\n' });
  programs.add('pdftotext', { stdout: 'word '.repeat(30_000) });
  expect((await read(40, {}, { pages: '1-10' })).error).toContain("for example '1-5'");
});

test('scanned pages are shown as images, also to another model, with the text to fall back on', async () => {
  programs.add('pdfinfo', { stdout: 'Pages: 12\n' });
  // Form feeds without a letter: 0 characters for 12 pages count as nearly empty, so images are
  // tried.
  programs.add('pdftotext', { stdout: '\f'.repeat(12) });
  addRenderer();
  const seen = await read(12, { image: true }, { pages: '3-4' });
  expect(seen.llmContent).toMatchObject([
    { text: expect.stringContaining('pages 3-4, as images') },
    { inlineData: { displayName: 'doc.pdf (page 3)' } },
    { inlineData: { displayName: 'doc.pdf (page 4)' } },
  ]);
  // The open range reaches page 12, but a model without images gets at most 8 pages rendered for
  // the bridge, so 9 to 12 remain.
  const prepared = { pages: '1-', preparePdfForVisionBridge: true };
  const { pdfVisionBridgeCandidate: candidate } = await read(12, {}, prepared);
  expect(candidate).toMatchObject({
    renderedRange: { firstPage: 1, lastPage: 8 },
    continuation: { certainty: 'known', firstPage: 9, lastPage: 12 },
    fallback: { llmContent: expect.stringContaining('no text on these pages') },
  });
});

// An open end becomes Infinity, which selectPages cuts down later. Undefined makes readPdfForModel
// refuse the parameter.
test.each([
  ['3', { firstPage: 3, lastPage: 3 }],
  ['2 - 5', { firstPage: 2, lastPage: 5 }],
  ['4-', { firstPage: 4, lastPage: Number.POSITIVE_INFINITY }],
  ['5-2', undefined],
  ['0', undefined],
  ['1-2-3', undefined],
  ['-3', undefined],
  ['100001', undefined],
  ['', undefined],
])('pages %j', async (text, range) => {
  const { parsePDFPageRange } = await import('./pdf.ts');
  expect(parsePDFPageRange(text)).toEqual(range);
});
