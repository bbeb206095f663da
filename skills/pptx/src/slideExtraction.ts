/*
 * Turns a rendered page into slide data: a background, elements placed in inches, placeholders,
 * and messages about what a slide can't show. extractSlideData sends readSlide and its helpers
 * into the page, where readSlide walks the tree down from the children of the body. Boxes become
 * shapes, while paragraphs, headings and lists become text. A fault found on the way goes into the
 * errors and the walk goes on, so one run can report many of them and the caller decides what they
 * mean.
 */
import type { BrowserPage } from './browserPage.ts';
import {
  findLetters,
  getPositionAndSize,
  isTransparent,
  readCornerRadius,
  readRotation,
  rgbToHex,
  toRgb,
} from './measures.ts';
import type { PageElement, PageImage, PageStyle, PageWindow } from './pageTypes.ts';
import type {
  Placeholder,
  Position,
  SlideBackground,
  SlideData,
  SlideElement,
} from './slideTypes.ts';
import { changeCase, isElement, readListItems, readRuns, readTextBoxStyle } from './textRuns.ts';

declare const window: PageWindow;

/** Reads what the open page shows, in the order in which it was painted. */
export function extractSlideData(page: BrowserPage): Promise<SlideData> {
  // A helper must stand in this list even when just another helper calls it, as readBoxShapes
  // calls readCornerRadius. One left out fails only when the page reaches that call, not when the
  // types are checked.
  return page.evaluate(
    readSlide,
    [],
    [
      changeCase,
      findLetters,
      findStyleFaults,
      findTagFault,
      findTextFaults,
      getPositionAndSize,
      isElement,
      isTransparent,
      nameElement,
      readBackground,
      readBoxShapes,
      readCornerRadius,
      readListItems,
      readPicture,
      readRotation,
      readRuns,
      readTextBoxStyle,
      rgbToHex,
      toRgb,
    ],
  );
}

// All below runs inside of the page and sees only the functions above.

function readSlide(): SlideData {
  const { body } = window.document;
  const origin = body.getBoundingClientRect();
  const elements: SlideElement[] = [];
  const placeholders: Placeholder[] = [];
  const errors: string[] = [];

  // CSS counts 96 pixels to an inch. With the body at left 100, an element at 148 that is 192 wide
  // gets x 0.5 and w 2.
  const toInches = ({ x, y, w, h }: Position): Position => ({
    x: (x - origin.left) / 96,
    y: (y - origin.top) / 96,
    w: w / 96,
    h: h / 96,
  });

  // Pushes an element's own box before it goes on to the contents, since a later entry lies over
  // an earlier one.
  const visit = (element: PageElement) => {
    const style = window.getComputedStyle(element);
    const { tagName } = element;
    if (/^(?:SCRIPT|STYLE|LINK|TEMPLATE|BR)$/.test(tagName)) return;
    if (style['display'] === 'none' || style['visibility'] === 'hidden') return;

    // The browser's rectangle of a turned element is the upright box around it, so the rotation
    // must be known before the size is worked out.
    const rotation = readRotation(style['transform'] ?? '');
    const position = toInches(
      getPositionAndSize(element, element.getBoundingClientRect(), rotation),
    );
    // A placeholder only reserves room: its contents are not walked, and it gives neither shapes
    // nor faults. Without an id it is numbered by its place among all placeholders, so the one
    // after a named first is placeholder-2.
    if (element.classList.contains('placeholder')) {
      placeholders.push({
        name: element.id || `placeholder-${placeholders.length + 1}`,
        ...position,
      });
      return;
    }
    errors.push(...findStyleFaults(element, style));
    if (tagName === 'IMG') {
      const { picture, fault } = readPicture(element as PageImage, style, position);
      if (picture) elements.push({ ...picture, rotation });
      if (fault) errors.push(fault);
      return;
    }
    elements.push(...readBoxShapes(style, position, rotation));

    // A text block is read as a whole, so its inner elements are not visited one by one, apart
    // from pictures. An empty one gives no text, but the shapes of its box are in the list
    // already.
    if (/^(?:P|H[1-6]|UL|OL)$/.test(tagName)) {
      const letters = toInches(findLetters(element));
      const common = { position, letters, rotation, style: readTextBoxStyle(element) };
      if (/^[UO]L$/.test(tagName)) {
        const items = readListItems(element);
        if (items.length > 0) elements.push({ type: 'list', ...common, items });
      } else {
        const text = readRuns(element);
        const type = tagName.toLowerCase() as 'p';
        if (text.length > 0) elements.push({ type, ...common, text });
      }
      errors.push(...findTextFaults(element, style));
      for (const inner of element.querySelectorAll('img')) visit(inner);
    } else if (findTagFault(element).length > 0) {
      errors.push(...findTagFault(element));
    } else {
      // Loose text has no block that could carry it to the slide, so it is reported instead of
      // being lost in silence. Blanks and comments between tags are passed over.
      for (const node of element.childNodes) {
        const text = node.nodeType === 3 ? node.textContent.trim() : '';
        if (text) {
          errors.push(
            `Text "${text.slice(0, 50)}" stands in ${nameElement(element)}. Put it into a <p>, <h1> to <h6> or a list.`,
          );
        }
        if (isElement(node)) visit(node);
      }
    }
  };

  const { background, fault } = readBackground();
  if (fault) errors.push(fault);
  for (const node of body.childNodes) {
    const text = node.nodeType === 3 ? node.textContent.trim() : '';
    if (text) errors.push(`Text "${text.slice(0, 50)}" stands in <body>. Put it into a <p>.`);
    if (isElement(node)) visit(node);
  }
  return { background, elements, placeholders, errors };
}

