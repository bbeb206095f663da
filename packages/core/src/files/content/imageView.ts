/** Makes an image small enough for a model: the whole of it, or a part of it in more detail. */
import { readFile } from 'node:fs/promises';

export interface ImageSize {
  width: number;
  height: number;
}

/** As the image library reads it from the file. */
export interface ImageMetadata extends Partial<ImageSize> {
  /** The EXIF value, from 1 to 8. */
  orientation?: number;
  /**
   * Width and height with the orientation already applied. When present, orientedSize takes it as
   * it stands and leaves the orientation value alone.
   */
  autoOrient?: ImageSize;
}

/** Pixels of the image as people see it. */
export interface ImageSelection extends ImageSize {
  left: number;
  top: number;
}

/** From 0 to 1000 across the image as people see it. */
export interface NormalizedRegion {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

export interface ImageView {
  /** A JPEG. */
  bytes: Buffer;
  mimeType: 'image/jpeg';
  sourceWidth: number;
  sourceHeight: number;
  selectedWidth: number;
  selectedHeight: number;
  outputWidth: number;
  outputHeight: number;
}

/**
 * Errors from reading the file and aborts are not wrapped in these codes; they reach the caller as
 * they are.
 */
export type ImageViewErrorCode = 'decode_failed' | 'output_too_large' | 'library_missing';

export class ImageViewError extends Error {
  readonly code: ImageViewErrorCode;

