/** PDFs by way of outside programs: page counts, text, and pages as images. */
import type { ExecFileException } from 'node:child_process';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { type ExecCommandOptions, execCommand } from '../../utils/process/processRunner.ts';

export interface CommandResult {
  stdout: string;
  stderr: string;
  /** 1 for every failure without an exit code. */
  code: number;
  /**
   * Set when the program printed more than the maxBuffer option allows; what came before that may
   * still be in stdout.
   */
  maxBufferExceeded: boolean;
  timedOut: boolean;
}

export interface PdfPageRange {
  firstPage: number;
  /** Infinite for an open range. */
  lastPage: number;
}

export interface LargePdfRequirement {
  effectivePageCount: number;
  /** The count is exact. */
  hadPdfInfo: boolean;
}

export interface RenderedPage {
  page: number;
  /** A JPEG. */
  bytes: Buffer;
}

/** Never fails. */
export async function runPdfProgram(
  program: string,
  args: readonly string[],
  options: Pick<ExecCommandOptions, 'timeout' | 'maxBuffer' | 'signal'> = {},
): Promise<CommandResult> {
  try {
    const result = await execCommand(program, args, options);
    return { ...result, maxBufferExceeded: false, timedOut: false };
  } catch (error) {
    return describeFailure(error);
  }
}

export function isPdftotextAvailable(): Promise<boolean> {
  // The promise is kept, so calls made at the same time share one run. The answer holds for the
  // life of the process: a program installed later isn't noticed until a restart.
  pdftotextProbe ??= probe('pdftotext');
  return pdftotextProbe;
}

export function isPdftoppmAvailable(): Promise<boolean> {
  pdftoppmProbe ??= probe('pdftoppm');
  return pdftoppmProbe;
}

export async function getPDFPageCount(filePath: string): Promise<number | undefined> {
  // The double dash ends the options, so a path that begins with a dash is still read as a file.
  const { code, stdout } = await runPdfProgram('pdfinfo', ['--', filePath], { timeout: 10_000 });
  const [, count] = /^Pages:\s+(\d+)/m.exec(stdout) ?? [];
  // A missing program, a failure, a timeout and output without a page line all give undefined.
  return code === 0 && count ? Number(count) : undefined;
}

/** Takes `3`, `2-5` and `4-`. */
export function parsePDFPageRange(pages: string): PdfPageRange | undefined {
  // The dash is captured apart from the last number, to tell 4 from 4-: the first means one page,
  // the second runs to Infinity.
  const [, first, dash, last] = /^(\d+)(?:\s*(-)(?:\s*(\d+))?)?$/.exec(pages.trim()) ?? [];
  if (!first) return undefined;
  const firstPage = Number(first);
  const lastPage = last ? Number(last) : dash ? Number.POSITIVE_INFINITY : firstPage;
  const isValid = (page: number) => page >= 1 && page <= MAX_PDF_PAGE_NUMBER;
  // An open range skips the upper limit, which Infinity could not meet. Page 0 and reversed ranges
  // such as 5-2 are refused.
  if (!isValid(firstPage) || (last && !isValid(lastPage)) || lastPage < firstPage) return undefined;
  return { firstPage, lastPage };
}

export function buildLargePDFGuidance(
  displayName: string,
  { effectivePageCount, hadPdfInfo }: LargePdfRequirement,
): string {
  const source = hadPdfInfo ? 'has' : 'appears to have about';
  return `PDF "${displayName}" ${source} ${effectivePageCount} pages, which is too many to read at once. Use the 'pages' parameter to read a specific page range such as '1-5'. Maximum ${PDF_MAX_PAGES_PER_READ} pages per request.`;
}

export function buildPDFTextTooLargeGuidance(
  displayName: string,
  estimatedTokens: number,
  pages?: string,
): string {
  const start = `PDF text extracted from "${displayName}" is too large to return safely (${estimatedTokens} estimated tokens; limit ${PDF_TEXT_RESULT_MAX_TOKENS}).`;
  return `${start} ${adviseFewerPages(pages ? parsePDFPageRange(pages) : undefined)}`;
}

/** The text of these pages, laid out as on the page. */
export function extractPdfText(
  filePath: string,
  { firstPage, lastPage }: PdfPageRange,
  signal?: AbortSignal,
): Promise<CommandResult> {
  const args = ['-layout', '-enc', 'UTF-8', '-f', `${firstPage}`];
  // Without a last page the program goes on to the end of the document.
  if (Number.isFinite(lastPage)) args.push('-l', `${lastPage}`);
  // The closing dash sends the text to stdout, where maxBuffer limits it.
  return runPdfProgram('pdftotext', [...args, '--', filePath, '-'], {
    timeout: EXTRACTION_TIMEOUT_MS,
    maxBuffer: MAX_TEXT_BYTES,
    signal,
  });
}

