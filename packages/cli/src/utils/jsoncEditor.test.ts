/*
 * Tests that edits to JSON with comments change the named values and keep the text around them. A
 * table compares exact results for single edits, and a long series of pseudo-random writes checks
 * the same promises on a larger text against a plain object that is changed in step. The last
 * group covers reading: a dangerous key, and whether broken text counts as cut off or as mistyped.
 */
import { describe, expect, test } from 'vitest';
import {
  JsoncParseError,
  type JsonRecord,
  parseJsoncObject,
  updateJsoncContent,
} from './jsoncEditor.ts';

describe('updateJsoncContent', () => {
  // Each row holds a name, the text before, the updates and the exact text after; undefined in the
  // updates removes a key.
  test.each<[string, string, JsonRecord, string]>([
    [
      'adds below a commented member and keeps its comment there',
      '{\n  "a": 1 // one\n}\n',
      { b: 2 },
      '{\n  "a": 1, // one\n  "b": 2\n}\n',
    ],
    [
      'keeps byte-order mark, Windows line ends and tabs',
      '\uFEFF{\r\n\t"a": {\r\n\t\t"x": 1\r\n\t}\r\n}\r\n',
      { a: { y: { z: [1] } } },
      '\uFEFF{\r\n\t"a": {\r\n\t\t"x": 1,\r\n\t\t"y": {\r\n\t\t\t"z": [\r\n\t\t\t\t1\r\n\t\t\t]\r\n\t\t}\r\n\t}\r\n}\r\n',
    ],
    [
      'indents by two blanks when the first key stands beside the brace',
      '{"a": 1}',
      { b: 2 },
      '{"a": 1,\n  "b": 2\n}',
    ],
    ['fills an empty object', '{ // nothing yet\n}', { a: 1 }, '{ // nothing yet\n  "a": 1\n}'],
    ['keeps trailing commas', '{\n  "a": 1,\n}', { b: 2 }, '{\n  "a": 1,\n  "b": 2,\n}'],
    [
      'removes a key with its comment and no other',
      '{\n  // about a\n  "a": 1, // one\n  // about b\n  "b": 2, // two\n  "c": 3 // three\n}',
      { b: undefined },
      '{\n  // about a\n  "a": 1, // one\n  // about b\n  "c": 3 // three\n}',
    ],
    [
      'removes the last key and the comma before it',
      '{\n  "a": 1, // one\n  "b": 2\n}',
      { b: undefined },
      '{\n  "a": 1 // one\n}',
    ],
    ['removes the only key', '{ "a": 1, }', { a: undefined }, '{ }'],
    [
      'changes a value and leaves the comment and the spelling of its neighbours',
      '{ "a": 1 /* one */, "b": [1,2 , 3], "c": 1.50 }',
      { a: 'x' },
      '{ "a": "x" /* one */, "b": [1,2 , 3], "c": 1.50 }',
    ],
    [
      'keeps only the last of repeated keys',
      '{\n  "a": 1, // first\n  "a": 2, // second\n  "a": 3, // third\n  "b": 0\n}',
      { b: 1 },
      '{\n  "a": 3, // third\n  "b": 1\n}',
    ],
    [
      'puts a section in the place of a plain value',
      '{ "model": "x" }',
      { model: { name: 'y' } },
      '{ "model": {\n    "name": "y"\n  } }',
    ],
    ['creates no section for a removal', '{}', { a: { b: undefined } }, '{}'],
  ])('%s', (_name, text, updates, expected) => {
    expect(updateJsoncContent(text, updates)).toBe(expected);
  });

  // Under "servers" the new "a" loses its x and "b" disappears, since the object there is replaced
  // whole; "ui" lies outside the path and is merged, so its x stays.
  test('replaces an object whole only at the given path', () => {
    const text = '{ "servers": { "a": {"x": 1}, "b": {} }, "ui": { "x": 1 } }';
    const updates = { servers: { a: { y: 2 } }, ui: { y: 2 } };
    expect(parseJsoncObject(updateJsoncContent(text, updates, false, ['servers']))).toEqual({
      servers: { a: { y: 2 } },
      ui: { x: 1, y: 2 },
    });
  });

  test('hundreds of random writes change nothing but the named values', () => {
    const lines = ['\uFEFF{', '\t// keep: head'];
    for (let i = 0; i < 20; i++) {
      lines.push(`\t/* keep: before ${i} */`, `\t"k${i}": { "x":1, "y": [ 1,2 ] }, // keep: ${i}`);
    }
    lines.push('\t"end": null // keep: end', '}', '');
    // Windows line ends throughout, and the empty last entry gives the text a final one.
    let text = lines.join('\r\n');
    const expected = parseJsoncObject(text);
    // A fixed start makes the sequence the same in every run, so a failure can be repeated.
    let seed = 7;
    const random = (below: number) => {
      seed = (seed * 1103515245 + 12345) % 2 ** 31;
      return Math.floor((seed / 2 ** 31) * below);
    };

    for (let step = 0; step < 300; step++) {
      const key = `k${random(20)}`;
      const inner = `n${random(4)}`;
      // About a third of the writes remove a key, which may not exist. The others hold a list, a
      // quote and a line feed, to try out nesting and escapes.
      const value = random(3) === 0 ? undefined : { deep: [step, { a: '"\n' }] };
      const before = text;
      text = updateJsoncContent(text, { [key]: { [inner]: value } });
      // The same change is made to the plain object, which then says what the text must parse to.
      const record = expected[key] as JsonRecord;
      if (value === undefined) delete record[inner];
      else record[inner] = value;

      expect(parseJsoncObject(text)).toEqual(expected);
      // One comment at the head, 20 before the members, 20 behind them and one at the end make 42.
      expect(text.match(/keep: [^\r\n*]+/g)).toHaveLength(42);
      // With the Windows line ends taken out, a line feed that is left would come from an edit
      // that used the wrong ending.
      expect(text.replaceAll('\r\n', '')).not.toContain('\n');
      const untouched = before.split('\r\n').filter(line => /^\t"k\d+"/.test(line));
      const missing = untouched.filter(line => !text.includes(line));
      // A step touches a single key, so at most one of the member lines may differ from before.
      expect(missing.length).toBeLessThanOrEqual(1);
    }
    expect(text.startsWith('\uFEFF{\r\n\t// keep: head\r\n')).toBe(true);
  });
});

describe('parseJsoncObject', () => {
  test('ignores a key that would change the prototype', () => {
    const record = parseJsoncObject('{ "__proto__": { "polluted": true }, "a": 1 }');
    expect(record).toEqual({ a: 1 });
    // Reflect.get also looks through the prototype, where the key would show up if it had been
    // assigned.
    expect(Reflect.get(record, 'polluted')).toBeUndefined();
  });

  // Empty text, zero bytes and text that stops midway count as cut off. A missing comma, a bare
  // word, an extra brace or a list as root do not, nor do 5,000 levels, which exceed the depth
  // limit before parsing starts.
  test.each([
    ['', true],
    ['\0\0\0\0', true],
    ['{ "a": { "b": 1 ', true],
    ['{ "a": "cut o', true],
    ['{ "a": 1 "b": 2 }', false],
    ['{ "a": yes }', false],
    ['{ "a": 1 }}', false],
    ['[1]', false],
    [`${'{"a":'.repeat(5_000)}1${'}'.repeat(5_000)}`, false],
  ])('tells whether %j was cut off: %s', (text, isCutOff) => {
    const parse = () => parseJsoncObject(text);
    expect(parse).toThrow(JsoncParseError);
    expect(parse).toThrow(expect.objectContaining({ isCutOff }));
  });
});
