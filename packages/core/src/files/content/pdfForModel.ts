/*
 * Turns a PDF into an answer in a form the model can take: the document itself, its text, or
 * images of its pages. readPdfForModel checks the range, finds a path that outside programs can
 * open, counts the pages and gathers this in one Pdf object, which the later steps only read.
 * readPages tries the forms in order and ends with a refusal when none worked. Answers as text or
 * images open with a line that names the pages shown and, if more may follow, how to go on.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Part } from '../../engine/content/contentTypes.ts';
import { getMaxInlineMediaBytes } from '../../engine/content/inlineMedia.ts';
import { getCurrentModalities } from '../../models/currentModalities.ts';
import type { InputModalities } from '../../models/modelModalities.ts';
import { ToolErrorType } from '../../tools/base/toolTypes.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { estimateTextTokens } from '../../utils/text/textTokens.ts';
import { imagePart } from './imageForModel.ts';
import { renderImageOverview } from './imageView.ts';
import { chunksFromHandle } from './largeTextReader.ts';
import {
  buildLargePDFGuidance,
  buildPDFTextTooLargeGuidance,
  extractPdfText,
  getPDFPageCount,
  isPdftoppmAvailable,
  isPdftotextAvailable,
  PDF_MAX_PAGES_PER_READ,
  PDF_TEXT_RESULT_MAX_TOKENS,
  type PdfPageRange,
  parsePDFPageRange,
  renderPdfPages,
} from './pdf.ts';
import {
  type FileReadResult,
  type PageSpan,
  type PdfContinuation,
  type ReaderConfig,
  type ReadForModelOptions,
  type ReadSource,
  readFailure,
  unsupportedModalityMessage,
} from './readResult.ts';
import { readWholeHandle } from './textRange.ts';

/** As a document if the model takes PDFs, else as text, else as images of the pages. */
export async function readPdfForModel(
  source: ReadSource,
  config: ReaderConfig,
  options: ReadForModelOptions,
): Promise<FileReadResult> {
  // Both "no pages asked for" and "can't be parsed" give undefined here, so the next check looks
  // at options.pages as well. '5-2' is refused, a missing value is not.
  const range = options.pages === undefined ? undefined : parsePDFPageRange(options.pages);
  if (options.pages !== undefined && !range) {
    return readFailure(invalidPagesMessage(options.pages), ToolErrorType.INVALID_TOOL_PARAMS);
  }
  // All work with filePath has to be finished inside this callback: the path may be a temporary
  // copy that is removed when the callback settles.
  return withProgramPath(source, async filePath => {
    const exactCount = await getPDFPageCount(filePath);
    // The estimate only decides whether the file is too long, and is named in the guidance.
    // Selecting pages and telling what is left rely on exactCount alone, as the estimate can miss
    // pages.
    const pageCount = exactCount ?? (await estimatePageCount(source, options.signal));
    const { displayName } = source;
    // Only an exact count may refuse a range; an estimate that is too low would refuse pages that
    // exist.
    if (exactCount && range && range.firstPage > exactCount) {
      const message = `PDF "${displayName}" has only ${exactCount} pages.`;
      return readFailure(message, ToolErrorType.INVALID_TOOL_PARAMS);
    }
    // Ten pages still pass without a range, eleven don't. An unknown count is not too long, so
    // such a file is treated as whole.
    const isTooLong = !range && pageCount !== undefined && pageCount > PAGES_WITHOUT_RANGE;
    if (isTooLong && options.largePdfBehavior !== 'first-pages') {
      const need = { effectivePageCount: pageCount, hadPdfInfo: exactCount !== undefined };
      const guidance = buildLargePDFGuidance(displayName, need);
      return readFailure(guidance, ToolErrorType.INVALID_TOOL_PARAMS);
    }
    const pdf: Pdf = {
      source,
      filePath,
      options,
      exactCount,
      range,
      isWhole: !range && !isTooLong,
      selected: selectPages(range, exactCount),
      modalities: getCurrentModalities(config),
    };
    const result = await readPages(pdf);
    // Part of a file is marked as truncated even if all pages asked for are there. Otherwise
    // isCacheableReadResult could take it for the whole file.
    return pdf.isWhole ? result : { ...result, isTruncated: true };
  });
}

export function invalidPagesMessage(pages: string): string {
  return `Invalid pages: "${pages}". Use a page such as '3', a range such as '2-5', or '4-' for all from page 4 on.`;
}