function readBackground(): { background: SlideBackground; fault?: string } {
  const { body, documentElement } = window.document;
  // The body comes before the root element, so its colour wins where both have one.
  const styles = [body, documentElement].map(element => window.getComputedStyle(element));
  const color = styles
    .map(style => toRgb(style['backgroundColor'] ?? 'transparent'))
    .find(each => !isTransparent(each));
  const plain = { type: 'color', value: rgbToHex(color ?? 'transparent') } as const;

  const image = styles.map(style => style['backgroundImage'] ?? '').find(each => each !== 'none');
  if (!image) return { background: plain };
  // Computed values put the address in double quotes. A gradient doesn't match, so the plain
  // colour is used and the fault tells of it.
  const [, path] = /^url\("(.*)"\)$/.exec(image) ?? [];
  if (path) return { background: { type: 'image', path } };
  return {
    background: plain,
    fault: `The background of the page (${image.slice(0, 60)}) can't be taken over. Use one colour or a picture file.`,
  };
}

function findTagFault(element: PageElement): string[] {
  const foreign =
    /^(?:table|svg|canvas|video|audio|iframe|object|math|input|textarea|select|button)$/i;
  if (!foreign.test(element.tagName)) return [];
  return [`${nameElement(element)} can't be taken over. Draw it with div, p, lists and pictures.`];
}

/** What would be lost of a text or list, such as an arrow in the place of a bullet. */
function findTextFaults(block: PageElement, blockStyle: PageStyle): string[] {
  // Pictures are left out because readSlide visits them on its own, and the parts of an svg
  // because the svg itself is reported. The block's style is compared with itself, so its values,
  // reported before, don't come up twice.
  return [block, ...block.querySelectorAll(':not(img, svg *)')].flatMap(element => {
    const style = window.getComputedStyle(element);
    const { display = '' } = style;
    if (display === 'none') return [];
    const faults = [...findTagFault(element), ...findStyleFaults(element, style, blockStyle)];
    if (/flex|grid/.test(display)) {
      faults.push(
        `display of ${nameElement(element)} (${display}) can't be taken over. Give it to a <div> around the text.`,
      );
    }
    return faults;
  });
}

/**
 * What the presentation would silently show in another way.
 *
 * @param outerStyle of an element around it, whose faults are known already
 */
function findStyleFaults(element: PageElement, style: PageStyle, outerStyle?: PageStyle): string[] {
  const plainValues = {
    backgroundImage: 'none',
    boxShadow: 'none',
    textShadow: 'none',
    opacity: '1',
    filter: 'none',
    clipPath: 'none',
    writingMode: 'horizontal-tb',
  };
  const name = nameElement(element);
  const faults = Object.entries(plainValues).flatMap(([property, plain]) => {
    const value = style[property] ?? plain;
    // Some of these values are inherited, such as textShadow. Without this comparison a span in a
    // shadowed paragraph would repeat the fault of the paragraph.
    if (value === plain || value === outerStyle?.[property]) return [];
    const cssName = property.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`);
    return [`${cssName} of ${name} (${value.slice(0, 60)}) can't be taken over. Leave it out.`];
  });
  for (const pseudoElement of ['::before', '::after']) {
    const { content, display } = window.getComputedStyle(element, pseudoElement);
    // The old way to end floats shows nothing.
    if (!content || content === 'none' || content === 'normal' || display === 'table') continue;
    faults.push(`${pseudoElement} of ${name} can't be taken over. Write it as an element.`);
  }
  return faults;
}

