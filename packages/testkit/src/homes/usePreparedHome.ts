import { afterAll, beforeAll, onTestFinished } from 'vitest';
import { createTestHome, type TestHome } from './createTestHome.ts';

/**
 * For tests that begin with the same commits: gives each a copy of its own. Git makes them only once, since
 * each start of it takes longer than the copy. Paths that lie within the files must be relative.
 */
export function usePreparedHome(prepare: (home: TestHome) => void): () => TestHome {
  let prepared: TestHome;
  beforeAll(() => {
    prepared = createTestHome();
    prepare(prepared);
  });
  afterAll(() => prepared.remove());
  return () => {
    const home = createTestHome({ from: prepared });
    onTestFinished(home.remove);
    return home;
  };
}
