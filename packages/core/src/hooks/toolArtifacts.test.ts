import { expect, test } from 'vitest';
import { isToolArtifactLike } from './toolArtifacts.ts';

test.each([
  [{ title: 'Report', sizeBytes: 0, metadata: { pages: 3, draft: false, author: null } }, true],
  [{}, false],
  [{ title: 'Report', url: 5 }, false],
  [{ title: 'Report', sizeBytes: 1.5 }, false],
  [{ title: 'Report', sizeBytes: -1 }, false],
  [{ title: 'Report', sizeBytes: 2 ** 53 }, false],
  [{ title: 'Report', metadata: [] }, false],
  [{ title: 'Report', metadata: { inner: {} } }, false],
  [{ title: 'Report', metadata: { size: Number.POSITIVE_INFINITY } }, false],
])('%j is an artifact: %s', (value, isArtifact) => {
  expect(isToolArtifactLike(value)).toBe(isArtifact);
});