/** The colour and the borders of an element. Borders that differ become bars of their own. */
function readBoxShapes(
  style: PageStyle,
  position: Position,
  rotation: number | null,
): SlideElement[] {
  const background = toRgb(style['backgroundColor'] ?? 'transparent');
  const fill = isTransparent(background) ? null : rgbToHex(background);
  const sides = ['Top', 'Right', 'Bottom', 'Left'].map(side => {
    const color = toRgb(style[`border${side}Color`] ?? 'transparent');
    const isShown = style[`border${side}Style`] !== 'none' && !isTransparent(color);
    const width = isShown ? Number.parseFloat(style[`border${side}Width`] ?? '') || 0 : 0;
    return { width: width / 96, color: rgbToHex(color) };
  });
  const [top, right, bottom, left] = sides as [Side, Side, Side, Side];
  // Hidden sides of unlike colours also count as uneven. Nothing is drawn for them, as bars of
  // width 0 are skipped below.
  const isEven = sides.every(({ width, color }) => width === top.width && color === top.color);
  // Widths are in inches until here, but a line takes points. A border of 2px is 2 / 96 inch and
  // so 1.5 points.
  const line = isEven && top.width > 0 ? { color: top.color, width: top.width * 72 } : null;

  const radius = style['borderTopLeftRadius'] ?? '';
  const size = { width: position.w * 96, height: position.h * 96 };
  const cornerRadius = readCornerRadius(radius, size);
  const isEllipse = radius.includes('%') && cornerRadius === 1;
  const shape = { type: 'shape', rotation, cornerRadius, isEllipse } as const;
  const shapes: SlideElement[] = [];
  if (fill || line) shapes.push({ ...shape, position, fill, line });
  if (isEven) return shapes;

  const { x, y, w, h } = position;
  // Each bar lies along the inner edge of its side, as a CSS border does. With x 1, w 4 and a
  // right border of 0.05, that bar begins at 4.95.
  const bars = [
    { side: top, position: { x, y, w, h: top.width } },
    { side: right, position: { x: x + w - right.width, y, w: right.width, h } },
    { side: bottom, position: { x, y: y + h - bottom.width, w, h: bottom.width } },
    { side: left, position: { x, y, w: left.width, h } },
  ];
  for (const { side, position: place } of bars) {
    if (side.width === 0) continue;
    const bar = { ...shape, cornerRadius: 0, isEllipse: false, line: null };
    shapes.push({ ...bar, position: place, fill: side.color });
  }
  return shapes;
}

interface Side {
  width: number;
  color: string;
}

function readPicture(
  image: PageImage,
  style: PageStyle,
  position: Position,
): { picture?: Extract<SlideElement, { type: 'image' }>; fault?: string } {
  const { alt, naturalWidth, naturalHeight } = image;
  const name = image.getAttribute('src') ?? '';
  // A picture that failed to load has a natural width of 0, which gives no usable ratio.
  if (naturalWidth === 0) return { fault: `The picture ${name} is missing.` };
  const picture = {
    type: 'image',
    rotation: null,
    src: image.currentSrc || image.src,
    alt,
  } as const;
  const ratio = naturalWidth / naturalHeight;
  // Allows 2 percent for rounding. A picture of 400 x 300 has the ratio 1.33; in a box of 4 x 2
  // inches the result is 2 / 1.33 - 1 = 0.5, so it counts as distorted.
  const isDistorted = Math.abs(position.w / position.h / ratio - 1) > 0.02;
  if (!isDistorted || style['objectFit'] === 'fill') return { picture: { ...picture, position } };
  if (style['objectFit'] !== 'contain') {
    return {
      fault: `object-fit of the picture ${name} can't be taken over. Cut the picture to size.`,
    };
  }
  // Shrinks the box to the part that the picture covers and centres it. A box of 4 x 2 with the
  // ratio 1.33 gives w 2.67 and h 2, so x moves by 0.67 and y stays.
  const w = Math.min(position.w, position.h * ratio);
  const h = w / ratio;
  const x = position.x + (position.w - w) / 2;
  const y = position.y + (position.h - h) / 2;
  return { picture: { ...picture, position: { x, y, w, h } } };
}

function nameElement(element: PageElement): string {
  const className = element.getAttribute('class');
  const mark = element.id ? ` id="${element.id}"` : className ? ` class="${className}"` : '';
  return `<${element.tagName.toLowerCase()}${mark}>`;
}
