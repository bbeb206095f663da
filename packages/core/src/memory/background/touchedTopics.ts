/*
 * Sorts written paths by the memory root that holds them and by topic. Roots and paths are
 * resolved first, so that they can be compared; paths outside of both roots are ignored.
 */
import { relative } from 'node:path';
import { canonicalizePath } from '../../permissions/canonicalPaths.ts';
import { isResolvedPathWithinDirectory } from '../../utils/paths/paths.ts';
import {
  getAutoMemoryRoot,
  getAutoMemoryTrustedAnchor,
  getUserAutoMemoryRoot,
} from '../store/memoryPaths.ts';
import { AUTO_MEMORY_TYPES, type AutoMemoryType } from '../store/topicDocuments.ts';
import { realpathOrResolved, resolveTrustedMemoryRoot } from '../store/trustedRoots.ts';

export interface TouchedTopics {
  topics: AutoMemoryType[];
  touchedProjectScope: boolean;
  touchedUserScope: boolean;
}

/** What was written to, by the first folder below the root. */
export function touchedTopicsFromFilePaths(
  paths: readonly string[],
  projectRoot: string,
): TouchedTopics {
  const anchor = getAutoMemoryTrustedAnchor(projectRoot);
  const project = resolveTrustedMemoryRoot(getAutoMemoryRoot(projectRoot), anchor);
  const user = realpathOrResolved(getUserAutoMemoryRoot());
  const topics = new Set<AutoMemoryType>();
  const touchedRoots = new Set<string>();
  for (const path of paths) {
    const target = canonicalizePath(path) ?? path;
    // A root itself doesn't count as touched. The project is tried first.
    const root = [project, user].find(
      it => target !== it && isResolvedPathWithinDirectory(target, it),
    );
    if (!root) continue;
    touchedRoots.add(root);
    // "feedback/tabs.md" gives "feedback". A file directly in the root gives its own name, which
    // is no topic, but its scope still counts.
    const [folder] = relative(root, target).split(/[\\/]/);
    const topic = AUTO_MEMORY_TYPES.find(type => type === folder);
    if (topic) topics.add(topic);
  }
  return {
    topics: [...topics],
    touchedProjectScope: touchedRoots.has(project),
    touchedUserScope: touchedRoots.has(user),
  };
}
