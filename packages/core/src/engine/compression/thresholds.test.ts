import { expect, test } from 'vitest';
import { computeThresholds } from './thresholds.ts';

test.each([
  [8_192, undefined, { effectiveWindow: 192, auto: 6_553.6, warn: 0, hard: 8_192 }],
  [32_000, undefined, { effectiveWindow: 24_000, auto: 20_000, warn: 8_000, hard: 22_000 }],
  [
    131_072,
    undefined,
    { effectiveWindow: 123_072, auto: 104_857.6, warn: 92_857.6, hard: 121_072 },
  ],
  [131_072, 7, { effectiveWindow: 123_072, auto: 119_072, warn: 107_072, hard: 121_072 }],
  [131_072, Number.NaN, { auto: 104_857.6 }],
])('a window of %i with the fraction %s', (window, fraction, levels) => {
  const thresholds: Record<string, number> = { ...computeThresholds(window, fraction) };
  for (const [name, value] of Object.entries(levels)) {
    expect(thresholds[name], name).toBeCloseTo(value, 6);
  }
});
