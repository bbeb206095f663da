/*
 * Checks that empty values leave no field, and that a URL loses its credentials.
 */
import { expect, test } from 'vitest';
import { buildCurrent } from './providerStatus.ts';

test('the current provider holds what has a value', () => {
  expect(buildCurrent(undefined, '', 'https://u:p@host/v1')).toEqual({
    baseUrl: 'https://host/v1',
  });
  expect(buildCurrent(undefined, '')).toBeUndefined();
});
