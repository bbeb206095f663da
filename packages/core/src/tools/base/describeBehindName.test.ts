import { expect, test } from 'vitest';
import { describeBehindName } from './describeBehindName.ts';

test.each([
  ['Read File', 'Read file a.txt', 'a.txt'],
  ['Read File', 'Read File(s)', ''],
  ['Monitor', 'Monitor: npm run watch', 'npm run watch'],
  ['EnterPlanMode', 'Enter plan mode', ''],
  ['TaskStop', 'Stop shell-1', 'shell-1'],
  ['TodoWrite', 'Update todos', 'Update todos'],
  ['Write', 'Writing to a.txt', 'a.txt'],
  ['Bash', 'bash run.sh', 'bash run.sh'],
  ['Read', 'Reader.ts', 'Reader.ts'],
])('%s, %s: nothing is said twice', (name, description, expected) => {
  expect(describeBehindName(name, description)).toBe(expected);
});
