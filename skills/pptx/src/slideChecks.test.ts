/*
 * Pins the limits of the slide checks and the geometry of the measuring functions. All of them get
 * plain objects or strings, so no browser is started. The usual page of 960 × 540 px is 10 × 5.625
 * inches at 96 pixels per inch, and the expected distances follow from that.
 */
import { expect, test } from 'vitest';
import { getPositionAndSize, readCornerRadius, readRotation, rgbToHex } from './measures.ts';
import {
  getBodyDimensions,
  validateDimensions,
  validateTextBoxPosition,
  validateTextEdges,
} from './slideChecks.ts';
import { addBackground } from './slideWriter.ts';

// One pixel is tolerated and not counted: 9 px give (9 - 1) × 0.75 = 6.0pt, and 5 px give 3.0pt.
// The reminder comes only with vertical overflow.
test.each([
  [1, 1, []],
  [
    0,
    5,
    [
      'HTML content overflows body by 3.0pt vertically (Remember: leave 0.5" margin at bottom of slide)',
    ],
  ],
  [9, 0, ['HTML content overflows body by 6.0pt horizontally']],
  [
    9,
    5,
    [
      'HTML content overflows body by 6.0pt horizontally and 3.0pt vertically (Remember: leave 0.5" margin at bottom of slide)',
    ],
  ],
])('content that is %d px wider and %d px higher than the page', async (across, down, errors) => {
  const measures = { width: 960, height: 540, scrollWidth: 960 + across, scrollHeight: 540 + down };
  // Ignores the function that it is given, so `measureBody` itself does not run here.
  const page = { evaluate: async () => measures as never };
  expect((await getBodyDimensions(page)).errors).toEqual(errors);
});

test.each([
  [960, 540, 10, 5.625, undefined],
  [950.4, 540, 10, 5.625, undefined],
  [949, 540, 10, 5.625, '(9.9" × 5.6") don\'t match presentation layout (10.0" × 5.6")'],
  [960, 540, 13.333, 7.5, '(10.0" × 5.6") don\'t match presentation layout (13.3" × 7.5")'],
])('a page of %d × %d px on a slide of %d × %d inches', (width, height, w, h, message) => {
  const presLayout = { width: w * 914_400, height: h * 914_400 };
  const found = validateDimensions({ width, height }, { presLayout });
  expect(found).toEqual(message ? [`HTML dimensions ${message}`] : []);
  expect(validateDimensions({ width, height }, {})).toEqual([]);
});

// The box ends at 4.225 + 1 = 5.225 inches, 0.40 above the edge at 5.625. Text of 12 points still
// counts as a footer. The last case passes over the empty run and cuts 51 letters to 50.
test.each([
  [
    14,
    'Total',
    ['Text box "Total" ends too close to bottom edge (0.40" from bottom, minimum 0.5" required)'],
  ],
  [12, 'Total', []],
  [
    14,
    [{ text: '' }, { text: 'x'.repeat(51) }],
    [
      `Text box "${'x'.repeat(50)}..." ends too close to bottom edge (0.40" from bottom, minimum 0.5" required)`,
    ],
  ],
])('text of %d points near the lower edge', (fontSize, text, messages) => {
  const position = { x: 1, y: 4.225, w: 3, h: 1 };
  const elements = [{ type: 'p', position, style: { fontSize }, text }];
  expect(validateTextBoxPosition({ elements }, { height: 540 })).toEqual(messages);
});

// `letters` takes precedence over `position`: it reaches from -0.5 to 10.5 inches on a slide 10
// inches wide.
test('text that runs off the slide is named, also when its box does not', () => {
  const position = { x: 1, y: 1, w: 3, h: 1 };
  const elements = [
    { type: 'h1', position, text: 'Inside' },
    { type: 'h1', position, letters: { x: -0.5, y: 5, w: 11, h: 0.5 }, text: 'Hello' },
  ];
  expect(validateTextEdges({ elements }, { width: 960, height: 540 })).toEqual([
    'Text box "Hello" runs 0.50" beyond the left edge and 0.50" beyond the right edge',
  ]);
});

test.each([
  ['rgb(255, 0, 0)', 'ff0000'],
  ['rgba(255, 0, 0, 0.3)', 'ff0000'],
  ['transparent', 'FFFFFF'],
  ['rgba(0, 0, 0, 0)', 'FFFFFF'],
  ['red', 'FFFFFF'],
])('%s -> %s', (color, hex) => {
  expect(rgbToHex(color)).toBe(hex);
});

// A percentage refers to the shorter side: 25% of 96 px are 24 px, or 0.25 inches.
test.each([
  ['50%', 1],
  ['25%', 0.25],
  ['12pt', 1 / 6],
  ['48px', 0.5],
  ['0px', 0],
])('a corner of %s has %d inches', (radius, inches) => {
  expect(readCornerRadius(radius, { width: 96, height: 192 })).toBeCloseTo(inches);
});

test('a turned box keeps its middle and gets its own size back', () => {
  const rect = { left: 100, top: 100, width: 40, height: 200 };
  const element = { offsetWidth: 150, offsetHeight: 20 };
  expect(getPositionAndSize(element, rect, null)).toEqual({ x: 100, y: 100, w: 40, h: 200 });
  // The middle stays at (120, 200) while the sides swap: x = 120 - 200 / 2 = 20 and y = 200 - 40 /
  // 2 = 180.
  expect(getPositionAndSize(element, rect, 270)).toEqual({ x: 20, y: 180, w: 200, h: 40 });
  // At a slanted angle the offset size counts: x = 120 - 75 = 45 and y = 200 - 10 = 190.
  expect(getPositionAndSize(element, rect, 45)).toEqual({ x: 45, y: 190, w: 150, h: 20 });
  // `atan2(-1, 0)` is -90 degrees, which is brought into the range up to 359.
  expect(readRotation('matrix(0, -1, 1, 0, 0, 0)')).toBe(270);
  expect(readRotation('matrix(1, 0, 0, 1, 5, 5)')).toBeNull();
});

test.each([
  [{ type: 'image', path: 'file:///my%20slides/a.png' }, { path: '/my slides/a.png' }],
  [{ type: 'image', path: '/my slides/a.png' }, { path: '/my slides/a.png' }],
  [{ type: 'color', value: 'ff0000' }, { color: 'ff0000' }],
  [{ type: 'image' }, undefined],
])('the background %j', (background, expected) => {
  const slide: Parameters<typeof addBackground>[1] = {} as never;
  addBackground({ background }, slide);
  expect(slide.background).toEqual(expected);
});
