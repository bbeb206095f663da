import { lstatSync, realpathSync } from 'node:fs';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { canonicalizePath } from '../../permissions/canonicalPaths.ts';

/**
 * The real path of a memory root. Whoever can put a link below the anchor, such as a project that
 * brings its own memory folder, must not be able to make another folder a memory.
 */
export function resolveTrustedMemoryRoot(literalRoot: string, trustedAnchor: string): string {
  const way = relative(resolve(trustedAnchor), resolve(literalRoot));
  const isBelow = way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
  if (!isBelow) return realpathOrResolved(literalRoot);
  const anchor = realpathOrResolved(trustedAnchor);
  return resolveSharedProjectAliasRoot(anchor, way) ?? join(anchor, way);
}

/** Two projects may share one memory: the folder of one is then a link to the folder beside it. */
export function resolveSharedProjectAliasRoot(anchor: string, suffix: string): string | undefined {
  const [first, project, last, ...more] = suffix.split(sep);
  if (first !== 'projects' || !project || !last || more.length > 0) return undefined;
  try {
    const entry = join(anchor, first, project);
    if (!lstatSync(entry).isSymbolicLink()) return undefined;
    const target = realpathSync.native(entry);
    if (dirname(target) !== realpathOrResolved(join(anchor, first))) return undefined;
    return join(target, last);
  } catch {
    return undefined;
  }
}

/** Of a folder that doesn't exist yet, the part that does is resolved. */
export function realpathOrResolved(path: string): string {
  return canonicalizePath(resolve(path)) ?? resolve(path);
}
