// What the program reads by path beside its own files: skills, templates and help pages.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, posix } from 'node:path';
import { pathToFileURL } from 'node:url';
import { bundleScript } from './bundle.mjs';
import { projectRoot } from './freshness.mjs';
import { makeHelpIndex } from './helpIndex.mjs';

export const shippedFilesTable = 'packages/core/src/runtime/shippedFiles.ts';
const helpPages = 'docs/users';
const shippedHelpPages = 'skills/bundled/tc-helper/docs';

/** @returns {Promise<typeof import('../../packages/core/src/runtime/shippedFiles.ts')>} */
export async function loadShippedFilesTable() {
  return import(pathToFileURL(await bundleScript(shippedFilesTable)).href);
}

/**
 * Each file with its place below the folder of the program.
 *
 * @returns {Promise<{ source: string, name: string }[]>}
 */
export async function listShippedTexts() {
  const { shippedFolders } = await loadShippedFilesTable();
  const folders = Object.entries(shippedFolders).map(([name, source]) => ({
    name,
    source: posix.join(dirname(shippedFilesTable), source),
  }));
  return [...folders, { name: shippedHelpPages, source: helpPages }].flatMap(({ name, source }) =>
    readdirSync(join(projectRoot, source), { recursive: true, withFileTypes: true })
      .filter(entry => entry.isFile())
      .map(entry => join(entry.parentPath, entry.name))
      .map(path => path.slice(join(projectRoot, source).length + 1).replaceAll('\\', '/'))
      .sort()
      .map(file => ({ source: `${source}/${file}`, name: `${name}/${file}` })),
  );
}

/** @param {{ source: string, name: string }[]} texts */
export function readShippedTexts(texts) {
  const files = texts.map(({ source, name }) => ({
    name,
    contents: readFileSync(join(projectRoot, source)),
  }));
  const pages = new Map(
    files
      .filter(({ name }) => name.startsWith(`${shippedHelpPages}/`))
      .map(({ name, contents }) => [name.slice(shippedHelpPages.length + 1), String(contents)]),
  );
  const index = {
    name: `${shippedHelpPages}/index.md`,
    contents: Buffer.from(makeHelpIndex(pages)),
  };
  return [...files, index];
}
