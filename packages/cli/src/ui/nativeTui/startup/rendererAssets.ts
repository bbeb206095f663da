/** The toolkit reads some files by path, and wants all of them below one folder. */
import { statSync } from 'node:fs';
import path from 'node:path';

const LIBRARY_FILES: Readonly<Partial<Record<NodeJS.Platform, string>>> = {
  darwin: 'libopentui.dylib',
  linux: 'libopentui.so',
  win32: 'opentui.dll',
};

/** The package with the native library for a machine, if there is one. */
export function nativeTuiNativeAssetPackageName(
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
  env: NodeJS.ProcessEnv = process.env,
): string | undefined {
  if (!LIBRARY_FILES[platform] || (arch !== 'arm64' && arch !== 'x64')) return undefined;
  const libc = platform === 'linux' && env['OPENTUI_LIBC'] === 'musl' ? '-musl' : '';
  return `@opentui/core-${platform}-${arch}${libc}`;
}

/** Relative to the folder. */
export function requiredNativeTuiAssetKeys(
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
  env: NodeJS.ProcessEnv = process.env,
): string[] | undefined {
  const library = nativeTuiNativeAssetPackageName(platform, arch, env);
  if (!library) return undefined;
  const grammars = ['javascript', 'typescript', 'markdown', 'markdown_inline', 'zig'];
  return [
    `${library}/${LIBRARY_FILES[platform]}`,
    '@opentui/core/parser.worker.js',
    'web-tree-sitter/tree-sitter.wasm',
    ...grammars.flatMap(name => [
      `@opentui/core/assets/${name}/highlights.scm`,
      `@opentui/core/assets/${name}/tree-sitter-${name}.wasm`,
    ]),
    '@opentui/core/assets/markdown/injections.scm',
  ];
}

/**
 * Tells the toolkit where its files are. They lie in the program's own folder, or where the package
 * manager has put the libraries. Gives nothing when one of them is missing.
 */
export function configureNativeTuiAssetRoot(
  bundleDir: string,
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
): string | undefined {
  const chosen = env[ASSET_ROOT];
  if (chosen) return chosen;
  const keys = requiredNativeTuiAssetKeys(platform, arch, env);
  if (!keys) return undefined;
  const root = listFolders(bundleDir).find(folder =>
    keys.every(key => statSync(path.join(folder, key), { throwIfNoEntry: false })?.isFile()),
  );
  if (root) env[ASSET_ROOT] = root;
  return root;
}

/** The toolkit's variable. */
export const ASSET_ROOT = 'OTUI_ASSET_ROOT';

function listFolders(bundleDir: string): string[] {
  const folders = [path.join(bundleDir, 'vendor', 'nativeTui')];
  for (let folder = path.resolve(bundleDir); ; folder = path.dirname(folder)) {
    folders.push(path.join(folder, 'node_modules'));
    if (folder === path.dirname(folder)) return folders;
  }
}
