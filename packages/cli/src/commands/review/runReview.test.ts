/*
 * Calls buildReviewPrompt with good and bad targets and efforts, and checks the exact prompt or a
 * part of the error message.
 */
import { expect, test } from 'vitest';
import { buildReviewPrompt } from './runReview.ts';

test.each([
  [
    { target: '7', effort: 'high', comment: true, resume: true },
    '/review 7 --effort high --comment --resume',
  ],
  [{ target: undefined }, '/review'],
  // Each of them would become another command, or none.
  [{ target: 'a b' }, 'Invalid review target'],
  [{ target: '-x' }, 'Invalid review target'],
  [{ target: "it's" }, 'Invalid review target'],
  [{ target: '//' }, 'Invalid review target'],
  [{ target: '' }, 'Invalid review target'],
  [{ target: '7', effort: 'banana' }, 'must be low, medium or high'],
])('the prompt for %j', (given, expected) => {
  const build = () => buildReviewPrompt(given);
  // An expected text with a leading slash is a prompt; any other belongs to an error, for which
  // build is passed uncalled.
  if (expected.startsWith('/')) expect(build()).toBe(expected);
  else expect(build).toThrow(expected);
});