/**
 * What is settled before reading starts. The steps share it, so that they agree on the pages and
 * on what is left.
 */
interface Pdf {
  source: ReadSource;
  /** Where outside programs find the file. */
  filePath: string;
  options: ReadForModelOptions;
  /**
   * Undefined when the pages could not be counted exactly; what is left is then reported as
   * uncertain.
   */
  exactCount: number | undefined;
  /** What was asked for. */
  range: PdfPageRange | undefined;
  /** All pages, as far as known. */
  isWhole: boolean;
  /** What one read can give of it. */
  selected: PageSpan;
  modalities: InputModalities;
}

async function readPages(pdf: Pdf): Promise<FileReadResult> {
  const { source, options, modalities } = pdf;
  const isDocument = modalities.pdf && source.size <= getMaxInlineMediaBytes();
  // A part is tried as text first, even for a model that takes PDFs, since the document can only
  // be sent whole.
  if (isDocument && pdf.isWhole) return readDocument(pdf);

  const text = (await isPdftotextAvailable()) ? await readPdfText(pdf) : undefined;
  // A failed extraction is flagged as nearly empty too, so it goes on to images. Text over the
  // token limit is not, so its guidance is returned here.
  if (text && !text.isNearlyEmpty) return text.result;

  // For the bridge, pages are rendered although the model itself takes no images.
  const canShowPages = modalities.image || options.preparePdfForVisionBridge;
  if (canShowPages && (await isPdftoppmAvailable())) {
    try {
      const pages = await readRenderedPages(pdf, text?.result);
      if (pages) return pages;
    } catch (error) {
      // A cancelled read has to throw; without this line it would end in one of the fallbacks
      // below.
      options.signal?.throwIfAborted();
      // The rendering error is reported only if there is nothing else to give. With a text result
      // or a sendable document it is dropped, and the code below answers.
      if (!text && !isDocument) {
        return readFailure(
          `Could not read PDF "${source.displayName}": ${getErrorMessage(error)}`,
          ToolErrorType.EXECUTION_FAILED,
        );
      }
    }
  }
  if (isDocument) return readDocument(pdf);
  // The text may be a failure message here, or the note that these pages have no text.
  return text?.result ?? createPdfRefusal(source);
}

async function readDocument({ source, options, range }: Pdf): Promise<FileReadResult> {
  const { displayName } = source;
  const bytes = await readWholeHandle(source.handle, options.signal);
  const document = imagePart(displayName, 'application/pdf', bytes);
  // Used only with a range: the model then gets more than it asked for, and has to be told which
  // pages were meant.
  const note = `[The whole of ${displayName}; the pages asked for are ${options.pages}.]`;
  return {
    llmContent: range ? [{ text: note }, document] : document,
    returnDisplay: `Read pdf file: ${displayName}`,
  };
}

/**
 * The result may itself be a failure. The flag tells readPages whether to try images before
 * settling for it.
 */
interface PdfText {
  result: FileReadResult;
  /** Scanned pages have hardly any text. */
  isNearlyEmpty: boolean;
}

