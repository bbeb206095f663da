/*
 * Checks the text that is added to the history for a command of the user. A small client collects
 * the contents in an array, so the exact wording and the cut can be compared.
 */
import type { Content } from '@tarn-code/core/engine/content/contentTypes';
import { expect, test } from 'vitest';
import { addShellCommandToLlmHistory } from './userShellRecord.ts';

test('the model reads what the user ran, and the start of a long result', () => {
  const history: Content[] = [];
  const client = { addHistory: (content: Content) => void history.push(content) };
  addShellCommandToLlmHistory(client, 'ls', '');
  // One character above the limit of 10,000, the shortest result that is cut.
  addShellCommandToLlmHistory(client, 'yes', 'y'.repeat(10_001));
  const [short, long] = history.map(content => content.parts?.[0]?.text);
  expect(short).toBe(
    'I ran the following shell command:\n```sh\nls\n```\n\nThis produced the following result:\n```\n\n```',
  );
  expect(long).toMatch(/```\ny{10000}\n\.\.\. \(truncated\)\n```$/);
});
