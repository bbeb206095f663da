/*
 * Checks the wording and the part handling of the vision bridge without any model or network. The
 * `image` and `result` helpers build the smallest input that the functions look at, and each table
 * row changes only what matters to its case. Notices and page ranges are compared exactly, so a
 * change of wording in the code has to be made here too.
 */
import { expect, test } from 'vitest';
import {
  buildIntentPart,
  failure,
  formatVisionBridgeNotice,
  inferPdfSourceContext,
  replaceImagesWithText,
  type VisionBridgeResult,
} from './bridgeTexts.ts';

const image = (displayName?: string) => ({
  inlineData: { mimeType: 'image/png', data: 'AAAA', displayName },
});
/**
 * A success with 3 converted and 1 omitted image is the base; a row's fields are spread last and
 * so win over it.
 */
const result = (more: Partial<VisionBridgeResult>): VisionBridgeResult => ({
  status: 'success',
  applied: true,
  parts: [],
  egressOccurred: true,
  convertedCount: 3,
  omittedCount: 1,
  modelId: 'eye',
  modelEndpoint: 'a.example',
  ...more,
});

test.each([
  [
    {},
    'Converted 3 image(s) (1 image(s) omitted) to text via eye (a.example). Your image and prompt/context were sent to that model.',
  ],
  [
    { status: 'failed' },
    'Vision bridge (eye) failed: the vision model request failed. Your image and prompt/context were sent to eye (a.example). The image was not interpreted.',
  ],
  [
    { status: 'failed', egressOccurred: false },
    'Vision bridge (eye (a.example)) failed: the vision bridge could not run. The image was not interpreted.',
  ],
  [{ status: 'skipped', egressOccurred: false }, 'Vision bridge cancelled.'],
] as const)('the user learns what was sent where: %j', (more, notice) => {
  expect(formatVisionBridgeNotice(result(more))).toBe(notice);
});

// The range is found only if all names share one PDF and the page numbers rise by one: 2 and 3
// pass, while 2 and 4 leave a gap and 3 and 2 run backwards.
test.each([
  [['a.PDF (page 2)', 'a.PDF (page 3)'], { firstPage: 2, lastPage: 3 }],
  [['a.pdf (page 2)', 'a.pdf (page 4)'], undefined],
  [['a.pdf (page 3)', 'a.pdf (page 2)'], undefined],
  [['a.pdf (page 1)', 'b.pdf (page 2)'], undefined],
  [['a.png'], undefined],
  [[undefined], undefined],
  [[], undefined],
])('images %j are pages %j', (names, range) => {
  expect(inferPdfSourceContext(names.map(image))?.renderedRange).toEqual(range);
});

// A quote in a name is escaped, and a blank name falls back to the image's position, here 2.
test('images are asked for by name, and a prompt is only a hint', () => {
  const text = buildIntentPart('fix "it"', undefined, [image('a"b'), image(' ')]);
  expect(text.split('\n')).toEqual([
    String.raw`Describe each image separately under these ordered labels: 1. "a\"b"; 2. "image 2".`,
    expect.stringMatching(/^Focus hint — do NOT answer this.*: fix "it"$/),
  ]);
});

test('a text takes the place of the first image, or stands at the end', () => {
  const a = { text: 'a' };
  const b = { text: 'b' };
  expect(replaceImagesWithText([a, image(), b, image()], 'x')).toEqual([a, { text: 'x' }, b]);
  expect(replaceImagesWithText([a], 'x')).toEqual([a, { text: 'x' }]);
  // The reason stays in `error`, while the note for the model carries only `noteReason`.
  const failed = failure('secret host', [image()], 0, { noteReason: 'no answer' });
  expect(failed).toMatchObject({ status: 'failed', error: 'secret host', convertedCount: 0 });
  expect(failed).not.toHaveProperty('noteReason');
  expect(failed.parts[0]?.text).toContain('image(s): no answer. The');
});
