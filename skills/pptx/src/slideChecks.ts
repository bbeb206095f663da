/*
 * Turns measurements of a page into sentences about what doesn't fit the slide; an empty list
 * means that a check found nothing. `getBodyDimensions` comes first, because the other checks take
 * the width and height that it reads from the page. The body is measured in CSS pixels, elements
 * in inches and the layout in EMU, so sizes are converted to inches before they are compared. Only
 * overflow is reported in points.
 */
import type { BrowserPage } from './browserPage.ts';
import type { PageWindow } from './pageTypes.ts';
import type { Position } from './slideTypes.ts';

export const PIXELS_PER_INCH = 96;
/**
 * An inch has 72 points and 96 CSS pixels, and 72 / 96 = 0.75.
 */
const POINTS_PER_PIXEL = 0.75;
export const EMU_PER_INCH = 914_400;

/**
 * `scrollWidth` and `scrollHeight` are whole numbers while computed sizes may have fractions, so
 * rounding alone can make a small difference.
 */
const OVERFLOW_TOLERANCE_PX = 1;
const SIZE_TOLERANCE_INCHES = 0.1;
const EDGE_TOLERANCE_INCHES = 0.02;
const MIN_BOTTOM_INCHES = 0.5;
/** Smaller text may stand in the margin, such as a footer. */
const MAX_FOOTER_POINTS = 12;
const SHOWN_TEXT = 50;

export interface BodyDimensions {
  width: number;
  height: number;
  scrollWidth: number;
  scrollHeight: number;
  errors: string[];
}

/** What the checks read of an element. */
export interface CheckedElement {
  type: string;
  position: Position;
  /**
   * In inches, like `position`. When present, `validateTextEdges` uses it instead of the element's
   * box.
   */
  letters?: Position;
  style?: { fontSize?: number };
  text?: string | ReadonlyArray<{ text: string }>;
  items?: ReadonlyArray<{ text: string }>;
}

declare const window: PageWindow;

/** Measures the page and finds out whether its content fits into it. */
export async function getBodyDimensions(
  page: Pick<BrowserPage, 'evaluate'>,
): Promise<BodyDimensions> {
  // The function travels to the page as source text, so it can use nothing else of this module
  // unless that is passed as a helper.
  const measures = await page.evaluate(measureBody, []);
  return { ...measures, errors: findOverflow(measures) };
}

/** Compares the page with the slide that it becomes. */
export function validateDimensions(
  { width, height }: Pick<BodyDimensions, 'width' | 'height'>,
  pres: { presLayout?: { width: number; height: number } },
): string[] {
  if (!pres.presLayout) return [];
  const page = [width / PIXELS_PER_INCH, height / PIXELS_PER_INCH] as const;
  const layout = [
    pres.presLayout.width / EMU_PER_INCH,
    pres.presLayout.height / EMU_PER_INCH,
  ] as const;
  // Hundredths, since a difference of exactly a tenth is rarely one in binary numbers.
  const isSame = page.every(
    (side, index) =>
      Math.round(Math.abs(side - (layout[index] ?? 0)) * 1000) <= SIZE_TOLERANCE_INCHES * 1000,
  );
  if (isSame) return [];
  const [pageSize, layoutSize] = [page, layout].map(sides =>
    sides.map(side => `${side.toFixed(1)}"`).join(' × '),
  );
  return [`HTML dimensions (${pageSize}) don't match presentation layout (${layoutSize})`];
}

/** Finds text that comes too close to the lower edge of the slide. */
export function validateTextBoxPosition(
  { elements }: { elements: readonly CheckedElement[] },
  { height }: Pick<BodyDimensions, 'height'>,
): string[] {
  return elements.filter(isText).flatMap(element => {
    // An unknown font size counts as 0, so such text passes like a footer.
    if ((element.style?.fontSize ?? 0) <= MAX_FOOTER_POINTS) return [];
    const { y, h } = element.position;
    // Negative when the box ends below the slide, which is reported as well.
    const distance = height / PIXELS_PER_INCH - (y + h);
    if (distance >= MIN_BOTTOM_INCHES) return [];
    return [
      `Text box "${shorten(textOf(element))}" ends too close to bottom edge (${distance.toFixed(2)}" from bottom, minimum ${MIN_BOTTOM_INCHES}" required)`,
    ];
  });
}

/** Finds text that runs off the slide. What is placed absolutely makes no page overflow. */
export function validateTextEdges(
  { elements }: { elements: readonly CheckedElement[] },
  { width, height }: Pick<BodyDimensions, 'width' | 'height'>,
): string[] {
  return elements.filter(isText).flatMap(element => {
    const { x, y, w, h } = element.letters ?? element.position;
    // Positive means outside. On a page of 960 px, x = 8 and w = 2.5 give right = 0.5 and left =
    // -8, so only the right edge is named.
    const beyond = {
      left: -x,
      top: -y,
      right: x + w - width / PIXELS_PER_INCH,
      bottom: y + h - height / PIXELS_PER_INCH,
    };
    const edges = Object.entries(beyond)
      .filter(([, distance]) => distance > EDGE_TOLERANCE_INCHES)
      .map(([edge, distance]) => `${distance.toFixed(2)}" beyond the ${edge} edge`);
    if (edges.length === 0) return [];
    return [`Text box "${shorten(textOf(element))}" runs ${edges.join(' and ')}`];
  });
}

/** Runs inside of the page. */
function measureBody() {
  const { body } = window.document;
  // Computed lengths come with their unit, such as `960px`; `parseFloat` drops it.
  const style = window.getComputedStyle(body);
  return {
    width: Number.parseFloat(style['width'] ?? ''),
    height: Number.parseFloat(style['height'] ?? ''),
    scrollWidth: body.scrollWidth,
    scrollHeight: body.scrollHeight,
  };
}

function findOverflow({
  width,
  height,
  scrollWidth,
  scrollHeight,
}: Omit<BodyDimensions, 'errors'>): string[] {
  // The tolerated pixel is taken off before the conversion, so 3 px too many are reported as
  // 1.5pt. Content smaller than the page gives 0, not a negative overflow.
  const toPoints = (pixels: number) =>
    Math.max(0, pixels - OVERFLOW_TOLERANCE_PX) * POINTS_PER_PIXEL;
  const across = toPoints(scrollWidth - width);
  const down = toPoints(scrollHeight - height);
  const directions = [
    across > 0 ? `${across.toFixed(1)}pt horizontally` : '',
    down > 0 ? `${down.toFixed(1)}pt vertically` : '',
  ].filter(Boolean);
  if (directions.length === 0) return [];
  const reminder = down > 0 ? ' (Remember: leave 0.5" margin at bottom of slide)' : '';
  return [`HTML content overflows body by ${directions.join(' and ')}${reminder}`];
}

function isText({ type }: CheckedElement): boolean {
  // Anchored at both ends, so that a type which merely begins with `p` is not taken for a
  // paragraph.
  return /^(?:p|h[1-6]|list)$/.test(type);
}

/**
 * The first run that isn't empty stands for the whole element. `items` counts only when `text` is
 * absent: an empty list of runs gives an empty name.
 */
function textOf({ text, items }: CheckedElement): string {
  if (typeof text === 'string') return text;
  return (text ?? items ?? []).find(each => each.text)?.text ?? '';
}

function shorten(text: string): string {
  return text.length > SHOWN_TEXT ? `${text.slice(0, SHOWN_TEXT)}...` : text;
}
