/*
 * Checks which texts are read out of calls of `t`, and which translations are reported as faulty.
 */
import { expect, test } from 'vitest';
import { findTranslationFault, findTranslationKeys } from './translationKeys.ts';

test.each([
  [`t('Save')`, ['Save']],
  [`t("It's\\n\\u2026", { a: t('inner') })`, ["It's\n…", 'inner']],
  [
    `t(\n  // why\n  isOne ? '{{n}} file' : '{{n}} files',\n  { n },\n)`,
    ['{{n}} file', '{{n}} files'],
  ],
  [`t(kind === 'no text' ? 'A' : \`B\`)`, ['A', 'B']],
  [`t('one ' + 'two')`, ['one two']],
  [`t(label)`, []],
  [`t(\`\${label}\`)`, []],
  [`format('no'); this.t('no'); at('no')`, []],
])('the texts of %s', (code, keys) => {
  // Without an import from `i18n/translate` the search gives up at once, so each row needs this
  // line.
  const source = `import { t } from '../../packages/cli/src/i18n/translate.ts';\n${code}`;
  expect(findTranslationKeys(source)).toEqual(keys);
});

test('a function of another origin is none of ours', () => {
  expect(findTranslationKeys(`import { t } from 'elsewhere';\nt('Save')`)).toEqual([]);
});

// Placeholders are compared as sorted sets, so their order is free. `{{a }}` counts as none,
// because only word characters may stand between the braces.
test.each([
  ['{{a}} of {{b}}', '{{b}}: {{a}}', undefined],
  ['{{a}}', 'a', 'has the placeholders (none), not {{a}}'],
  ['{{a}}', '{{a }}', 'has the placeholders (none), not {{a}}'],
  ['x', undefined, 'is missing'],
])('%s as %s', (key, translation, fault) => {
  expect(findTranslationFault(key, translation)).toBe(fault);
});
