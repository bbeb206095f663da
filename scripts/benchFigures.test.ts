/*
 * Pins both helpers: 6.5 against 6 passes while 5.6 against 5 is reported, new names are taken in,
 * and missing ones keep their figure.
 */
import { expect, test } from 'vitest';
import { findSlowerStarts, lowerFigures } from './benchFigures.mjs';

test('a start fails only when it is clearly slower, and its figure never rises', () => {
  const figures = { 'tarn -p': 6, tarn: 5, gone: 2 };
  expect(findSlowerStarts({ 'tarn -p': 6.5, tarn: 5.6, added: 9 }, figures)).toEqual([
    'tarn takes 5.60, and took 5.00.',
  ]);
  expect(lowerFigures({ 'tarn -p': 5.504, tarn: 5.2, added: 9 }, figures)).toEqual({
    'tarn -p': 5.5,
    tarn: 5,
    gone: 2,
    added: 9,
  });
});
