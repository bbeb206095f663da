/*
 * Streams sample texts through `RepeatedTextDetector` and checks that chants and repeated
 * paragraphs are noticed, while code, tables, rulers and similar paths are not.
 */
import { expect, test } from 'vitest';
import { RepeatedTextDetector } from './repeatedText.ts';

const PARAGRAPH = `${Array.from({ length: 60 }, (_, at) => `word${at}`).join(' ')}. `;

test.each([
  ['a short chant', 'I will try again. '.repeat(60), true],
  ['a paragraph over and over', PARAGRAPH.repeat(14), true],
  ['the same after honest text', `${PARAGRAPH}\n${'No. Yes. '.repeat(200)}`, true],
  ['a paragraph that comes twice', PARAGRAPH.repeat(2), false],
  ['a code block of equal lines', `\`\`\`\n${'0, 0, 0, 0,\n'.repeat(400)}\`\`\`\n`, false],
  ['a table of equal rows', '| yes | yes | yes | yes |\n'.repeat(200), false],
  ['a ruler', `${'='.repeat(120)}\n`, false],
  ['the path of a drawing, 20 KB', drawPath(), false],
  [
    'long paths of one folder',
    Array.from({ length: 40 }, (_, at) => `- ${'deep/folder/'.repeat(6)}file${at}.ts\n`).join(''),
    false,
  ],
])('%s: %s', (_name, text, isRepetition) => {
  // Pieces of 3 characters split line starts and chunks, pieces of 1,000 hold many lines at once;
  // the verdict must not depend on it. The detector keeps text between pushes, so each length gets
  // its own.
  for (const pieceLength of [3, 1_000]) {
    const detector = new RepeatedTextDetector();
    const pieces = text.match(new RegExp(`[^]{1,${pieceLength}}`, 'g')) ?? [];
    expect(pieces.some(piece => detector.push(piece))).toBe(isRepetition);
  }
});

/**
 * The coordinates have periods of 113 and 97 points, so together they repeat only after 10,961,
 * far more than 20,000 characters can hold.
 */
function drawPath(): string {
  let path = '<path d="M0 0';
  for (let at = 0; path.length < 20_000; at++) {
    path += ` L${(at * 7) % 113} ${((at * at) % 97) + 0.5}`;
  }
  return `${path}"/>`;
}
