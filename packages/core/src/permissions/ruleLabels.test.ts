/*
 * Checks the wording that permission rules get when they are shown to a user, from an empty list
 * to patterns for the whole disk.
 */
import { expect, test } from 'vitest';
import { buildHumanReadableRuleLabel } from './ruleLabels.ts';

// In the last row the inner brackets survive, because only the first `(` and the final character
// are cut off.
test.each([
  [[], ''],
  [['WebSearch'], 'search the web'],
  [['Bash(git log *)', 'WebFetch(a.example)'], "run 'git log *' commands, fetch from a.example"],
  [['Read(//etc/**)'], 'read files in /etc'],
  [['Edit(/src/**)'], 'edit files in src'],
  [['Read(//etc/hosts)', 'Edit(/a.ts)'], 'read /etc/hosts, edit a.ts'],
  [['Read(~/notes/*)'], 'read files in ~/notes'],
  // Nothing of the whole disk may look like a folder of the project.
  [['Read(//**)'], 'read files in /**'],
  [['mcp__files__read(a(b))'], 'mcp__files__read "a(b)"'],
])('%j is described as "%s"', (rules, label) => {
  expect(buildHumanReadableRuleLabel(rules)).toBe(label);
});
