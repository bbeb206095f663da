/*
 * Tries lines against the question patterns, then drives a watch on fake time through its 30
 * seconds of silence.
 */
import { expect, test, vi } from 'vitest';
import { isQuestion, QuestionWatch } from './questionWatch.ts';

test.each([
  ['Overwrite a.txt? [y/N]', true],
  ['Proceed (Y/n)?', true],
  ["Password for 'https://git.example.org':", true],
  ['Are you sure you want to continue connecting (yes/no/[fingerprint])?', true],
  ['Enter a name:', true],
  ['Compiling [3/10]', false],
  ['Building the image (this takes a while)', false],
  ['Uploading:', false],
  ['42%', false],
])('%s', (line, expected) => {
  expect(isQuestion(line)).toBe(expected);
});

test('a question is one when silence follows, and the user has not begun to answer', () => {
  // Must come first, because a watch starts its timer when it is built.
  vi.useFakeTimers();
  try {
    const told = vi.fn();
    const watch = new QuestionWatch(() => 'Go on?', told);
    vi.advanceTimersByTime(29_000);
    // Output starts the 30 seconds anew: 58 seconds have passed after the next step, but only 29
    // in silence.
    watch.outputCame();
    vi.advanceTimersByTime(29_000);
    expect(told).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1_000);
    expect(told).toHaveBeenCalledExactlyOnceWith('Go on?');
    const answered = new QuestionWatch(() => 'Go on?', told);
    answered.stop();
    // Must not start the stopped timer again.
    answered.outputCame();
    vi.advanceTimersByTime(60_000);
    expect(told).toHaveBeenCalledOnce();
  } finally {
    vi.useRealTimers();
  }
});
