/*
 * Sets names that must be refused beside near misses that must pass.
 */
import { expect, test } from 'vitest';
import { assertSafePathSegment } from './safeSegment.ts';

test.each([
  '',
  '.',
  '..',
  '.. ',
  'a/b',
  'a\\b',
  'a\0',
  'a\nb',
  'C:',
  'file:stream',
  'NUL',
  'com1.txt',
  'é'.repeat(128),
])('refuses %j', name => {
  expect(() => assertSafePathSegment(name)).toThrow('Unsafe file name');
});

// `é` takes two bytes: 127 of them make 254 and fit into 255, while 128 make 256.
test.each(['a', '.env', '..a', 'console', 'com10', 'a b.txt', 'é'.repeat(127)])(
  'accepts %j',
  name => {
    expect(() => assertSafePathSegment(name)).not.toThrow();
  },
);
