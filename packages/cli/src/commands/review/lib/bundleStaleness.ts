/**
 * Who changes the steps of a review, and then starts a review, runs the program as it was built
 * before. The build notes from which sources it was made, and a program that lies in their tree
 * compares.
 */
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';

export interface ReviewSourceRoot {
  path: string;
  /** In code the build leaves out the tests. */
  kind: 'code' | 'texts';
}

/** Relative to the project. */
export const REVIEW_SOURCES: readonly ReviewSourceRoot[] = [
  { path: 'packages/cli/src/commands/review', kind: 'code' },
  { path: 'packages/core/src/skills/bundled/review', kind: 'texts' },
];

export interface SourceMeasurement {
  digest?: string;
  /** Something could not be read. */
  incomplete: boolean;
  /** Some of the folders are missing, but not all. */
  partial: boolean;
}

interface WalkState {
  incomplete: boolean;
  absentRoots: number;
}

/** The same on each platform. */
export function measureReviewSources(
  projectRoot: string,
  roots: readonly ReviewSourceRoot[] = REVIEW_SOURCES,
): SourceMeasurement {
  const state: WalkState = { incomplete: false, absentRoots: 0 };
  const files = roots.flatMap(({ path, kind }) => [
    ...sourceFilesUnder({ path: join(projectRoot, path), kind }, state, false),
  ]);
  const partial = state.absentRoots > 0 && state.absentRoots < roots.length;
  if (state.incomplete || files.length === 0) return { incomplete: state.incomplete, partial };
  const hash = createHash('sha256');
  try {
    const named = files.map(file => [relative(projectRoot, file).split(sep).join('/'), file]);
    for (const [name = '', file = ''] of named.sort(([one = ''], [other = '']) =>
      compare(one, other),
    )) {
      hash.update(name).update('\0').update(readFileSync(file)).update('\0');
    }
  } catch {
    return { incomplete: true, partial };
  }
  return { digest: hash.digest('hex'), incomplete: false, partial };
}

function compare(one: string, other: string): number {
  return one < other ? -1 : Number(one > other);
}

function* sourceFilesUnder(
  { path, kind }: ReviewSourceRoot,
  state: WalkState,
  isListed: boolean,
): Generator<string> {
  try {
    for (const entry of readdirSync(path, { withFileTypes: true })) {
      const child = join(path, entry.name);
      if (entry.isDirectory()) yield* sourceFilesUnder({ path: child, kind }, state, true);
      else if (entry.isFile() && isDigestedFile(entry.name, kind)) yield child;
    }
  } catch (error) {
    if (!isListed && hasErrorCode(error, 'ENOENT')) state.absentRoots++;
    else state.incomplete = true;
  }
}

function isDigestedFile(name: string, kind: ReviewSourceRoot['kind']): boolean {
  return kind === 'texts' ? !name.startsWith('.') : /(?<!\.test)\.ts$/.test(name);
}

export interface StalenessVerdict {
  stale: boolean;
  /** Why nothing could be compared. */
  unmeasured?: string;
}

export function bundleStaleness(
  stamped: string | undefined,
  current: string | undefined,
): StalenessVerdict {
  if (!stamped) return { stale: false, unmeasured: 'the bundle carries no source digest' };
  if (!current) return { stale: false, unmeasured: 'no review sources were found to compare' };
  return { stale: stamped !== current };
}

/** For the program that is started by this file. Nothing unless it lies in a tree with the sources. */
export function bundleStalenessNotice(entryScript: string | undefined): string | undefined {
  const packageFolder = entryScript && findStampedPackage(dirname(entryScript));
  if (!packageFolder) return undefined;
  // `build/package` lies in the project.
  const projectRoot = dirname(dirname(packageFolder));
  if (!REVIEW_SOURCES.some(({ path }) => existsSync(join(projectRoot, path)))) return undefined;
  const manifest = JSON.parse(readFileSync(join(packageFolder, 'package.json'), 'utf8'));
  const { digest } = measureReviewSources(projectRoot);
  if (!bundleStaleness(manifest.config?.reviewSources, digest).stale) return undefined;
  return `review: the bundle these commands run from was NOT built from the review sources in this tree. Every \`tarn review …\` step below runs the BUILT bundle, not the working tree, so a review source changed since that build will not take effect and this run will measure the old behaviour without saying so. Rebuild with \`npm run build\` and start again, or read every result below as being about the older build.`;
}

function findStampedPackage(folder: string): string | undefined {
  for (const candidate of [folder, dirname(folder)]) {
    if (statSync(join(candidate, 'package.json'), { throwIfNoEntry: false })) return candidate;
  }
  return undefined;
}
