/*
 * Reads one file for the model and records what was seen, so that a repeated request can be
 * answered with a short notice and other tools can tell whether the file may be changed. A call
 * first looks for such known text, then locates and reads the file, records the read and turns the
 * outcome into a tool result. Rendered PDF pages take one more step through the vision bridge, and
 * if that fails, the fallback that came with them is used. The file is recorded before this step,
 * so the record describes the read and not the description of its pages.
 */
import { stat } from 'node:fs/promises';
import type { Config } from '../../config/config.ts';
import { toParts } from '../../engine/content/parts.ts';
import { isImagePart } from '../../engine/visionBridge/bridgeTexts.ts';
import { parsePDFPageRange } from '../../files/content/pdf.ts';
import { invalidPagesMessage } from '../../files/content/pdfForModel.ts';
import {
  type FileContentResult,
  isCacheableReadResult,
  readFileContent,
} from '../../files/content/readFileContent.ts';
import type {
  FileReadResult,
  PdfVisionBridgeCandidate,
  ReadForModelOptions,
} from '../../files/content/readResult.ts';
import { getRangeReadByteLimit, HEADER_CHARS } from '../../files/content/textForModel.ts';
import { describeKnownBeginning, UNCHANGED_FILE } from '../../files/fileReadCache.ts';
import { locateFile } from '../../files/fileSystemService.ts';
import { findMisplacedPath } from '../../files/missingFile.ts';
import { makeRelative, resolvePath, shortenPath } from '../../utils/paths/paths.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import {
  Kind,
  type PermissionDecision,
  type ToolLocation,
  type ToolResult,
} from '../base/toolTypes.ts';
import { judgeLook } from '../search/searchScope.ts';
import { reportFileOperation } from './fileReport.ts';

/**
 * A call with nothing but `file_path` counts as plain, and just such a call may be answered from
 * the cache.
 */
export interface ReadFileToolParams {
  file_path: string;
  offset?: number;
  limit?: number;
  pages?: string;
  byte_offset?: number;
  /**
   * On a scale from 0 to 1000, not in pixels: [0, 0, 500, 1000] is the left half of an image of
   * any size.
   */
  region?: [x1: number, y1: number, x2: number, y2: number];
}

const describe = (text: string) => `Reads one file: text, an image, a PDF or a Jupyter notebook.

- ${text} If you get only a part, a first line in square brackets says which lines they are and how to go on. That line is not part of the file.
- To find out where something is, use ${ToolNames.GREP_SEARCH} instead of reading many files.`;
const EXACT_TEXT =
  'Text comes exactly as it stands in the file, without line numbers, so that you can quote it in an edit.';
const NUMBERED_TEXT = 'Text comes with the number of each line in front.';

/** Agents that change no files answer with places in them. */
function numbersLines(config: Pick<Config, 'getDisabledTools'>): boolean {
  // One of the two tools is enough to need the exact text, because numbers in front of the lines
  // would spoil a quotation.
  const disabled = config.getDisabledTools();
  return disabled.has(ToolNames.EDIT) && disabled.has(ToolNames.WRITE_FILE);
}

/**
 * Bounds and types are stated here. What depends on several values, such as the order of the
 * region's corners, is left to `validate`.
 */
const PARAMETERS = {
  type: 'object',
  properties: {
    file_path: {
      type: 'string',
      description: 'The file to read, absolute or relative to the working folder.',
    },
    offset: {
      type: 'integer',
      minimum: 0,
      description: 'The first line to read: its line number minus 1.',
    },
    limit: {
      type: 'integer',
      minimum: 1,
      description: 'The number of lines to read, 2,000 if left out.',
    },
    pages: {
      type: 'string',
      description:
        "Only for PDFs, and needed above 10 pages: '3', '1-5' or '4-', up to 20 at once.",
    },
    byte_offset: {
      type: 'integer',
      minimum: 0,
      description:
        'Only for texts over 256 MB: the position in bytes from which offset counts its lines.',
    },
    region: {
      type: 'array',
      items: { type: 'number', minimum: 0, maximum: 1000 },
      minItems: 4,
      maxItems: 4,
      description:
        'Only for images: a part to see in full detail, as [left, top, right, bottom], from 0 to 1000.',
    },
  },
  required: ['file_path'],
  additionalProperties: false,
};

