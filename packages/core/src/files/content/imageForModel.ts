/*
 * Turns an image into content for the model. readImageForModel refuses what the model can't take
 * or what is too large before it reads any bytes, then hands over to fitImageForModel. That one
 * renders a crop if a region is wanted, passes the original on if its type and size allow, and
 * otherwise renders an overview. A rendered view comes with a sentence about its sizes, so that
 * the model knows how much detail it is missing. Known image errors become a failure result;
 * others are thrown.
 */
import type { Part } from '../../engine/content/contentTypes.ts';
import { getMaxInlineMediaBytes } from '../../engine/content/inlineMedia.ts';
import { getCurrentModalities } from '../../models/currentModalities.ts';
import { ToolErrorType } from '../../tools/base/toolTypes.ts';
import { isSupportedImageMimeType } from '../../utils/files/imageTypes.ts';
import { formatByteSize } from './downloadedContent.ts';
import {
  fitsVisualBudget,
  IMAGE_VIEW_MAX_EDGE,
  type ImageSize,
  type ImageView,
  ImageViewError,
  orientedSize,
  prepareImage,
  renderImageOverview,
  renderNormalizedImageCrop,
} from './imageView.ts';
import {
  type FileReadResult,
  type ReaderConfig,
  type ReadForModelOptions,
  type ReadSource,
  readFailure,
  unsupportedModalityMessage,
} from './readResult.ts';
import { readWholeHandle } from './textRange.ts';

/** The image as it is when it is small enough, else a smaller view of it. */
export async function readImageForModel(
  source: ReadSource,
  mimeType: string,
  config: ReaderConfig,
  { region, signal, preserveUnsupportedImage = false }: ReadForModelOptions,
): Promise<FileReadResult> {
  const { path, displayName, size } = source;
  // With `preserveUnsupportedImage` the image is read even for a model that takes none.
  if (!getCurrentModalities(config).image && !preserveUnsupportedImage) {
    const note = unsupportedModalityMessage('image', displayName);
    const returnDisplay = `Skipped image file: ${displayName}`;
    return { llmContent: note, returnDisplay, isTruncated: true, refusedModality: 'image' };
  }
  // The size is known from the source, so a huge file is refused before it fills the memory.
  // Exactly 200 MB still passes.
  if (size > MAX_SOURCE_BYTES) {
    const message = `The image ${displayName} is too large to be read (${formatByteSize(size)}).`;
    return readFailure(message, ToolErrorType.EXECUTION_FAILED);
  }
  const bytes = await readWholeHandle(source.handle, signal);
  // The advice is given only here, where there is a file to read again; fitImageForModel adds it
  // to an overview, not to a crop or an original.
  const advice = ' To see a part of it in full detail, read it again with region.';
  return fitImageForModel({ path, displayName, bytes }, mimeType, { region, signal, advice });
}

/** Also for images that lie in no file; `path` is only their name then. */
export async function fitImageForModel(
  { path, displayName, bytes }: { path: string; displayName: string; bytes: Buffer },
  mimeType: string,
  {
    region,
    signal,
    advice = '',
  }: Pick<ReadForModelOptions, 'region' | 'signal'> & { advice?: string },
): Promise<FileReadResult> {
  const size = bytes.length;
  try {
    // The region comes before the test for small images, so a small one is cropped too.
    if (region) {
      const view = await renderNormalizedImageCrop(path, region, signal, bytes);
      const sentence = `A part of ${displayName}: ${describeSizes(view)}`;
      return { ...showView(displayName, view, sentence), isTruncated: true };
    }
    const { metadata } = await prepareImage(path, signal, bytes);
    // An unsupported type goes on to the overview however small the image is.
    if (isSupportedImageMimeType(mimeType) && isSmall(orientedSize(metadata), size)) {
      return showImage(displayName, mimeType, bytes);
    }
    const view = await renderImageOverview(path, signal, bytes);
    return showView(displayName, view, `${displayName}: ${describeSizes(view)}${advice}`);
  } catch (error) {
    // Anything but an ImageViewError goes on to the caller.
    if (!(error instanceof ImageViewError)) throw error;
    const isUsable = isSupportedImageMimeType(mimeType) && size <= SAFE_UNSEEN_BYTES;
    // Without the library the pixels can't be counted, so the original is sent only up to 1 MB.
    // With a region it would show the whole image in place of the part that was asked for, so that
    // case fails.
    if (error.code === 'library_missing' && isUsable && !region) {
      return showImage(displayName, mimeType, bytes);
    }
    return readFailure(error.message, ToolErrorType.EXECUTION_FAILED);
  }
}

/**
 * All three limits must hold, because a file of few bytes can have very many pixels, and the other
 * way round.
 */
function isSmall({ width, height }: ImageSize, bytes: number): boolean {
  return (
    Math.max(width, height) <= IMAGE_VIEW_MAX_EDGE &&
    fitsVisualBudget({ width, height }) &&
    bytes <= getMaxInlineMediaBytes()
  );
}

function showView(displayName: string, view: ImageView, sentence: string): FileReadResult {
  // The view has a byte count of its own, whatever the source had, so it is held against the limit
  // here. What counts is the length before base64.
  if (view.bytes.length > getMaxInlineMediaBytes()) {
    const message = `The image ${displayName} is too large to be shown (${formatByteSize(view.bytes.length)}).`;
    return readFailure(message, ToolErrorType.EXECUTION_FAILED);
  }
  const image = imagePart(displayName, view.mimeType, view.bytes);
  // The sentence stands before the image in the list; showImage sends the image alone, as nothing
  // about it was changed.
  return {
    llmContent: [{ text: `[${sentence}]` }, image],
    returnDisplay: `Read image file: ${displayName}`,
  };
}

function showImage(displayName: string, mimeType: string, bytes: Buffer): FileReadResult {
  const llmContent = imagePart(displayName, mimeType, bytes);
  return { llmContent, returnDisplay: `Read image file: ${displayName}` };
}

/**
 * Base64 makes 4 characters of 3 bytes, so the part is about a third larger than the image.
 */
export function imagePart(displayName: string, mimeType: string, bytes: Buffer): Part {
  return { inlineData: { mimeType, data: bytes.toString('base64'), displayName } };
}

/**
 * A crop of 1000 x 500 from 4000 x 3000, shown at its own size, reads: the full image has 4000 x
 * 3000 pixels, this part 1000 x 500; shown here at 1000 x 500. For a whole image the middle piece
 * is left out.
 */
function describeSizes(view: ImageView): string {
  const full = `the full image has ${view.sourceWidth} x ${view.sourceHeight} pixels`;
  const isPart =
    view.selectedWidth !== view.sourceWidth || view.selectedHeight !== view.sourceHeight;
  const part = isPart ? `, this part ${view.selectedWidth} x ${view.selectedHeight}` : '';
  return `${full}${part}; shown here at ${view.outputWidth} x ${view.outputHeight}.`;
}

const MAX_SOURCE_BYTES = 200 * 1024 * 1024;
/** Only the library can tell how many pixels there are. */
const SAFE_UNSEEN_BYTES = 1024 * 1024;
