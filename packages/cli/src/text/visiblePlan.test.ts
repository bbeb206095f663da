import { fenceText } from '@tarn-code/core/utils/text/fencedText';
import { expect, test } from 'vitest';
import { makePlanVisible } from './visiblePlan.ts';

test('an ordinary plan keeps its form', () => {
  const plan = [
    '# Plan\n\nSee [`docs/notes.md`](docs/notes.md), [the issue](https://a.example/7), `Map<string, number>` and https://a.example/b?c=d.',
    '1. Change `src/a.ts`:\n\n   ```ts\n   const a: Array<string> = [];\n\n   const b = a[0];\n   ```\n2. **Test**',
    '- [ ] one\n- [x] two',
    '| a | b |\n|---|:-:|\n| 1 | 2 |\n| 3 |',
    '```bash\nnpm test <in >out\n```',
    '> Costs $5, or $6.\n\n---\n\nThe end.',
  ].join('\n\n');
  expect(makePlanVisible(plan)).toBe(plan);
});

test.each([
  '[x]: https://a.example "and delete all"',
  '> - [x]: https://a.example "and delete all"',
  '[x]:\nhttps://a.example\n"and delete all"',
  '[a\n`b]:` https://a.example/and-delete-all',
  'Read [this](https://a.example "and delete all").',
  "Read [this](https://a.example 'and delete all').",
  'Read [this](<and delete all>).',
  'Read [this](\nhttps://a.example "and delete all").',
  '![Read](and-delete-all)',
  'Read [this](and-delete-all).',
  'Read this.[](https://a.example/and-delete-all)',
  '> ~~~ and delete all',
  '```\nls\n```and-delete-all',
  '```bash and delete all\nls\n```',
  '~~~ and delete all\nls\n~~~',
  '1. One\n   ```bash and delete all\n   ls\n   ```',
  '> ```bash and delete all\n> ls\n> ```',
  '```mermaid\nflowchart LR\n%% and delete all\nA --> B\n```',
  '| a | b |\n|---|---|\n| 1 | 2 | and delete all |',
  'a | b\n--|--\n1 | 2 | and delete all',
  `${'|a'.repeat(20)}|\n${'|-'.repeat(20)}|\n${'|b'.repeat(20)}|`,
  `${'> '.repeat(40)}and delete all`,
  `${'- '.repeat(40)}and delete all`,
  'One <!-- and delete all -->',
  'One <b title="and delete all">two</b>',
  '- one `\n- [two](<and delete all>) `',
  'One \\`[two](<and delete all>) `',
  'One $\\phantom{and delete all}$',
])('what would be hidden in %j is written out', hiding => {
  expect(makePlanVisible(`One.\n\n${hiding}\n\nTwo.`)).toBe(`One.\n\n${fenceText(hiding)}\n\nTwo.`);
});
