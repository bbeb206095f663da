/*
 * Checks that only references leading back to themselves count as cycles, not repeated or dangling
 * ones.
 */
import { expect, test } from 'vitest';
import { hasCycleInSchema } from './schemaDepthHint.ts';

/**
 * Its reference depends on the schema around it: it leads back here in the first case, but to the
 * point in the third.
 */
const node = { type: 'object', properties: { child: { $ref: '#/$defs/node' } } };
const point = { type: 'object', properties: { x: { type: 'number' } } };

test.each([
  ['a type that holds itself', { $defs: { node }, properties: { root: node } }, true],
  ['the whole schema in itself', { properties: { inner: { $ref: '#' } } }, true],
  ['one type used twice', { $defs: { node: point }, anyOf: [node, node, point] }, false],
  ['a reference that leads nowhere', { properties: { a: { $ref: '#/missing/a' } } }, false],
])('%s', (_, schema, isCyclic) => {
  expect(hasCycleInSchema(schema)).toBe(isCyclic);
});
