/*
 * Pins the token levels for tiny to large windows, with the fraction missing, above 1 and not a
 * number.
 */
import { expect, test } from 'vitest';
import { computeThresholds } from './thresholds.ts';

test.each([
  [1_000, undefined, { effectiveWindow: 0, auto: 800, warn: 0, hard: 1_000 }],
  [8_192, undefined, { effectiveWindow: 6_192, auto: 5_192, warn: 0, hard: 5_692 }],
  [32_000, undefined, { effectiveWindow: 30_000, auto: 25_600, warn: 13_600, hard: 29_500 }],
  [
    131_072,
    undefined,
    { effectiveWindow: 129_072, auto: 104_857.6, warn: 92_857.6, hard: 128_572 },
  ],
  [131_072, 7, { effectiveWindow: 129_072, auto: 128_072, warn: 116_072, hard: 128_572 }],
  [131_072, Number.NaN, { auto: 104_857.6 }],
])('a window of %i with the fraction %s', (window, fraction, levels) => {
  const thresholds: Record<string, number> = { ...computeThresholds(window, fraction) };
  for (const [name, value] of Object.entries(levels)) {
    // Only the levels that a row lists are compared, so the NaN row checks `auto` alone. The
    // tolerance allows for products such as 131,072 × 0.8.
    expect(thresholds[name], name).toBeCloseTo(value, 6);
  }
});