async function readPdfText(pdf: Pdf): Promise<PdfText> {
  const { source, filePath, options, selected } = pdf;
  const { displayName } = source;
  const extracted = await extractPdfText(filePath, selected, options.signal);
  // Checked before the exit code, so that a cancelled run isn't reported as a fault of the PDF.
  options.signal?.throwIfAborted();
  const { stdout, stderr, code, maxBufferExceeded, timedOut } = extracted;
  // Output cut off at the buffer limit is no failure here; what arrived goes on to the token
  // check.
  if (code !== 0 && !maxBufferExceeded) {
    const reason = timedOut ? 'it took too long' : stderr.trim().split('\n')[0];
    const message = `Could not read the text of PDF "${displayName}": ${reason}`;
    const result = readFailure(message, ToolErrorType.EXECUTION_FAILED);
    return { result, isNearlyEmpty: true };
  }
  const tokens = estimateTextTokens(stdout);
  if (tokens > PDF_TEXT_RESULT_MAX_TOKENS) {
    // The pages to be narrowed down: as asked for, or '1-10' when only the first pages of a long
    // file were read, or undefined for a whole file.
    const used = options.pages ?? (pdf.isWhole ? undefined : `1-${selected.lastPage}`);
    const guidance = buildPDFTextTooLargeGuidance(displayName, tokens, used);
    const result = readFailure(guidance, ToolErrorType.INVALID_TOOL_PARAMS);
    // Not nearly empty, so that the advice to ask for fewer pages is returned and no images are
    // rendered in its place.
    return { result, isNearlyEmpty: false };
  }
  // Each page ends with a form feed.
  const pageCount = Math.max(1, stdout.split('\f').length - 1);
  // Spaces, line feeds and form feeds don't count. Two pages with 39 characters are nearly empty,
  // since 39 < 2 × 20; with 40 they are not.
  const characters = stdout.replace(/\s/g, '').length;
  const text = stdout.replace(/\f/g, '\n').trimEnd();
  const { firstPage } = selected;
  // If pages 1 to 10 were selected and four form feeds came back, this gives 1 to 4.
  const shown = { firstPage, lastPage: Math.min(selected.lastPage, firstPage + pageCount - 1) };
  // Fewer pages than selected means that the document ended there, so no continuation is offered
  // even when the exact count is unknown.
  const isEnd = shown.lastPage < selected.lastPage;
  const continuation = isEnd ? undefined : findContinuation(pdf, shown);
  const header = `PDF "${displayName}", ${describePages(shown)}, as text.`;
  return {
    result: {
      llmContent: `[${header}${describeContinuation(continuation)}]\n${text || '(no text on these pages)'}`,
      returnDisplay: `Read text of pdf file: ${displayName}`,
      ...(continuation && { isTruncated: true }),
    },
    isNearlyEmpty: characters < pageCount * MIN_CHARACTERS_PER_PAGE,
  };
}

/**
 * The pages have to come in ascending order, because the last one sets the end of the range that
 * is reported. The text result is only passed on, as the fallback for the bridge.
 */
async function readRenderedPages(
  pdf: Pdf,
  text: FileReadResult | undefined,
): Promise<FileReadResult | undefined> {
  const { source, options, modalities, selected } = pdf;
  const isForBridge = !modalities.image;
  const most = isForBridge ? MAX_BRIDGED_PAGES : PDF_MAX_PAGES_PER_READ;
  const wanted = {
    firstPage: selected.firstPage,
    lastPage: Math.min(selected.lastPage, selected.firstPage + most - 1),
  };
  const pages = await renderPdfPages(pdf.filePath, wanted, options.signal);
  const last = pages.at(-1);
  // Undefined sends readPages on to the document, the text or the refusal.
  if (!last) return undefined;
  const images: Part[] = [];
  for (const { page, bytes } of pages) {
    // A page over the inline limit is replaced by a rendered overview of it; the others go out as
    // they came.
    const fits = bytes.length <= getMaxInlineMediaBytes();
    const image = fits
      ? bytes
      : (await renderImageOverview(source.path, options.signal, bytes)).bytes;
    images.push(imagePart(`${source.displayName} (page ${page})`, 'image/jpeg', image));
  }
  const renderedRange = { firstPage: wanted.firstPage, lastPage: last.page };
  // If the renderer stopped before the last page wanted, the document ended there. With 12 known
  // pages and 1 to 8 rendered, 9 to 12 are left.
  const continuation =
    last.page < wanted.lastPage ? undefined : findContinuation(pdf, renderedRange);
  const header = `PDF "${source.displayName}", ${describePages(renderedRange)}, as images.`;
  return {
    llmContent: [{ text: `[${header}${describeContinuation(continuation)}]` }, ...images],
    returnDisplay: `Read pdf file: ${source.displayName}`,
    ...(continuation && { isTruncated: true }),
    ...(isForBridge && {
      pdfVisionBridgeCandidate: {
        fallback: text ?? createPdfRefusal(source),
        renderedRange,
        ...(continuation && { continuation }),
      },
    }),
  };
}

function createPdfRefusal({ displayName }: ReadSource): FileReadResult {
  const hint = 'With the program pdftotext (package poppler-utils) its text can be read.';
  return {
    llmContent: `${unsupportedModalityMessage('pdf', displayName)} ${hint}`,
    returnDisplay: `Skipped pdf file: ${displayName}`,
    isTruncated: true,
  };
}

/**
 * Takes the smallest of the end asked for, the most one read gives, and the exact count. '4-' on a
 * file of 7 pages gives 4 to 7. The first page must not lie behind the exact count, which
 * readPdfForModel has checked; otherwise the span would be reversed.
 */