export const ReadFileTool = defineTool<ReadFileToolParams>({
  name: ToolNames.READ_FILE,
  // Depends on the config, so that the model is told the same form of text that `execute` asks for
  // through `numbersLines`.
  description: config => describe(numbersLines(config) ? NUMBERED_TEXT : EXACT_TEXT),
  kind: Kind.Read,
  schema: PARAMETERS,
  isOutputMarkdown: false,
  // Returns the message for the first problem found, or null when the call may be built.
  validate(params, config) {
    if (!params.file_path.trim()) return 'file_path must not be empty.';
    const misplaced = findMisplacedPath(params.file_path, config.getTargetDir());
    if (misplaced) return misplaced;
    // Tests for undefined, so an empty string is parsed as a range too and not taken for a missing
    // one.
    if (params.pages !== undefined && !parsePDFPageRange(params.pages)) {
      return invalidPagesMessage(params.pages);
    }
    if (params.region) {
      const [x1, y1, x2, y2] = params.region;
      if (x1 > x2 || y1 > y2) return 'region must be [left, top, right, bottom].';
    }
    return null;
  },
  invoke: (params, config) => new ReadFileToolInvocation(config, params),
});

export class ReadFileToolInvocation extends BaseToolInvocation<ReadFileToolParams> {
  private readonly config: Config;
  private readonly path: string;
  /**
   * Undefined until `setTextRoom` is called. It is read when `execute` starts the read, so a later
   * call has no effect on it.
   */
  private textRoom: number | undefined;

  constructor(config: Config, params: ReadFileToolParams) {
    super(params);
    this.config = config;
    // Resolved once, so that the question, the permission and the read all mean the same file.
    this.path = resolvePath(config.getTargetDir(), params.file_path);
  }

  getDescription(): string {
    const { pages, offset, limit } = this.params;
    const path = shortenPath(makeRelative(this.path, this.config.getTargetDir()));
    // A page range comes first: offset and limit are not mentioned beside it.
    if (pages) return `${path} (pages ${pages})`;
    if (offset !== undefined && limit !== undefined) {
      return `${path} (lines ${offset + 1}-${offset + limit})`;
    }
    if (offset !== undefined) return `${path} (from line ${offset + 1})`;
    return limit === undefined ? path : `${path} (first ${limit} lines)`;
  }

  override toolLocations(): ToolLocation[] {
    const { offset } = this.params;
    // The offset counts lines from 0 and a location from 1. Without an offset, no line is named.
    return [{ path: this.path, ...(offset !== undefined && { line: offset + 1 }) }];
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    return judgeLook(this.config, this.path);
  }

  /**
   * Guesses the length of the answer from the file's size, without reading it. For 100,000 bytes
   * with offset 1,000 and limit 200, 75,000 are left after the skipped lines, the limit allows
   * 20,000, and the smaller number counts if the byte limit permits. A missing file counts as
   * empty, which leaves the room for the header.
   */
  async estimateText(): Promise<number> {
    const status = await stat(this.path).catch(() => undefined);
    const { offset = 0, limit = Number.POSITIVE_INFINITY } = this.params;
    // An offset beyond the end would give a negative rest, hence the lower bound of 0.
    const rest = Math.max(0, (status?.size ?? 0) - offset * SHORT_LINE_CHARS);
    const size = Math.min(rest, limit * USUAL_LINE_CHARS);
    return Math.min(size, getRangeReadByteLimit(this.config)) + HEADER_CHARS;
  }

