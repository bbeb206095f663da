/*
 * Holds the validator to three promises: it mends arguments in place, its refusals name the member
 * at fault, and schemas or patterns made to run for years are given up in time. Most cases go
 * through `SchemaValidator.validate`, which tries the data, mends it, tries again and gives null
 * when the call may go on. Since mending changes the argument object itself, cases compare that
 * same object after the call. The helpers that walk schemas are also called directly, on small
 * schemas.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { describe, expect, test } from 'vitest';
import {
  fixNumericValues,
  getEffectiveProperties,
  resolvePropSchema,
  resolveRef,
} from './schemaCoercion.ts';
import { findSchemaFault, SchemaValidator } from './schemaValidator.ts';

describe('arguments against a tool schema', () => {
  // Both tables share this object, and the validator keeps compiled checks by schema object, so it
  // is compiled once. Only `count` is required, which decides whether a null is dropped or
  // refused.
  const schema = {
    type: 'object',
    properties: {
      count: { type: 'integer' },
      ratio: { type: 'number' },
      either: { type: ['string', 'integer'] },
      on: { type: 'boolean' },
      files: { type: 'array', items: { type: 'string' } },
      lines: { type: 'array', items: { type: 'integer' } },
    },
    required: ['count'],
    additionalProperties: false,
  };

  // A value changes only where its type is refused: `either` takes text, so '42' stays text, while
  // `files` takes nothing but text, so 7 becomes '7'. A null disappears from members that may be
  // left out.
  test.each([
    [{ count: ' 42 ' }, { count: 42 }],
    [{ count: '3.0' }, { count: 3 }],
    [
      { count: 1, ratio: '3.5' },
      { count: 1, ratio: 3.5 },
    ],
    [
      { count: 1, either: '42' },
      { count: 1, either: '42' },
    ],
    [
      { count: 1, on: 'True' },
      { count: 1, on: true },
    ],
    [
      { count: 1, files: '["a","b"]' },
      { count: 1, files: ['a', 'b'] },
    ],
    [
      { count: 1, files: "['a', 'b',]" },
      { count: 1, files: ['a', 'b'] },
    ],
    [
      { count: 1, lines: ['1', '2'] },
      { count: 1, lines: [1, 2] },
    ],
    [{ count: 1, on: null, files: null }, { count: 1 }],
    [
      { count: 1, files: [7] },
      { count: 1, files: ['7'] },
    ],
  ])('%j passes as %j', (args, mended) => {
    expect(SchemaValidator.validate(schema, args)).toBeNull();
    expect(args).toEqual(mended);
  });

  // What can't be mended stays as it was sent. A null is kept for a required member and inside a
  // list, because dropping a list item would shift the others. 9007199254740993 is 2^53 + 1 and
  // would turn into 9007199254740992 as a number, so it remains text and gets a message of its
  // own.
  test.each([
    [{}, /required property 'count'/],
    [{ count: '3.5' }, /params\.count must be integer/],
    [{ count: '1e3' }, /params\.count must be integer/],
    [{ count: null }, /params\.count must be integer/],
    [{ count: 1, lines: [null] }, /params\.lines\.0 must be integer/],
    [{ count: 1, extra: 1 }, /additional properties: extra/],
    [{ count: '9007199254740993' }, /too large to be sent as a number/],
  ])('%j is refused', (args, message) => {
    expect(SchemaValidator.validate(schema, args)).toMatch(message);
  });

  test('types are found behind references and variants, as tool servers write them', () => {
    const schema = {
      type: 'object',
      $defs: {
        Item: { type: 'object', properties: { n: { $ref: '#/$defs/Count' } }, required: ['n'] },
        Count: { anyOf: [{ type: 'integer' }, { type: 'null' }] },
        Self: { anyOf: [{ $ref: '#/$defs/Self' }] },
      },
      properties: {
        item: { anyOf: [{ $ref: '#/$defs/Item' }, { type: 'null' }] },
        items: { type: 'array', items: { $ref: '#/$defs/Item' } },
        free: { type: 'object', properties: { n: { anyOf: [{ type: 'integer' }, {}] } } },
        self: { $ref: '#/$defs/Self' },
      },
    };
    // Mending works from the outside in: `item` is first read from text into an object, and only
    // then can its `n` go from '1' to 1. In `free`, the empty variant `{}` takes anything, so '3'
    // has no reason to change.
    const args = { item: '{"n": "1"}', items: '[{"n": "2"}]', free: { n: '3' } };
    expect(SchemaValidator.validate(schema, args)).toBeNull();
    expect(args).toEqual({ item: { n: 1 }, items: [{ n: 2 }], free: { n: '3' } });
  });

  test('two tools may carry the same schema id, and an unreadable schema blocks nothing', () => {
    const first = { $id: 'x', type: 'object', required: ['a'] };
    // A check kept by `$id` instead of by object would ask for `a` here and refuse `{ b: 1 }`.
    const second = { $id: 'x', type: 'object', required: ['b'] };
    expect(SchemaValidator.validate(first, { a: 1 })).toBeNull();
    expect(SchemaValidator.validate(second, { b: 1 })).toBeNull();
    // Compiling throws on the unknown type; the validator then remembers null for this schema and
    // lets its calls through.
    expect(SchemaValidator.validate({ type: 'nonsense' }, {})).toBeNull();
  });
});

describe('schemas that tool servers make to keep their reader busy', () => {
  const refs = (count: number, name: string) => Array(count).fill({ $ref: `#/$defs/${name}` });
  // Each step refers twice to the next, so 28 steps open 2^28 ways, about 268 million, to the
  // single `d28` at the end.
  const double = Array.from({ length: 28 }, (_, at) => [
    `d${at}`,
    { anyOf: refs(2, `d${at + 1}`) },
  ]);
  const members = Array.from({ length: 300 }, (_, at) => `m${at}`);
  // Used on two levels in the second case: 300 properties that each lead to an object of 300
  // members make 90,000 members to walk.
  const give = (value: object) => Object.fromEntries(members.map(name => [name, value]));

  test.each<[string, object, object]>([
    [
      'two variants for each of many',
      { ...Object.fromEntries(double), d28: { type: 'number' } },
      {},
    ],
    [
      'a large one for each of many',
      { d0: { properties: give({ maxLength: 9 }) } },
      give(refs(1, 'd0')[0]),
    ],
    ['itself', { d0: { anyOf: refs(2, 'd0') } }, {}],
  ])('%s: the call is for the server to judge', (_what, $defs, properties) => {
    const schema = { $defs, properties: { text: refs(1, 'd0')[0], ...properties } };
    const startedAt = getCpuTime();
    // In the first case 'a' is no number, so null there means that the check was given up, not
    // that the data passed.
    expect(SchemaValidator.validate(schema, { text: 'a' }, { isForeign: true })).toBeNull();
    // Five times the 3,000 ms that the validator grants a foreign schema, which leaves room for a
    // slow machine.
    expect(getCpuTime() - startedAt).toBeLessThan(15_000);
  });
});

describe('walking schemas', () => {
  const root = {
    $defs: {
      'a/b': { type: 'string' },
      'x~1': { type: 'number' },
      list: [1],
      ping: { $ref: '#/$defs/pong' },
      pong: { $ref: '#/$defs/ping' },
    },
  };

  // In a JSON pointer `~1` stands for a slash and `~0` for a tilde. `~1` has to be replaced first:
  // `x~01` would otherwise become `x~1` and then `x/`. `#/constructor` must not find what every
  // object inherits.
  test.each([
    ['#/$defs/a~1b', { type: 'string' }],
    ['#/$defs/x~01', { type: 'number' }],
    ['#/$defs/list', undefined],
    ['#', undefined],
    ['other.json#/a', undefined],
    ['#/constructor', undefined],
  ])('%s', (ref, found) => {
    expect(resolveRef(ref, root)).toEqual(found);
  });

  test('references in a circle end, missing ones leave the schema as it was', () => {
    // Any result will do, as long as the call returns.
    expect(resolvePropSchema({ $ref: '#/$defs/ping' }, root)).toBeDefined();
    expect(resolvePropSchema({ $ref: '#/$defs/none' }, root)).toEqual({ $ref: '#/$defs/none' });
  });

  test('the own definition of a property wins, then the first variant', () => {
    // `q` is in both variants with different types, so the result shows which one was taken.
    const first = { properties: { p: { type: 'string' }, q: { type: 'string' } } };
    const second = { properties: { q: { type: 'number' } } };
    expect(
      getEffectiveProperties({ allOf: [first, second], properties: { p: { type: 'boolean' } } }),
    ).toEqual({ p: { type: 'boolean' }, q: { type: 'string' } });
  });

  test('a plain number keeps its digits in nested data', () => {
    // `id` has 20 digits, more than a number can hold exactly, so it must stay text although its
    // schema wants a number.
    const data = { a: [{ n: '7' }], id: '12345678901234567890' };
    fixNumericValues(data, {
      properties: {
        a: { items: { properties: { n: { type: 'integer' } } } },
        id: { type: 'number' },
      },
    });
    expect(data).toEqual({ a: [{ n: 7 }], id: '12345678901234567890' });
  });
});

test.each([
  [false, 'too long to be held against'],
  [true, undefined],
])('a pattern that takes years is given up, from a tool server: %s', (isForeign, message) => {
  const text = { type: 'string', pattern: '^(a+)+$' };
  const schema = {
    type: 'object',
    properties: { text },
    patternProperties: { '^(b+)+$': { type: 'string' } },
  };
  // Turns null into undefined, which the table expects where there is no message.
  const check = (data: object) =>
    SchemaValidator.validate(schema, data, { isForeign }) ?? undefined;
  const start = Date.now();
  expect(check({ text: 'aaa' })).toBeUndefined();
  // Sixty letters can be split into groups in 2^59 ways, and the `!` makes each of them fail. For
  // a tool server the `pattern` keyword is removed, so the text passes at once.
  expect(check({ text: `${'a'.repeat(60)}!` })).toEqual(
    message && expect.stringContaining(message),
  );
  // `patternProperties` is still checked for tool servers, so here their case also runs into the
  // time limit, which gives null instead of a message.
  expect(check({ [`${'b'.repeat(60)}!`]: 1 })).toEqual(message && expect.stringContaining(message));
  // Enough for two limits of 1,000 ms with our own schema, or one of 3,000 ms with a foreign one.
  expect(Date.now() - start).toBeLessThan(5_000);
});

test.each([
  [{ type: 'array' }, /"type" must be "object"/],
  [{ type: 'object', properties: 1 }, /properties must be object/],
  [{ type: 'object', properties: { a: { type: 'txt' } } }, /schema is invalid/],
  [{ type: 'object', properties: { a: { $ref: '#/$defs/gone' } } }, /can't resolve/],
])('%j is no schema for an answer', (schema, fault) => {
  // The same object has been used for a check before, without a look at the schema itself.
  SchemaValidator.validate(schema, {});
  // Must not depend on what `validate` remembered: this uses a separate validator that checks the
  // schema itself.
  expect(findSchemaFault(schema)).toMatch(fault);
});
