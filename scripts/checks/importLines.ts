import { posix } from 'node:path';

export interface SourceFile {
  /** Relative to the project, as are all paths here. */
  file: string;
  /** The same without extension: sources name each other with and without one. */
  path: string;
  isTest: boolean;
  /** The imports of our own files that remain at run time. */
  imports: ImportLine[];
  /** It names the type of the whole session, which knows all others. */
  namesConfig: boolean;
  /** Modules of Node.js and packages of others that it loads. */
  libraries: string[];
}

export interface ImportLine {
  /** The `path` of the file it loads. */
  target: string;
  line: number;
  /** Loaded by `import()`, when it is needed. */
  isDynamic: boolean;
  /** It takes nothing from the file, which is to do something when it is loaded. */
  isBare: boolean;
}

/**
 * Reads the import lines of a source file and nothing more, so that a whole tree takes a moment.
 *
 * @param folders the folder of each package by its name, as `@tarn-code/core` -> `packages/core`
 */
export function readSourceFile(
  file: string,
  text: string,
  folders: ReadonlyMap<string, string>,
): SourceFile {
  const path = withoutExtension(file);
  const imports: ImportLine[] = [];
  const libraries: string[] = [];
  for (const { pattern, isDynamic } of importForms) {
    for (const match of text.matchAll(pattern)) {
      const { names = '', specifier = '' } = match.groups ?? {};
      if (isErased(names)) continue;
      const target = findTarget(path, specifier, folders);
      if (!target) {
        libraries.push(specifier);
        continue;
      }
      const line = text.slice(0, match.index).split('\n').length;
      imports.push({ target, line, isDynamic, isBare: !isDynamic && names === '' });
    }
  }
  const isTest = /\.test\.tsx?$/.test(file);
  const namesConfig =
    /^import type \{[^}]*\bConfig\b[^}]*\} from '[^']*\/config\/config\.ts'/m.test(text);
  return { file, path, isTest, imports, namesConfig, libraries };
}

const importForms = [
  {
    isDynamic: false,
    pattern: /^(?:import|export)\s+(?<names>[\w$\s,{}*]+?)\s*from\s*['"](?<specifier>[^'"]+)['"]/gm,
  },
  { isDynamic: false, pattern: /^import\s*['"](?<specifier>[^'"]+)['"]/gm },
  // `typeof import('x')` and `import('x').Type` are types.
  {
    isDynamic: true,
    pattern: /(?<!typeof )\bimport\(\s*['"](?<specifier>[^'"]+)['"]\s*\)(?!\.[A-Z])/g,
  },
];

/** `type { A }`, `type A` and `{ type A, type B }` leave nothing to load. */
function isErased(names: string): boolean {
  if (/^type\s+[\w{*]/.test(names)) return true;
  const listed = /^\{(?<list>[^}]*)\}$/.exec(names)?.groups?.list?.split(',') ?? [];
  const given = listed.map(name => name.trim()).filter(name => name !== '');
  return given.length > 0 && given.every(name => name.startsWith('type '));
}

/** The path of our own file behind a specifier; nothing for a library or a module of Node.js. */
export function findTarget(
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

export function withoutExtension(path: string): string {
  return path.replace(/\.[cm]?[jt]sx?$/, '');
}