  setTextRoom(chars: number): void {
    this.textRoom = chars;
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const { file_path: _path, offset, limit, pages, byte_offset: byteOffset, region } = this.params;
    // A call that names a part gets that part even when the whole is known, since it may be meant
    // to show it again.
    const isPlain = [offset, limit, pages, byteOffset, region].every(it => it === undefined);
    const known = isPlain ? await this.findKnownText(signal) : undefined;
    if (known) return { llmContent: known, returnDisplay: 'Unchanged since it was last read' };
    // The zeros are never used: the region is passed on just when one was given.
    const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = region ?? [];
    // Asked once for both options below, so images and PDFs are prepared for the same decision.
    const willBridge = this.willBridgeImages();
    const options: ReadForModelOptions = {
      offset,
      limit,
      pages,
      byteOffset,
      signal,
      textRoom: this.textRoom,
      numbersLines: numbersLines(this.config),
      ...(region && { region: { x1, y1, x2, y2 } }),
      preserveUnsupportedImage: willBridge,
      preparePdfForVisionBridge: willBridge,
    };
    const place = await locateFile(this.config, this.path);
    // The text may be read from another place than the one asked for. The model should go on
    // seeing the path it knows.
    if (place !== this.path) options.displayPath = this.path;
    const read = await readFileContent(place, this.config, options);
    // Called for failed reads too; `recordRead` itself leaves those out.
    this.recordRead(read, isPlain);
    if (read.error === undefined) {
      reportFileOperation(this.config, ToolNames.READ_FILE, 'read', this.path, read.llmContent);
    }
    return toToolResult(await this.describePdfPages(read, signal));
  }

  /**
   * Puts the candidate's fallback in place of the images and drops the candidate. A result without
   * one comes back unchanged, so the notice is then not added.
   */
  restorePdfFallback(result: ReadFileResult, notice: string): ReadFileResult {
    const { pdfVisionBridgeCandidate: candidate, ...rest } = result;
    if (!candidate) return result;
    const { llmContent, returnDisplay, error, errorType } = candidate.fallback;
    const range = this.formatPdfBridgeRange(candidate, 'rendered');
    // The fallback's fields come after `rest` and so win, even where its error is undefined.
    return {
      ...rest,
      llmContent,
      error,
      errorType,
      returnDisplay: `${returnDisplay} (${range})`,
      pdfVisionBridgeNotice: notice,
    };
  }

  formatPdfBridgeRange(
    { renderedRange, continuation }: PdfVisionBridgeCandidate,
    action: string,
  ): string {
    // Says how far the pages went, for example "rendered PDF pages 1-8; remaining pages 9-12". If
    // it is not known whether more pages exist, it says from which page they may, and adds the
    // last page asked for when there was one.
    const start = `${action} PDF pages ${renderedRange.firstPage}-${renderedRange.lastPage}`;
    if (!continuation) return start;
    if (continuation.certainty === 'known') {
      return `${start}; remaining pages ${continuation.firstPage}-${continuation.lastPage}`;
    }
    const { firstPage, requestedLastPage } = continuation;
    const end = requestedLastPage ? ` through page ${requestedLastPage}` : '';
    return `${start}; additional pages may exist from page ${firstPage}${end}`;
  }

