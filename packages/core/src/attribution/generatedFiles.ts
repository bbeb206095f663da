/** Files that programs write. Whose work they are says nothing. */
export function isGeneratedFile(filePath: string): boolean {
  // The leading slash lets a folder path match at the root as well: `Src\Generated\api.ts` becomes
  // `/src/generated/api.ts`, which contains `/src/generated/`. Since the path is lower-cased here,
  // entries in the lists below must be lower case to match.
  const path = `/${filePath.replaceAll('\\', '/').replace(/^\/+/, '')}`.toLowerCase();
  const segments = path.split('/').slice(1);
  const name = segments.at(-1) ?? '';
  const parts = name.split('.');
  return (
    NAMES.has(name) ||
    (parts.length > 1 && EXTENSIONS.has(`.${parts.at(-1)}`)) ||
    (parts.length > 2 && EXTENSIONS.has(`.${parts.slice(-2).join('.')}`)) ||
    segments.slice(0, -1).some(segment => FOLDERS.has(segment)) ||
    FOLDER_PATHS.some(suffix => path.includes(`/${suffix}/`)) ||
    NAME_PATTERNS.some(pattern => pattern.test(name))
  );
}

const NAMES: ReadonlySet<string> = new Set([
  'package-lock.json',
  'npm-shrinkwrap.json',
  'yarn.lock',
  'pnpm-lock.yaml',
  'bun.lock',
  'bun.lockb',
  'deno.lock',
  'cargo.lock',
  'composer.lock',
  'gemfile.lock',
  'pipfile.lock',
  'poetry.lock',
  'uv.lock',
  'go.sum',
  'flake.lock',
  'mix.lock',
  'pubspec.lock',
  'podfile.lock',
  'packages.lock.json',
  'gradle.lockfile',
  '.terraform.lock.hcl',
]);

/**
 * The last one or two parts of a name are looked up, so `app.min.js` is tried as `.js` and then as
 * `.min.js`. An entry with three parts would never match.
 */
const EXTENSIONS: ReadonlySet<string> = new Set([
  '.map',
  '.snap',
  '.min.js',
  '.min.css',
  '.bundle.js',
  '.pb.go',
  '.pb.cc',
  '.pb.h',
  '.g.dart',
  '.freezed.dart',
  '.g.cs',
  '.designer.cs',
  '.tsbuildinfo',
  '.pyc',
  '.class',
  '.o',
]);

/**
 * Compared with whole folder names at any depth. The last segment is left out, so a file that is
 * itself called `build` does not count.
 */
const FOLDERS: ReadonlySet<string> = new Set([
  'node_modules',
  'dist',
  'build',
  'out',
  'target',
  'vendor',
  'coverage',
  '__pycache__',
  '__snapshots__',
  '__generated__',
  '.next',
  '.nuxt',
  '.venv',
]);

const FOLDER_PATHS = ['src/generated', 'ios/pods', 'gradle/wrapper'] as const;

/**
 * Without the `g` flag, `test` keeps no position between calls, so these shared patterns give the
 * same answer each time.
 */
const NAME_PATTERNS = [
  /_pb2(?:_grpc)?\.pyi?$/,
  /\.generated\.[^.]+$/,
  /_generated\.[^.]+$/,
] as const;