/** Fails with what the program has to say. */
export async function renderPdfPages(
  filePath: string,
  { firstPage, lastPage }: PdfPageRange,
  signal?: AbortSignal,
): Promise<RenderedPage[]> {
  // A folder of its own, so that the files listed afterwards all come from this run.
  const folder = await mkdtemp(path.join(tmpdir(), 'tarn-pdf-'));
  try {
    const range = ['-f', `${firstPage}`, '-l', `${lastPage}`];
    const { code, stderr } = await runPdfProgram(
      'pdftoppm',
      ['-jpeg', '-r', RENDER_DPI, ...range, '--', filePath, path.join(folder, 'page')],
      { timeout: EXTRACTION_TIMEOUT_MS, signal },
    );
    // runPdfProgram turns an abort into an ordinary failed result, so it has to be raised here.
    signal?.throwIfAborted();
    const names = await readdir(folder);
    // Pages written before a failure are still returned; it is an error only when there are none.
    if (code !== 0 && names.length === 0) {
      throw new Error(stderr.trim().split('\n')[0] || 'The pages could not be rendered.');
    }
    // Page numbers come from the file names and are sorted as numbers, whether padded or not:
    // page-07.jpg is page 7. Other names give NaN, which fails the comparison and is dropped.
    const pages = names
      .map(name => ({ name, page: Number(/-(\d+)\.jpe?g$/.exec(name)?.[1]) }))
      .filter(({ page }) => page > 0)
      .sort((a, b) => a.page - b.page);
    // The await is needed: without it the folder would be removed while the pages are still being
    // read.
    return await Promise.all(
      pages.map(async ({ name, page }) => ({
        page,
        bytes: await readFile(path.join(folder, name)),
      })),
    );
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

let pdftotextProbe: Promise<boolean> | undefined;
let pdftoppmProbe: Promise<boolean> | undefined;

async function probe(program: string): Promise<boolean> {
  // A program that can't be started gets code 1 from describeFailure, so it counts as not
  // available.
  return (await runPdfProgram(program, ['-v'], { timeout: 5_000 })).code === 0;
}

function describeFailure(error: unknown): CommandResult {
  // What Node adds to the error of a program.
  const failure: Partial<ExecFileException> = error instanceof Error ? error : {};
  // The code is a number when the program exited by itself, and a text such as ENOENT when it
  // could not be started; texts become 1.
  const { code, stdout = '', stderr, killed, signal } = failure;
  // Node also kills a program that prints too much, so this case is told apart first and not taken
  // for a timeout.
  const maxBufferExceeded = code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER';
  return {
    stdout,
    stderr: stderr || getErrorMessage(error),
    code: typeof code === 'number' ? code : 1,
    maxBufferExceeded,
    timedOut: !maxBufferExceeded && killed === true && (!signal || signal === 'SIGTERM'),
  };
}

function adviseFewerPages(range: PdfPageRange | undefined): string {
  if (!range) {
    return "Use the 'pages' parameter with a narrower range, for example '1-2' or a single page.";
  }
  const { firstPage } = range;
  // An open range is treated as one full request: from page 4 it is taken to end at 23.
  const lastPage = Number.isFinite(range.lastPage)
    ? range.lastPage
    : firstPage + PDF_MAX_PAGES_PER_READ - 1;
  if (firstPage === lastPage) {
    return 'The selected page exceeds the output limit. Use a native PDF-capable model, split the page content externally, or extract a smaller section with another tool.';
  }
  // Proposes the first half: 1-10 leads to 1-5, and the open range from 4 to 4-13. For 2-3 the
  // middle is 2, so a single page is advised.
  const suggestedEnd = Math.floor((firstPage + lastPage) / 2);
  if (suggestedEnd === firstPage) {
    return `Use the 'pages' parameter with a single page, for example '${firstPage}'.`;
  }
  return `Use the 'pages' parameter with fewer pages, for example '${firstPage}-${suggestedEnd}' or a single page.`;
}

export const PDF_MAX_PAGES_PER_READ = 20;
export const PDF_TEXT_RESULT_MAX_TOKENS = 25_000;
/**
 * Bounds the numbers a caller may write, whatever the document's real length.
 */
const MAX_PDF_PAGE_NUMBER = 100_000;
const MAX_TEXT_BYTES = 20 * 1024 * 1024;
/**
 * Applies to each run of text extraction or rendering, however many pages it covers.
 */
const EXTRACTION_TIMEOUT_MS = 60_000;
/**
 * A text, because it is passed as a program argument. A page of 8.5 by 11 inches becomes 1275 by
 * 1650 pixels.
 */
const RENDER_DPI = '150';
