// Nothing is built ahead of its use but what awaited.md lists. To add what is missing there:
//   node scripts/runTs.mjs scripts/checks/checkReach.ts --await "Who will use it"
import { readFileSync } from 'node:fs';
import { posix } from 'node:path';
import {
  bootstrap,
  hostApp,
  libraries,
  pages,
  replacedLibraries,
  webShell,
  webShellBoot,
  workers,
} from '../build/entryPoints.mjs';
import { replaceFile } from '../build/freshness.mjs';
import {
  describeUnreached,
  findUnexpected,
  keepUnreached,
  readAwaited,
  writeAwaited,
} from './awaitedList.ts';
import { packageFolders, readSources } from './projectSources.ts';
import { findUnreached } from './reachability.ts';

const LIST = 'scripts/checks/awaited.md';

/** Tests, and what only they use. */
const OF_TESTS = /\.test\.tsx?$|\.corpus\.ts$|\/test[A-Z]\w*\.tsx?$|^packages\/testkit\//;

/**
 * The paths are normalized so that `./packages/x.ts` and `packages/x.ts` count as the same file.
 */
const entries = [
  bootstrap,
  workers,
  pages,
  webShell,
  webShellBoot,
  libraries,
  hostApp,
  replacedLibraries,
]
  .flatMap(table => Object.values(table))
  .map(posix.normalize);
const sources = [...readSources(), ...readSources('scripts')];
/**
 * Scripts are searched along with the rest, so what they use can count as reached, but the last
 * filter drops findings within scripts. Tests are taken out beforehand: code that only they use
 * comes out as unreached.
 */
const unreached = findUnreached(
  sources.filter(({ file }) => !OF_TESTS.test(file)),
  entries,
  packageFolders,
)
  // Declarations stand for files that are no sources.
  .filter(({ file }) => !file.startsWith('scripts/') && !file.endsWith('.d.ts'));

const text = readFileSync(LIST, 'utf8');
const awaited = keepUnreached(readAwaited(text), unreached);
const unexpected = findUnexpected(awaited, unreached);

const option = process.argv.indexOf('--await');
/**
 * If `--await` is the last argument, no name follows and the run judges as it would without the
 * option.
 */
const user = option >= 0 ? process.argv[option + 1] : undefined;
// Things already listed under this name stay in front, and a new name starts with an empty list.
if (user) awaited.set(user, [...(awaited.get(user) ?? []), ...unexpected]);
const written = writeAwaited(awaited);
// This happens without `--await`, too. An unchanged list is not touched.
if (written !== text) replaceFile(LIST, written);

// With a name given, the unexpected things have just gone on the list, so the run passes.
if (!user && unexpected.length > 0) {
  console.error('No program reaches these files and exports:\n');
  for (const thing of unexpected) console.error(describeUnreached(thing));
  console.error(
    '\nUse them or delete them. If others will use them, say who, and they are on the list:',
  );
  console.error('node scripts/runTs.mjs scripts/checks/checkReach.ts --await "Who will use it"');
  process.exitCode = 1;
}
