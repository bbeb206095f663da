import { createGlobMatcher } from '../utils/globs/globMatcher.ts';
import type { SkillConfig } from './skillConfig.ts';
import { resolveSymlinkAwareRelativePaths } from './skillPaths.ts';

/** Finds the skills that are made for certain files. */
export class PathActivationRegistry {
  private readonly projectRoot: string;
  private readonly waiting: ReadonlyArray<{ name: string; matches: (path: string) => boolean }>;

  constructor(skills: readonly SkillConfig[], projectRoot: string) {
    this.projectRoot = projectRoot;
    this.waiting = skills.flatMap(({ name, paths }) =>
      paths ? [{ name, matches: createGlobMatcher(paths, { dot: true }) }] : [],
    );
  }

  /** Adds to `activated` what fits one of the files, and gives what is new there. */
  activate(filePaths: readonly string[], activated: Set<string>): string[] {
    const waiting = this.waiting.filter(({ name }) => !activated.has(name));
    if (waiting.length === 0) return [];
    const names = filePaths.flatMap(path =>
      resolveSymlinkAwareRelativePaths(path, this.projectRoot),
    );
    const found = waiting.filter(({ matches }) => names.some(matches)).map(({ name }) => name);
    for (const name of found) activated.add(name);
    return found;
  }
}
