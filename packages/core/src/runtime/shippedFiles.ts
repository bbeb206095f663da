import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';

/**
 * Files that are loaded by path and so can't be part of the bundle: the build copies each one from
 * the named package to the program's own files.
 */
export const shippedFiles = {
  'web-tree-sitter.wasm': 'web-tree-sitter/web-tree-sitter.wasm',
  'tree-sitter-bash.wasm': 'tree-sitter-bash/tree-sitter-bash.wasm',
} as const;

export type ShippedFile = keyof typeof shippedFiles;

/** The file beside the running program or, when it runs from the sources, in its package. */
export function shippedFilePath(name: ShippedFile): string {
  const besideProgram = fileURLToPath(new URL(name, import.meta.url));
  if (existsSync(besideProgram)) return besideProgram;
  return createRequire(import.meta.url).resolve(shippedFiles[name]);
}

/** Folders that are read at run time, beside this file and beside the running program. */
export const shippedFolders = {
  'skills/bundled': '../skills/bundled',
  'extensions/examples': '../../../cli/src/commands/extensions/examples',
} as const;

export type ShippedFolder = keyof typeof shippedFolders;

export function shippedFolderPath(name: ShippedFolder): string {
  const besideProgram = fileURLToPath(new URL(name, import.meta.url));
  if (existsSync(besideProgram)) return besideProgram;
  return fileURLToPath(new URL(shippedFolders[name], import.meta.url));
}
