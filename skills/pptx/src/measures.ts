/**
 * Measures of the page. All of these run inside of it: they see each other and nothing else of this
 * file, so no constant stands outside of a function.
 */
import type { PageElement, PageNode, PageRectangle, PageWindow } from './pageTypes.ts';
import type { Position } from './slideTypes.ts';

declare const window: PageWindow;

/** Six hexadecimal digits. The share of transparency is left out; what can't be seen is white. */
export function rgbToHex(color: string): string {
  if (color === 'transparent' || color === 'rgba(0, 0, 0, 0)') return 'FFFFFF';
  const [, ...parts] = /^rgba?\((\d+),\s*(\d+),\s*(\d+)/.exec(color) ?? [];
  if (parts.length === 0) return 'FFFFFF';
  return parts.map(part => Number(part).toString(16).padStart(2, '0')).join('');
}

/** The browser gives some colours as they were written, such as `oklch(0.7 0.1 200)`. */
export function toRgb(color: string): string {
  if (color === 'transparent' || color.startsWith('rgb')) return color;
  const canvas = window.document.createElement('canvas').getContext('2d');
  canvas.fillStyle = color;
  canvas.fillRect(0, 0, 1, 1);
  const [red, green, blue, alpha = 0] = Array.from(canvas.getImageData(0, 0, 1, 1).data);
  return `rgba(${red}, ${green}, ${blue}, ${alpha / 255})`;
}

export function isTransparent(color: string): boolean {
  return color === 'transparent' || /^rgba\(.*,\s*0\)$/.test(color);
}

/** In pixels. The presentation turns the box that it gets, so that box must not be turned already. */
export function getPositionAndSize(
  element: Pick<PageElement, 'offsetWidth' | 'offsetHeight'>,
  rect: PageRectangle,
  rotation: number | null,
): Position {
  const { left, top, width, height } = rect;
  if (rotation === null) return { x: left, y: top, w: width, h: height };
  const isUpright = rotation === 90 || rotation === 270;
  const w = isUpright ? height : element.offsetWidth;
  const h = isUpright ? width : element.offsetHeight;
  return { x: left + width / 2 - w / 2, y: top + height / 2 - h / 2, w, h };
}

/** The smallest box around all letters in an element, in pixels. */
export function findLetters(element: PageElement): Position {
  const range = window.document.createRange();
  const boxes: PageRectangle[] = [];
  const visit = (node: PageNode & { childNodes?: Iterable<PageNode> }) => {
    if (node.nodeType === 3 && node.textContent.trim()) {
      range.selectNode(node);
      boxes.push(range.getBoundingClientRect());
    }
    for (const child of node.childNodes ?? []) visit(child);
  };
  visit(element);
  const shown = boxes.filter(({ width }) => width > 0);
  const x = Math.min(...shown.map(({ left }) => left));
  const y = Math.min(...shown.map(({ top }) => top));
  const right = Math.max(...shown.map(({ left, width }) => left + width));
  const bottom = Math.max(...shown.map(({ top, height }) => top + height));
  return shown.length > 0 ? { x, y, w: right - x, h: bottom - y } : { x: 0, y: 0, w: 0, h: 0 };
}

/** Degrees from 1 to 359, or null for what stands upright. */
export function readRotation(transform: string): number | null {
  const [, a, b] = /^matrix\(([^,]+), ([^,]+),/.exec(transform) ?? [];
  if (a === undefined) return null;
  const degrees = Math.round((Math.atan2(Number(b), Number(a)) * 180) / Math.PI);
  return degrees === 0 ? null : (degrees + 360) % 360;
}

/** In inches; 1 for a shape that is round on its whole side. */
export function readCornerRadius(
  radius: string,
  { width, height }: Pick<PageRectangle, 'width' | 'height'>,
): number {
  const value = Number.parseFloat(radius) || 0;
  if (value === 0) return 0;
  if (radius.includes('%')) {
    return value >= 50 ? 1 : ((value / 100) * Math.min(width, height)) / 96;
  }
  return value / (radius.includes('pt') ? 72 : 96);
}
