/** Which files import others, as far as their text tells. */
import { posix } from 'node:path';
import { readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { TreeReader } from './treeReader.ts';

/** The modules that a source text names. */
export function scanImportSpecifiers(source: string): string[] {
  // The patterns are shared and global, but matchAll works on a copy of each, so no position
  // carries over to the next call. Text in comments and strings matches too.
  const found = IMPORTS.flatMap(pattern =>
    [...source.matchAll(pattern)].map(match => match[1] ?? ''),
  );
  return [...new Set(found)];
}

/**
 * The one group holds the path. It may contain neither quotes nor line breaks, so a match cannot
 * run on into the next statement.
 */
const TEXT = `["']([^"'\\n]+)["']`;
/**
 * The first also covers exports from another module, the second imports without names, the third
 * dynamic ones.
 */
const IMPORTS = [
  `\\bfrom\\s*${TEXT}`,
  `\\bimport\\s*${TEXT}`,
  `\\bimport\\s*\\(\\s*${TEXT}`,
  `\\brequire\\s*\\(\\s*${TEXT}`,
].map(pattern => new RegExp(pattern, 'g'));

/** The files that a path in an import may stand for. */
export function candidatesFor(path: string): string[] {
  // An import may name the emitted file while the tree holds its source: lib/x.js also stands for
  // lib/x.ts and lib/x.tsx.
  const sources = EMITTED.filter(([emitted]) => emitted.test(path)).map(([emitted, source]) =>
    path.replace(emitted, source),
  );
  if (/\.[A-Za-z]+$/.test(path)) return [path, ...sources];
  const walked = EXTENSIONS.map(extension => `${path}${extension}`);
  const indexes = EXTENSIONS.map(extension => posix.join(path, `index${extension}`));
  return [path, ...sources, ...walked, ...indexes];
}

const EMITTED = [
  [/\.js$/, '.ts'],
  [/\.js$/, '.tsx'],
  [/\.jsx$/, '.tsx'],
  [/\.mjs$/, '.mts'],
  [/\.cjs$/, '.cts'],
] as const;
/**
 * The order is a precedence, since the caller takes the first candidate that has changed.
 */
const EXTENSIONS = ['.ts', '.tsx', '.mts', '.cts', '.js', '.jsx', '.mjs', '.cjs', '.json'] as const;

export interface WorkspacePackage {
  name: string;
  /** Empty for the root of the repository. */
  dir: string;
}

/** The packages in which files lie, the innermost first. Each folder is looked at once. */
export function discoverWorkspacePackages(
  files: readonly string[],
  readFile: TreeReader,
): WorkspacePackage[] {
  // Folders without a named package are remembered as undefined, which is why has is asked and not
  // get.
  const names = new Map<string, string | undefined>();
  const readName = (dir: string) => {
    if (!names.has(dir)) {
      const manifest = parseJson(readFile(posix.join(dir, 'package.json'))?.toString('utf8') ?? '');
      names.set(dir, readText(manifest, 'name') || undefined);
    }
    return names.get(dir);
  };
  const found = new Map<string, WorkspacePackage>();
  for (const file of files) {
    // Climbs until a named package or the root is reached. Paths must be relative, because the
    // parent of "/" is "/" and the climb would not end.
    for (let dir = parentOf(file); ; dir = parentOf(dir)) {
      const name = readName(dir);
      if (name !== undefined) found.set(dir, { name, dir });
      if (name !== undefined || dir === '') break;
    }
  }
  // A longer folder path goes first, so that an inner package is tried before the one around it.
  return [...found.values()].sort((one, other) => other.dir.length - one.dir.length);
}

function parentOf(path: string): string {
  const parent = posix.dirname(path);
  return parent === '.' ? '' : parent;
}

export interface Dependent {
  path: string;
  importsChanged: string[];
}

/** Those of the candidates that import a changed file. */
export function dependentsOfChanged(
  changed: ReadonlySet<string>,
  candidates: readonly string[],
  readFile: TreeReader,
  packages: readonly WorkspacePackage[],
): Dependent[] {
  return candidates.flatMap(path => {
    // A changed file is in the review anyway and is not its own dependent; one that cannot be read
    // is passed over.
    const source = changed.has(path) ? undefined : readFile(path);
    if (!source) return [];
    const imported = scanImportSpecifiers(source.toString('utf8')).flatMap(
      specifier => resolveSpecifier(specifier, path, changed, packages) ?? [],
    );
    // Two specifiers may lead to the same file, which is then named once.
    return imported.length > 0 ? [{ path, importsChanged: [...new Set(imported)] }] : [];
  });
}

function resolveSpecifier(
  specifier: string,
  importer: string,
  changed: ReadonlySet<string>,
  packages: readonly WorkspacePackage[],
): string | undefined {
  // A relative path starts at the importer's folder: ../lib/x in app/main.ts gives lib/x. Other
  // names count only if they belong to a known package, so elsewhere yields no place at all.
  const bases = specifier.startsWith('.')
    ? [posix.join(parentOf(importer), specifier)]
    : packages.filter(({ name }) => isBelow(specifier, name)).flatMap(toPlaces(specifier));
  return bases.flatMap(candidatesFor).find(candidate => changed.has(candidate));
}

function isBelow(specifier: string, name: string): boolean {
  return specifier === name || specifier.startsWith(`${name}/`);
}

/** What a package exports under a name mostly lies in its `src`. */
function toPlaces(specifier: string) {
  return ({ name, dir }: WorkspacePackage) => {
    // Skips the name and its slash. For the bare package name nothing remains, and the search
    // falls to the index files of its folder and of src.
    const rest = specifier.slice(name.length + 1);
    // Joining empty parts gives a dot, but the root is written as empty text here.
    return ['', 'src'].map(folder => posix.join(dir, folder, rest).replace(/^\.$/, ''));
  };
}