function selectPages(range: PdfPageRange | undefined, exactCount: number | undefined): PageSpan {
  const { firstPage, lastPage } = range ?? { firstPage: 1, lastPage: PAGES_WITHOUT_RANGE };
  const most = firstPage + PDF_MAX_PAGES_PER_READ - 1;
  return { firstPage, lastPage: Math.min(lastPage, most, exactCount ?? most) };
}

/** What comes behind these pages, of those that were asked for. */
function findContinuation(
  { exactCount, range }: Pdf,
  { lastPage }: PageSpan,
): PdfContinuation | undefined {
  // An open range has Infinity as its end, which is no page that was asked for.
  const requestedLastPage = range && Number.isFinite(range.lastPage) ? range.lastPage : undefined;
  const end = Math.min(
    requestedLastPage ?? Number.POSITIVE_INFINITY,
    exactCount ?? Number.POSITIVE_INFINITY,
  );
  // With '2-5' on 12 pages and page 3 shown last, the end is 5, so 4 to 5 are left. If neither end
  // is known, it is Infinity and there may be more.
  if (lastPage >= end) return undefined;
  const firstPage = lastPage + 1;
  if (exactCount) return { certainty: 'known', firstPage, lastPage: end };
  return { certainty: 'uncertain', firstPage, ...(requestedLastPage && { requestedLastPage }) };
}

function describePages({ firstPage, lastPage }: PageSpan): string {
  return lastPage === firstPage ? `page ${firstPage}` : `pages ${firstPage}-${lastPage}`;
}

/**
 * Begins with a space because it is put right behind the full stop of the header. The advice stays
 * open, such as '4-', even if the range asked for had an end.
 */
function describeContinuation(continuation: PdfContinuation | undefined): string {
  if (!continuation) return '';
  const { firstPage } = continuation;
  const next = `To go on, read with pages '${firstPage}-'.`;
  return continuation.certainty === 'known'
    ? ` Pages ${firstPage}-${continuation.lastPage} are left. ${next}`
    : ` There may be more pages. ${next}`;
}

/** Pages in compressed parts of the file are not found; then nothing is known. */
async function estimatePageCount(
  { handle, size }: ReadSource,
  signal: AbortSignal | undefined,
): Promise<number | undefined> {
  let count = 0;
  let rest = '';
  for await (const chunk of chunksFromHandle(handle, 0, size, signal)) {
    // In latin1 one byte is one character, so binary data can't break the decoding at a chunk
    // border, and lengths are in bytes.
    const text = rest + chunk.toString('latin1');
    // A mark that may go on in the next chunk is looked at then.
    const end = text.length - MARK_LENGTH;
    for (const { index } of text.matchAll(/\/Type\s{0,8}\/Page(?![A-Za-z])/g)) {
      // A mark at or behind end lies wholly in rest and is counted with the next chunk, so none is
      // counted twice. If the text is shorter than MARK_LENGTH, end is negative and all of it is
      // kept.
      if (index < end) count++;
    }
    rest = text.slice(Math.max(0, end));
  }
  // No chunk follows the last rest, so its marks are counted here.
  count += rest.match(/\/Type\s{0,8}\/Page(?![A-Za-z])/g)?.length ?? 0;
  // Zero marks means that the count is unknown, not that the file is empty.
  return count || undefined;
}

/** Outside programs open files by path. One that may lead elsewhere by now is replaced by a copy. */
async function withProgramPath<Result>(
  source: ReadSource,
  run: (filePath: string) => Promise<Result>,
): Promise<Result> {
  if (!source.isHandleBinding) return run(source.path);
  const folder = await mkdtemp(path.join(tmpdir(), 'tarn-pdf-'));
  try {
    const copy = path.join(folder, 'file.pdf');
    // Read through the handle, so the programs see the very file that was opened. The mode keeps
    // other users of the machine out.
    await writeFile(copy, await readWholeHandle(source.handle), { mode: 0o600 });
    // The await is needed: without it, finally would remove the copy while a program still reads
    // it.
    return await run(copy);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * Also how many pages are read of a long file when only its first pages are wanted.
 */
const PAGES_WITHOUT_RANGE = 10;
/** As many images as are described at once. */
const MAX_BRIDGED_PAGES = 8;
/**
 * An average over the pages that were read, not a demand on each one.
 */
const MIN_CHARACTERS_PER_PAGE = 20;
/**
 * Must exceed the longest match and the character looked at behind it: 5 + 8 + 5 + 1 = 19.
 */
const MARK_LENGTH = 32;
