/** What reading a file for the model takes and gives, whatever kind of file it is. */

import type { FileHandle } from 'node:fs/promises';
import type { SessionValues } from '../../config/values.ts';
import type { PartUnion } from '../../engine/content/contentTypes.ts';
import type { ContentGeneratorConfig } from '../../engine/contentGenerator/contentGeneratorConfig.ts';
import type { ToolErrorType } from '../../tools/base/toolTypes.ts';
import type { SeenLines } from '../fileReadCache.ts';
import type { FileSystemService } from '../fileSystemService.ts';
import type { NormalizedRegion } from './imageView.ts';

export interface ReadForModelOptions {
  /** The first line, counted from 0. */
  offset?: number;
  /** The number of lines. */
  limit?: number;
  /** Pages of a PDF: `3`, `2-5` or `4-`. */
  pages?: string;
  /** A position in a text from which on lines are read. */
  byteOffset?: number;
  /** The part of an image to look at. */
  region?: NormalizedRegion;
  /** Gives images also to a model that takes none: the caller has another use for them. */
  preserveUnsupportedImage?: boolean;
  /** Renders the pages of a PDF without text, for another model to describe. */
  preparePdfForVisionBridge?: boolean;
  /** What happens to a PDF with too many pages when none are named. */
  largePdfBehavior?: 'error' | 'first-pages';
  /** For a reader who names lines and quotes none in an edit. */
  numbersLines?: boolean;
  /** Names the file in texts. */
  displayPath?: string;
  /** The characters that are left for the text; what one answer may bring back if not given. */
  textRoom?: number;
  /** The most bytes that may be looked through to find the lines. */
  maxScanBytes?: number;
  signal?: AbortSignal;
}

export interface FileReadResult {
  llmContent: PartUnion;
  /** For the user. */
  returnDisplay: string;
  error?: string;
  errorType?: ToolErrorType;
  /** The kind of file, when the model takes none of that kind. */
  refusedModality?: string;
  /** The model doesn't see all there is. */
  isTruncated?: boolean;
  /** What it does see of a text that is truncated. */
  seenLines?: SeenLines;
  pdfVisionBridgeCandidate?: PdfVisionBridgeCandidate;
}

export interface PageSpan {
  firstPage: number;
  lastPage: number;
}

/** Pages that follow the rendered ones, as far as that is known. */
export type PdfContinuation =
  | ({ certainty: 'known' } & PageSpan)
  | { certainty: 'uncertain'; firstPage: number; requestedLastPage?: number };

/** Comes with rendered pages that another model shall describe. */
export interface PdfVisionBridgeCandidate {
  /** A complete answer for when no model describes them. */
  fallback: Pick<FileReadResult, 'llmContent' | 'returnDisplay' | 'error' | 'errorType'>;
  renderedRange: PageSpan;
  continuation?: PdfContinuation;
}

/** The open file from which everything is read, so that what was checked is what is read. */
export interface ReadSource {
  path: string;
  displayName: string;
  handle: FileHandle;
  size: number;
  /** The caller opened and checked the file: the path may lead somewhere else by now. */
  isHandleBinding: boolean;
}

/** What the readers ask of the session. */
export interface ReaderConfig
  extends Pick<
    SessionValues,
    'getTargetDir' | 'getTruncateToolOutputThreshold' | 'getToolOutputBatchBudget'
  > {
  getModel(): string;
  getContentGeneratorConfig(): ContentGeneratorConfig | undefined;
  getFileSystemService(): FileSystemService | undefined;
}

export function readFailure(message: string, errorType: ToolErrorType): FileReadResult {
  return { llmContent: message, returnDisplay: message, error: message, errorType };
}

export function unsupportedModalityMessage(modality: string, displayName: string): string {
  return `[Unsupported ${modality} file: "${displayName}". This model does not support ${modality} input. The read_file tool cannot process this type of file either. To handle this file, try using skills if applicable, or any tools installed at system wide, or let the user know you cannot process this type of file.]`;
}