  /** The scheduler bridges other images; but only here is a text to fall back on. */
  private async describePdfPages(
    result: ReadFileResult,
    signal: AbortSignal,
  ): Promise<ReadFileResult> {
    const { pdfVisionBridgeCandidate: candidate, ...rest } = result;
    const bridge = this.config.getVisionBridge();
    // Without rendered pages or without a bridge there is nothing to describe, and the result goes
    // on as it is.
    if (!candidate || !bridge) return result;
    const images = toParts(result.llmContent).filter(isImagePart);
    const { renderedRange, continuation } = candidate;
    // Takes the page off the name of the first image: "a.pdf (page 3)" becomes "a.pdf". Without
    // images the name stays empty.
    const displayName = images[0]?.inlineData?.displayName?.replace(/ \(page \d+\)$/, '') ?? '';
    const source = { displayName, renderedRange, ...(continuation && { continuation }) };
    const answer = await bridge.runVisionBridge(this.config, images, signal, '', source);
    // Must come before the status is looked at. Otherwise a cancelled call could pass for a failed
    // bridge and return the fallback as if all were well.
    signal.throwIfAborted();
    const notice = bridge.formatVisionBridgeNotice(answer);
    if (answer.status !== 'success') return this.restorePdfFallback(result, notice);
    return {
      ...rest,
      llmContent: answer.parts,
      pdfVisionBridgeNotice: notice,
      returnDisplay: `${result.returnDisplay} (${this.formatPdfBridgeRange(candidate, 'transcribed')})`,
    };
  }

  private willBridgeImages(): boolean {
    return this.config.getVisionBridge()?.shouldRunVisionBridge(this.config) ?? false;
  }

  /** Says so when the text still stands in the history, and the file has not changed since. */
  private async findKnownText(signal: AbortSignal): Promise<string | undefined> {
    if (this.config.getFileReadCacheDisabled()) return undefined;
    const place = await locateFile(this.config, this.path);
    // A status that can't be had is no error here: the normal read follows and reports what is
    // wrong.
    const status = await stat(place, { bigint: true }).catch(() => undefined);
    // Files that the system makes up, as in /proc, look the same whatever they say: empty.
    if (!status?.size) return undefined;
    const cache = this.config.getFileReadCache();
    const check = cache.check(status);
    // A file that changed or was never read has to be read now.
    if (check.state !== 'fresh') return undefined;
    const { wasReadWhole, isCacheable, beginning } = check.entry;
    // A whole, cacheable read gets the general notice. Otherwise a known beginning is described
    // with the way to the rest, and if there is none, the file is read.
    const known =
      wasReadWhole && isCacheable ? UNCHANGED_FILE : beginning && describeKnownBeginning(beginning);
    if (!known) return undefined;
    // In an editor the user may have typed on without saving it.
    const isAsSeen = await this.config.getFileSystemService()?.isAsLastSeen?.(this.path, signal);
    // Only a clear no counts. Undefined means that nobody could compare, and then the check of the
    // file's status stands.
    if (isAsSeen === false) return undefined;
    // A model that asks again all the same may not see the text: it then gets it.
    cache.markReadEvictedFromHistory(status);
    return known;
  }

  /**
   * Leaves out failed reads, since other tools would take the record as proof that the model has
   * seen the text.
   */
  private recordRead(read: FileContentResult, isPlain: boolean): void {
    if (!read.stats || read.error !== undefined || this.config.getFileReadCacheDisabled()) return;
    // The seen lines let several partial reads add up to a whole one. `isPlain` tells the cache
    // whether the call asked for a part.
    this.config.getFileReadCache().recordRead(this.path, read.stats, {
      full: !read.isTruncated,
      cacheable: isCacheableReadResult(read),
      seenLines: read.seenLines,
      isPlain,
    });
  }
}

interface ReadFileResult extends FileReadResult {
  pdfVisionBridgeNotice?: string;
}

/**
 * Picks the fields by name, so that internal ones such as the PDF candidate don't reach the
 * caller. An error or a notice appears as a property just when there is one.
 */
function toToolResult(result: ReadFileResult): ToolResult {
  const { llmContent, returnDisplay, error, errorType, pdfVisionBridgeNotice } = result;
  return {
    llmContent,
    returnDisplay,
    ...(error !== undefined && { error: { message: error, type: errorType } }),
    ...(pdfVisionBridgeNotice && { pdfVisionBridgeNotice }),
  };
}

/**
 * The two guesses pull the estimate the same way: lines to be read count as long, skipped ones as
 * short. So it tends to come out too high rather than too low.
 */
const USUAL_LINE_CHARS = 100;
const SHORT_LINE_CHARS = 25;
