/*
 * Checks what rewriting a frame rests on: which environments get synchronized output, how a run of
 * row erasures is reordered, and how many rows a text takes at a given width. Each check compares
 * plain return values, without a terminal.
 */
import { expect, test } from 'vitest';
import { eraseLines, optimizeMultilineEraseLinesWithCount } from './eraseOptimizer.ts';
import { reflowModel } from './resizeReflow.ts';
import { terminalSupportsSynchronizedOutput } from './synchronizedOutput.ts';

test.each([
  [{ TARN_CODE_SYNCHRONIZED_OUTPUT: '1', TMUX: 'x' }, true],
  [{ TARN_CODE_DISABLE_SYNCHRONIZED_OUTPUT: '1', TARN_CODE_FORCE_SYNCHRONIZED_OUTPUT: '1' }, false],
  [{ TARN_CODE_FORCE_SYNCHRONIZED_OUTPUT: 'true' }, false],
  [{ TERM_PROGRAM: 'WezTerm' }, true],
  [{ TERM_PROGRAM: 'WezTerm', SSH_TTY: '/dev/pts/1' }, false],
  [{ TERM: 'xterm-kitty' }, true],
  [{ TERM: 'xterm-256color' }, false],
])('synchronized output in %j: %s', (env, isSupported) => {
  expect(terminalSupportsSynchronizedOutput(env)).toBe(isSupported);
});

test('rows are erased from the top down after one jump', () => {
  const erase = '\x1b[2K';
  const five = [erase, erase, erase, erase, erase].join('\x1b[1B');
  // Five erasures hold four steps up, so they become one jump; two hold a single step and stay as
  // they are.
  expect(optimizeMultilineEraseLinesWithCount(`a${eraseLines(5)}b${eraseLines(2)}c`)).toEqual({
    output: `a\x1b[4A${five}\x1b[4A\x1b[Gb${eraseLines(2)}c`,
    optimizedSequenceCount: 1,
  });
});

// Ten wide characters in 5 columns fit two to a row, as the fifth column can not hold half of one:
// 5 rows, not 4.
test.each([
  ['abc\n', true, 80, 2],
  ['', false, 80, 1],
  ['漢'.repeat(10), false, 5, 5],
  ['\ta', false, 8, 2],
  ['\x1b[31mabcdef\x1b[39m\n\nx\n', true, 3, 5],
])(
  '%j takes its rows (line break at its end: %s, %i columns)',
  (content, newline, columns, rows) => {
    expect(reflowModel({ content, trailingNewline: newline }, columns)).toBe(rows);
  },
);
