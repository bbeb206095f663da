/*
 * Turns a plug-in folder with a Vellic manifest into one plain config object. The manifest is read
 * once and handed to the package builder, whose result is then overlaid with the display name and
 * the context files found on disk.
 */
import { stat } from 'node:fs/promises';
import { relative } from 'node:path';
import { resolvePluginRelativeFile } from './pluginFiles.ts';
import { buildPluginPackage, readPluginManifest } from './pluginPackage.ts';

export const VELLIC_MANIFEST = '.vellic-plugin/plugin.json';

export async function convertVellicPlugin(folder: string): Promise<Record<string, unknown>> {
  const manifest = await readPluginManifest(folder, VELLIC_MANIFEST);
  const config = await buildPluginPackage(folder, { product: 'Vellic', manifest });
  const { displayName } = manifest;
  const contextFileName = await resolveContextFiles(folder, manifest['contextFileName']);
  return {
    ...config,
    ...(displayName !== undefined && { displayName }),
    ...(contextFileName && { contextFileName }),
  };
}

/** Nothing when there are none: then the usual file counts, if it comes later. */
async function resolveContextFiles(
  folder: string,
  configured: unknown,
): Promise<string[] | undefined> {
  const files: string[] = [];
  const add = async (name: unknown, isFirst = false) => {
    const path = typeof name === 'string' && resolvePluginRelativeFile(folder, name);
    // A name that isn't text or doesn't lead to an existing file is skipped without an error.
    if (!path || !(await stat(path).catch(() => undefined))?.isFile()) return;
    const shown = relative(folder, path);
    if (!shown || files.includes(shown)) return;
    if (isFirst) files.unshift(shown);
    else files.push(shown);
  };
  for (const name of [configured ?? [], 'system-prompt.md'].flat()) await add(name);
  if (files.length === 0) return undefined;
  // It goes in front, but alone it doesn't count, as the return above comes first. With `a.md`
  // configured and all three present: `TARN.md`, `a.md`, `system-prompt.md`.
  await add('TARN.md', true);
  return files;
}
