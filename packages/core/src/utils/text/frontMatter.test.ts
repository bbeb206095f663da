import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { parseFrontMatter, parseYaml } from './frontMatter.ts';

test.each([
  'name: a-b\ndescription: Says "hi", [maybe] it\'s {fine} & more',
  'name: a\ndescription: Two\n  lines',
  'name: a\ndescription: seen # not seen',
  'name: a\nmodel: null',
  'name: a\nmodel: False\npriority: 1e3',
  'name: a \ndescription: über  alles ',
  'name: a\n\ndescription: b',
  'name: yes\nversion: v1.0\nurl: http://x.y',
  'name: a\ntools: [read_file, b-c]\nmore: [a, true, 1]',
  'name: a\ntools:\n  - Bash(node ${X}/y.mjs *)\n  - "b c"\nhint: "[how often] <what>"',
  'tools:\n  - a\n    - b\nname: a',
  'tools:\n  - a\n  - b: c\nname:',
  'tools:\nname: <a> :b c:d e# "f" - g',
  'hint: "a\\tb"\ntail: ""',
  'tools:\n- a\n- b',
  `hint: '"a": b # c\\n' \ntail: ''`,
  "hint: 'it''s'",
])('a short way to read %j makes no difference', header => {
  const expected = parseYaml(header) as Record<string, unknown>;
  const present = Object.entries(expected).filter(([, value]) => value !== null);
  expect(parseFrontMatter(header)).toEqual(Object.fromEntries(present));
});

test('dates and data become text, and what is empty is left out', () => {
  const header =
    'a: !!timestamp 2020-01-02\nb: 2020-01-02\nc: [x, null, !!binary aGk=]\nd: {e: null}';
  expect(parseFrontMatter(header)).toEqual({
    a: '2020-01-02T00:00:00.000Z',
    b: '2020-01-02',
    c: ['x', 'hi'],
    d: {},
  });
});

test.each([
  ['[', true],
  ['{a: ', true],
  ['- ', true],
  ['? ', true],
  ["['] ]', ", true],
  ['a: [b, {c: d}]\n', false],
  ['- a\n', false],
  ['- "[[["\n', false],
])('a header of many %j is refused when it is deep: %s', (piece, isDeep) => {
  const parse = () => parseYaml(piece.repeat(1_000));
  if (isDeep) expect(parse).toThrow('nested too deeply');
  else expect(parse).not.toThrow('nested too deeply');
});

test('an endless header of signs is read in no time', () => {
  const start = getCpuTime();
  expect(parseFrontMatter(`name: a\nx: ${'"'.repeat(300_000)}`)).toMatchObject({ name: 'a' });
  expect(getCpuTime() - start).toBeLessThan(2_000);
});
