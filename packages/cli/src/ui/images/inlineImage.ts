/*
 * Turns a PNG file into what the terminal can show: a kitty sequence with its placeholder,
 * coloured text from `chafa`, or the reason why neither is possible. The checks go from cheap to
 * costly, so the whole file is read after its type, length and pixel size have passed. Then the
 * shape in cells is worked out, the cache is asked, and the picture is drawn if it is not there.
 * Errors on the way come back as an `unavailable` result instead of being thrown.
 */
import { readFile, stat } from 'node:fs/promises';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { MAX_TERMINAL_IMAGE_BYTES } from '@tarn-code/core/utils/files/imageTypes';
import { stripTerminalControlSequences } from '@tarn-code/core/utils/text/sanitizeText';
import { findExecutable, renderPngWithChafaAsync } from './externalRenderers.ts';
import { fitInlineImage, type ImageSize } from './fitImage.ts';
import { NO_IMAGE_SUPPORT, supportsKittyImageProtocol } from './imageProtocol.ts';
import { createKittyImage } from './kittyImage.ts';
import { isDrawable, readPngHeaderSize, readValidatedInlinePngSize } from './pngChecks.ts';
import {
  digest,
  findRenderResult,
  type ImageRenderResult,
  rememberRenderResult,
} from './renderCaches.ts';

/**
 * What is left out is taken from the running process, such as its environment and the rows of its
 * screen.
 */
export interface ImageRoom {
  contentWidth: number;
  availableTerminalHeight?: number;
  env?: NodeJS.ProcessEnv;
  isTerminal?: boolean;
  screenRows?: number;
  signal?: AbortSignal;
}

/** What a tool returns to show a picture from a file. */
export interface TerminalImageDisplay {
  type: 'terminal_image';
  filePath: string;
  mimeType: string;
}

export type RenderedTerminalImage = ImageRenderResult;

export async function renderTerminalImage(
  { filePath, mimeType }: TerminalImageDisplay,
  room: ImageRoom,
): Promise<RenderedTerminalImage> {
  if (mimeType.toLowerCase() !== 'image/png') {
    return unavailable(`Only PNG images can be shown, and this one is ${mimeType}.`);
  }
  try {
    const file = await stat(filePath);
    if (!file.isFile()) return unavailable('The image is not a regular file.');
    if (file.size > MAX_TERMINAL_IMAGE_BYTES) return unavailable('The image file is too large.');
    const size = await readPngHeaderSize(filePath);
    if (!size || !isDrawable(size)) return unavailable('The image has no size that can be shown.');
    const png = await readFile(filePath);
    // The header read before takes any numbers at the place of the size. This also looks for IHDR,
    // in the bytes that will really be sent.
    if (!readValidatedInlinePngSize(png)) return unavailable('The file is not a valid PNG image.');
    // Without `await`, a rejection would get past the `catch` below.
    return await renderPng(png, size, room);
  } catch (error) {
    return unavailable(getErrorMessage(error));
  }
}

function unavailable(reason: string): ImageRenderResult {
  return { kind: 'unavailable', reason };
}

async function renderPng(
  png: Buffer,
  size: ImageSize,
  room: ImageRoom,
): Promise<ImageRenderResult> {
  const { contentWidth, availableTerminalHeight, env = process.env, signal } = room;
  const screenRows = room.screenRows ?? process.stdout.rows ?? 24;
  const shape = fitInlineImage(size, contentWidth, availableTerminalHeight, screenRows, env);
  const usesKitty = supportsKittyImageProtocol(env, room.isTerminal);
  const chafa = usesKitty ? undefined : findExecutable('chafa', env);
  if (!usesKitty && !chafa) return unavailable(NO_IMAGE_SUPPORT);

  const { widthCells, rows } = shape;
  // The bytes count and not the path, so a changed file is drawn anew. The shape and the way of
  // drawing belong to the key because each changes the result.
  const key = digest([png, `${widthCells}x${rows}`, chafa ?? 'kitty']);
  const known = findRenderResult(key);
  // A kitty result found again keeps its number, which lets `transmitImage` skip what it has
  // already sent.
  if (known) return known;
  const result = chafa
    ? await renderAsText(png, widthCells, rows, chafa, env, signal)
    : ({ kind: 'kitty', ...createKittyImage(png, shape), key } as const);
  // Failures are not kept, so a cancelled or late run can be tried again.
  if (result.kind !== 'unavailable') rememberRenderResult(key, result);
  return result;
}

async function renderAsText(
  png: Buffer,
  widthCells: number,
  rows: number,
  chafa: string,
  env: NodeJS.ProcessEnv,
  signal: AbortSignal | undefined,
): Promise<ImageRenderResult> {
  const rendered = await renderPngWithChafaAsync(png, widthCells, rows, chafa, env, signal);
  if (!rendered.ok) return unavailable(rendered.error);
  return { kind: 'ansi', lines: keepColorsOnly(rendered.output).trimEnd().split('\n') };
}

/** The program also hides the cursor and the like, which is not its business here. */
function keepColorsOnly(output: string): string {
  // Splitting by a captured group puts the colour sequences at the odd places. `\x1b[?25l` doesn't
  // match because of its question mark and is left to the stripping.
  return output
    .split(/(\x1b\[[\d;]*m)/)
    .map((part, index) => (index % 2 === 1 ? part : stripTerminalControlSequences(part)))
    .join('')
    .replaceAll('\r', '');
}
