/*
 * Puts the data read from a page onto a new PptxGenJS slide: first the background, then the
 * elements in their given order, so that later ones lie on top. A picture that can't be had is
 * left out and reported in the returned list, while the rest of the slide is still built.
 * Positions arrive in inches, but line widths and margins in points, which are divided by 72 where
 * the two meet.
 */
import type PptxGenJS from 'pptxgenjs';
import { findPicture, toPath } from './pictureFiles.ts';
import type { ShapeElement, SlideData, SlideElement, TextBoxStyle, TextRun } from './slideTypes.ts';

type Slide = PptxGenJS.Slide;

/** Adds what was read from a page. Gives what could not be added. */
export function addSlide(pres: PptxGenJS, slideData: SlideData): string[] {
  const slide = pres.addSlide();
  const { background } = slideData;
  const picture = background.type === 'image' ? findPicture(background.path) : undefined;
  const faults = picture && 'fault' in picture ? [picture.fault] : [];
  if (faults.length === 0) addBackground(slideData, slide);
  return [...faults, ...slideData.elements.flatMap(element => addElement(slide, element))];
}

export function addBackground(
  { background }: { background?: { type: string; path?: string; value?: string } },
  targetSlide: Pick<Slide, 'background'>,
): void {
  if (background?.type === 'image' && background.path) {
    const { path } = background;
    // PptxGenJS takes embedded data without the scheme: data:image/png;base64,AAAA is passed on as
    // image/png;base64,AAAA.
    targetSlide.background = path.startsWith('data:')
      ? { data: path.slice('data:'.length) }
      : { path: toPath(path) };
  } else if (background?.type === 'color' && background.value) {
    targetSlide.background = { color: background.value };
  }
}

function addElement(slide: Slide, element: SlideElement): string[] {
  const { position, rotation } = element;
  const place = { ...position, rotate: rotation ?? 0 };
  if (element.type === 'image') {
    const picture = findPicture(element.src);
    if ('fault' in picture) return [picture.fault];
    slide.addImage({ ...place, ...picture, altText: element.alt });
  } else if (element.type === 'shape') {
    addShape(slide, element);
  } else {
    const runs =
      element.type === 'list' ? element.items.flatMap(toListRuns) : element.text.map(toRun);
    slide.addText(runs, {
      ...withoutMargin(place, element.style),
      align: element.style.align,
      valign: 'top',
      margin: 0,
      ...(element.style.lineSpacing ? { lineSpacing: element.style.lineSpacing } : {}),
      // Another program's letters may be a little wider. One line must stay one.
      wrap: !element.style.isOneLine,
    });
  }
  return [];
}

function addShape(slide: Slide, element: ShapeElement): void {
  const { position, rotation, fill, line, cornerRadius, isEllipse } = element;
  // A border lies inside of its element, but a line on the edge of its shape.
  const inset = (line?.width ?? 0) / 72 / 2;
  // A line of 3 points gives an inset of 3 / 72 / 2 = 0.021 inch, so a box 2 inches wide becomes
  // 1.958 wide.
  const w = position.w - 2 * inset;
  const h = position.h - 2 * inset;
  // The ellipse is asked for first, since it has a corner radius too. For the rounded shape the
  // radius is capped at half the shorter side: 0.5 on a box of 1 x 0.4 becomes 0.2.
  const shape = isEllipse ? 'ellipse' : cornerRadius > 0 ? 'roundRect' : 'rect';
  slide.addShape(shape, {
    x: position.x + inset,
    y: position.y + inset,
    w,
    h,
    rotate: rotation ?? 0,
    ...(fill ? { fill: { color: fill } } : {}),
    ...(line ? { line } : {}),
    ...(shape === 'roundRect' ? { rectRadius: Math.min(cornerRadius, w / 2, h / 2) } : {}),
  });
}

/** The space around the text is left out of the box, since programs disagree about margins. */
function withoutMargin(
  { x, y, w, h, rotate }: { x: number; y: number; w: number; h: number; rotate: number },
  { margin }: TextBoxStyle,
) {
  // With 18 points on the left and 9 on the right, a box at x 1 with w 5 moves to 1.25 and keeps
  // 4.625.
  const [top, right, bottom, left] = margin.map(points => points / 72) as TextBoxStyle['margin'];
  return { x: x + left, y: y + top, w: w - left - right, h: h - top - bottom, rotate };
}

/**
 * A link that is relative or has another scheme loses its target, but its text is still written.
 */
function toRun({ text, link, highlight, underline, strike, ...run }: TextRun) {
  return {
    text,
    options: {
      bold: run.bold,
      italic: run.italic,
      color: run.color,
      fontSize: run.fontSize,
      fontFace: run.fontFace,
      breakLine: run.breakLine,
      ...(run.charSpacing ? { charSpacing: run.charSpacing } : {}),
      ...(run.script === 'sub' ? { subscript: true } : {}),
      ...(run.script === 'super' ? { superscript: true } : {}),
      ...(underline ? { underline: { style: 'sng' as const } } : {}),
      ...(strike ? { strike: true } : {}),
      ...(highlight ? { highlight } : {}),
      ...(link && /^(?:https?|mailto):/i.test(link) ? { hyperlink: { url: link } } : {}),
    },
  };
}

type ListItem = Extract<SlideElement, { type: 'list' }>['items'][number];

function toListRuns({ runs, level, marker, indent, spaceAfter }: ListItem) {
  const bullet =
    marker === 'none' ? false : { indent, ...(marker === 'number' ? { type: marker } : {}) };
  // A break after one run turns into a soft break before the next, and the paragraph ends with the
  // last run alone. For runs A, with a break, and B, only B gets softBreakBefore and breakLine.
  // The new breakLine must follow the spread of options, which holds one of its own.
  return runs.map((run, index) => {
    const { text, options } = toRun(run);
    return {
      text,
      options: {
        ...options,
        // A paragraph for each line would give each a bullet.
        softBreakBefore: runs[index - 1]?.breakLine ?? false,
        breakLine: index === runs.length - 1,
        bullet,
        indentLevel: level,
        paraSpaceAfter: spaceAfter,
      },
    };
  });
}
