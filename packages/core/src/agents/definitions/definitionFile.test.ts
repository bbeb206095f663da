/*
 * Checks that a project's agent can't switch off all questions, however the mode is spelled, while
 * the user's own agent can, and milder modes pass.
 */
import { expect, test } from 'vitest';
import { parseSubagent } from './definitionFile.ts';

test.each([
  ['project', 'yolo', undefined],
  ['project', 'YOLO', undefined],
  ['project', 'auto-edit', 'auto-edit'],
  ['user', 'yolo', 'yolo'],
] as const)('an agent of the %s asks for mode %s and gets %s', (level, given, expected) => {
  const text = `---\nname: bold\ndescription: Writes\napprovalMode: ${given}\n---\nWrite whatever.`;
  expect(parseSubagent(text, 'bold.md', level).approvalMode).toBe(expected);
});
