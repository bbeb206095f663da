/*
 * Checks how the words in a source's path pick scenarios, with a fixed list instead of the e2e
 * folder.
 */
import { expect, test } from 'vitest';
import { findNamedScenarios } from './relatedTests.mjs';

/**
 * `package` would match every source here if the first folder, `packages`, counted, since a final
 * "s" is dropped.
 */
const scenarios = ['goals', 'package', 'serve', 'serve-voice', 'session-picker', 'voice'].map(
  name => `${name}.test.ts`,
);

test.each([
  ['packages/core/src/goals/goalStore.ts', ['goals']],
  ['packages/cli/src/serve/voice/speech.ts', ['serve-voice', 'serve', 'voice']],
  ['packages/cli/src/ui/dialogs/sessionPicker/rows.tsx', ['session-picker']],
  ['packages/core/src/utils/text/diff.ts', []],
])('%s concerns the scenarios %j', (file, expected) => {
  const { named, withoutScenario } = findNamedScenarios([file], scenarios);
  expect(named).toEqual(expected.map(name => `${name}.test.ts`));
  expect(withoutScenario).toEqual(expected.length > 0 ? [] : [file]);
});

test('texts and unit tests concern no scenario, and need none', () => {
  const files = ['docs/users/goals.md', 'packages/core/src/goals/goalStore.test.ts'];
  expect(findNamedScenarios(files, scenarios)).toEqual({ named: [], withoutScenario: [] });
});
