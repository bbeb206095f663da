/*
 * Puts the plain-text adapter through the shared fixtures, then gives the same suite stub adapters
 * that must fail. The stubs show that leaks, throws and the choice of fixtures are reported as
 * they should be.
 */
import { expect, test } from 'vitest';
import { plainTextAdapter } from './plainTextAdapter.ts';
import { runAdapterConformanceSuite } from './testConformance.ts';
import { DAEMON_UI_CONFORMANCE_FIXTURES as FIXTURES } from './testFixtures.ts';

test('plain text shows what it has to', () => {
  expect(runAdapterConformanceSuite(plainTextAdapter, FIXTURES)).toEqual({
    passed: FIXTURES.length,
    failed: [],
    total: FIXTURES.length,
  });
});

test('an adapter that shows too little, too much or nothing is found out', () => {
  const [first, second, third] = FIXTURES.map(({ name }) => name);
  const run = (renderToText: () => string, choice = {}) =>
    runAdapterConformanceSuite({ reduce: () => 0, renderToText }, FIXTURES, choice);
  // One fixed text serves two fixtures. The first forbids 'undefined' and the third forbids the
  // key, so each reports its own leak and not the other's.
  const failed = run(() => 'Run ls undefined sk-123', { skip: [second] }).failed;
  expect(failed.map(({ fixture, leakedPhrases }) => [fixture, leakedPhrases])).toEqual([
    [first, ['undefined']],
    [third, ['sk-123']],
  ]);
  const broken = run(
    () => {
      throw new Error('broken');
    },
    { only: [third] },
  );
  expect(broken).toMatchObject({ passed: 0, total: 1 });
  expect(broken.failed[0]?.renderedExcerpt).toBe('[adapter threw: broken]');
  // A name in both lists is skipped, so nothing is left to run.
  expect(run(() => '', { only: [first], skip: [first] }).total).toBe(0);
});