  constructor(code: ImageViewErrorCode, message: string, cause?: unknown) {
    super(message, { cause });
    this.name = 'ImageViewError';
    this.code = code;
  }
}

/** An image with what is needed to render it. */
export interface PreparedImage {
  sharp: ImageLibrary;
  bytes: Uint8Array;
  metadata: ImageMetadata;
}

/** The bytes are read from the file unless the caller has them. */
export async function renderImageOverview(
  filePath: string,
  signal?: AbortSignal,
  bytes?: Uint8Array,
): Promise<ImageView> {
  const image = await prepareImage(filePath, signal, bytes);
  const size = orientedSize(image.metadata);
  const selection = { left: 0, top: 0, ...size };
  // An upscale of 1 keeps a small picture at its own size, so an overview is shrunk or left alone
  // but not enlarged.
  return renderImageView(
    filePath,
    image,
    selection,
    boundedSize(size.width, size.height, 1),
    signal,
  );
}

export async function renderNormalizedImageCrop(
  filePath: string,
  region: NormalizedRegion,
  signal?: AbortSignal,
  bytes?: Uint8Array,
): Promise<ImageView> {
  const image = await prepareImage(filePath, signal, bytes);
  const selection = selectRegion(orientedSize(image.metadata), region);
  // A crop may grow up to four times, so small details become readable. A selection of 100 by 100
  // pixels comes out as 400 by 400, well inside the pixel budget.
  const output = boundedSize(selection.width, selection.height, IMAGE_MAX_UPSCALE);
  return renderImageView(filePath, image, selection, output, signal);
}

export async function renderImageView(
  filePath: string,
  { sharp, bytes, metadata }: PreparedImage,
  { left, top, width, height }: ImageSelection,
  output: ImageSize,
  signal?: AbortSignal,
): Promise<ImageView> {
  let rendered: Buffer;
  try {
    // The order matters: the selection is counted in upright pixels, so the picture is turned
    // before it is cut. The fill mode stretches to exactly the given size, which is harmless
    // because boundedSize has kept the shape. JPEG has no transparency, so clear areas are laid on
    // white.
    rendered = await sharp(bytes, { failOn: 'error', limitInputPixels: true })
      .autoOrient()
      .extract({ left, top, width, height })
      .resize(output.width, output.height, { fit: 'fill', kernel: 'lanczos3' })
      .flatten({ background: '#ffffff' })
      .jpeg({ quality: IMAGE_JPEG_QUALITY, chromaSubsampling: '4:4:4' })
      .toBuffer();
  } catch (error) {
    // An abort wins over a decoding error, so a cancelled call isn't reported as a broken image.
    signal?.throwIfAborted();
    throw decodeError(filePath, error);
  }
  // The library isn't given the signal, so an abort during rendering is noticed here, once the
  // work is done.
  signal?.throwIfAborted();
  if (rendered.length > IMAGE_MAX_OUTPUT_BYTES) {
    throw new ImageViewError(
      'output_too_large',
      `Rendered image exceeds the 9 MB output limit: ${filePath}`,
    );
  }
  const source = orientedSize(metadata);
  return {
    bytes: rendered,
    mimeType: 'image/jpeg',
    sourceWidth: source.width,
    sourceHeight: source.height,
    selectedWidth: width,
    selectedHeight: height,
    outputWidth: output.width,
    outputHeight: output.height,
  };
}

export async function prepareImage(
  filePath: string,
  signal?: AbortSignal,
  given?: Uint8Array,
): Promise<PreparedImage> {
  // Loaded before the file is read, so a system without the library fails without reading a large
  // file for nothing.
  const sharp = await loadImageLibrary();
  // With given bytes the disk isn't touched, and the path then serves for error messages.
  const bytes = given ?? (await readFile(filePath, { signal }));
  try {
    const metadata = await sharp(bytes).metadata();
    return { sharp, bytes, metadata };
  } catch (error) {
    signal?.throwIfAborted();
    throw decodeError(filePath, error);
  }
}

/** Cameras store the picture as the sensor lay; values from 5 on mean that it lay on its side. */
export function orientedSize({
  width = 0,
  height = 0,
  orientation = 1,
  autoOrient,
}: ImageMetadata): ImageSize {
  // Swapping here as well would turn the picture twice.
  if (autoOrient) return { width: autoOrient.width, height: autoOrient.height };
  // A stored size of 4000 by 3000 with orientation 6 becomes 3000 by 4000. Missing sizes count as
  // 0, which boundedSize can take.
  return orientation >= 5 && orientation <= 8
    ? { width: height, height: width }
    : { width, height };
}

/** The largest size of this shape that a model may get. */
export function boundedSize(width: number, height: number, maxUpscale: number): ImageSize {
  // Searches by halves for the longest edge whose picture still fits the budget. For 4000 by 3000
  // without upscaling the search runs up to 2000 and ends at 1460 by 1095, which is 1,598,700
  // pixels; an edge of 1461 would give 1,601,256 and is too much.
  const long = Math.max(width, height);
  const short = Math.min(width, height);
  const sizeFor = (edge: number): ImageSize => {
    // A very thin picture would round to 0 on its short side, which can't be rendered: 5000 by 1
    // at an edge of 2000 gives 0.4, raised to 1.
    const other = Math.max(1, Math.round((short / long) * edge));
    return width >= height ? { width: edge, height: other } : { width: other, height: edge };
  };
  let low = 0;
  let high = Math.floor(Math.min(IMAGE_VIEW_MAX_EDGE, long * maxUpscale));
  while (low < high) {
    // Rounded up, because with neighbouring bounds a middle rounded down would equal the lower one
    // and the loop would not end.
    const edge = Math.ceil((low + high) / 2);
    if (fitsVisualBudget(sizeFor(edge))) low = edge;
    else high = edge - 1;
  }
  // The lower bound stays 0 when the size is 0, and then the shape can't be computed.
  return low > 0 ? sizeFor(low) : { width: 1, height: 1 };
}

export function fitsVisualBudget({ width, height }: ImageSize): boolean {
  return width * height <= VISUAL_BUDGET_PIXELS;
}

/** At least one pixel each way. */
function selectRegion({ width, height }: ImageSize, region: NormalizedRegion): ImageSelection {
  // Edges are rounded outward, so pixels touched in part are included. A region at 1000 to 1000 on
  // a width of 800 gives left 799 and right 800, one pixel wide. A reversed region also shrinks to
  // one pixel.
  const left = clamp(Math.floor((region.x1 / 1000) * width), 0, width - 1);
  const top = clamp(Math.floor((region.y1 / 1000) * height), 0, height - 1);
  const right = clamp(Math.ceil((region.x2 / 1000) * width), left + 1, width);
  const bottom = clamp(Math.ceil((region.y2 / 1000) * height), top + 1, height);
  return { left, top, width: right - left, height: bottom - top };
}

function clamp(value: number, min: number, max: number): number {
  return Math.min(Math.max(value, min), max);
}

/**
 * Only a type, so it doesn't load the library when this module is imported.
 */
type ImageLibrary = typeof import('sharp').default;

/** Large, and missing on some systems: loaded with the first image. */
async function loadImageLibrary(): Promise<ImageLibrary> {
  try {
    return (await import('sharp')).default;
  } catch (error) {
    throw new ImageViewError(
      'library_missing',
      'The image library is not available on this system.',
      error,
    );
  }
}

function decodeError(filePath: string, cause: unknown): ImageViewError {
  const message = `Failed to render image overview: ${filePath}`;
  return new ImageViewError('decode_failed', message, cause);
}

export const IMAGE_VIEW_MAX_EDGE = 2_000;
const VISUAL_BUDGET_PIXELS = 1_600_000;
const IMAGE_MAX_UPSCALE = 4;
const IMAGE_JPEG_QUALITY = 85;
/**
 * Compared with the raw JPEG bytes, 9,437,184 of them, before any text encoding.
 */
const IMAGE_MAX_OUTPUT_BYTES = 9 * 1024 * 1024;
