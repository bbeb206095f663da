// Finds what was built and is used by no program: files that nothing loads, and exports that nothing
// but a test names.
import { posix } from 'node:path';

export interface Source {
  /** Relative to the project. */
  file: string;
  text: string;
}

export interface Unreached {
  file: string;
  /** Without them the whole file is meant. */
  names?: string[];
}

/** @param folders the folder of each package by its name */
export function findUnreached(
  sources: readonly Source[],
  entries: readonly string[],
  folders: ReadonlyMap<string, string>,
): Unreached[] {
  const byPath = new Map(sources.map(source => [withoutExtension(source.file), source]));
  const reached = new Set<string>();
  const waiting = entries.map(withoutExtension);
  for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) {
    const source = byPath.get(path);
    if (!source || reached.has(path)) continue;
    reached.add(path);
    for (const specifier of findSpecifiers(source.text)) {
      const target = findTarget(path, specifier, folders);
      if (target) waiting.push(target);
    }
  }
  const used = countWords([...reached].flatMap(path => byPath.get(path)?.text ?? []));
  return sources.flatMap((source): Unreached[] => {
    if (!reached.has(withoutExtension(source.file))) return [{ file: source.file }];
    const names = findIdleExports(source.text, used);
    return names.length > 0 ? [{ file: source.file, names }] : [];
  });
}

/** Types count too: a file of interfaces is of use to those that name them. */
function findSpecifiers(text: string): string[] {
  return [...text.matchAll(/(?:\bfrom|\bimport\(|^import)\s*(['"])([^'"\n]+)\1/gm)].flatMap(
    ([, , specifier]) => specifier ?? [],
  );
}

function findTarget(
  from: string,
  specifier: string,
  folders: ReadonlyMap<string, string>,
): string | undefined {
  if (specifier.startsWith('.')) {
    return withoutExtension(posix.join(posix.dirname(from), specifier));
  }
  const [scope, name, ...inner] = specifier.split('/');
  const folder = folders.get(`${scope}/${name}`);
  return folder && `${folder}/src/${inner.join('/')}`;
}

/** In how many files each word stands. */
function countWords(texts: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const text of texts) {
    for (const word of new Set(withoutComments(text).match(/[\w$]+/g))) {
      counts.set(word, (counts.get(word) ?? 0) + 1);
    }
  }
  return counts;
}

function findIdleExports(text: string, used: ReadonlyMap<string, number>): string[] {
  const code = withoutComments(text);
  const exported = code.matchAll(
    /^export (?:async )?(?:abstract )?(?:function\*?|class|const|let)\s+([\w$]+)/gm,
  );
  return [...exported]
    .flatMap(([, name]) => name ?? [])
    .filter(
      name =>
        used.get(name) === 1 &&
        code.split(new RegExp(`\\b${name.replaceAll('$', '\\$')}\\b`)).length === 2,
    );
}

function withoutComments(text: string): string {
  return text.replace(/\/\*[\s\S]*?\*\/|(^|\s)\/\/[^\n]*/g, ' ');
}

function withoutExtension(path: string): string {
  return path.replace(/\.[cm]?[jt]sx?$/, '');
}
