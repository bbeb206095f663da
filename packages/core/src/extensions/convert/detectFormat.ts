/** Which kinds of packages can be installed, and how each becomes an extension. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { MANIFEST_FILE, parseManifest, type RawManifest, readManifest } from '../manifest.ts';
import {
  AGENT_PLUGIN_MANIFEST,
  convertAgentPlugin,
  getAgentPluginSchemaStatus,
} from './agentPlugins.ts';
import { buildPluginPackage, type PluginSource, readPluginManifest } from './pluginPackage.ts';
import { convertVellicPlugin, VELLIC_MANIFEST } from './vellic.ts';
import { convertVururiExtension, VURURI_MANIFEST } from './vururi.ts';

export const CLAUDE_MANIFEST = '.claude-plugin/plugin.json';

export const SUPPORTED_MANIFESTS: readonly string[] = [
  MANIFEST_FILE,
  AGENT_PLUGIN_MANIFEST,
  CLAUDE_MANIFEST,
  VELLIC_MANIFEST,
  VURURI_MANIFEST,
];

export interface ConvertedPackage {
  /**
   * What was written to `tarn-extension.json`, or read from it if it was already there.
   */
  manifest: RawManifest;
  /** The format that it was written for, when it is another one. */
  originSource?: string;
}

/** Turns a copy of the package into an extension. `listed` is what a marketplace says of it. */
export async function convertPackage(
  folder: string,
  listed?: Record<string, unknown>,
): Promise<ConvertedPackage> {
  // Our own manifest wins over the others. A folder that was converted before also ends here, and
  // then has no `originSource`.
  if (existsSync(join(folder, MANIFEST_FILE))) return { manifest: readManifest(folder) };
  const found = await convert(folder, listed);
  const manifest = parseManifest(found.config);
  // Comes last: if a step before it throws, no manifest is left behind that would make the next
  // call take a half-converted folder for a finished one.
  await atomicWriteJSON(join(folder, MANIFEST_FILE), manifest, { noFollow: true });
  return { manifest, originSource: found.originSource };
}

/** Whether the folder holds something that can be installed. */
export function assertPackage(folder: string): void {
  // Looks only at whether a file is there. A broken manifest passes here and fails in
  // `convertPackage`.
  if (!SUPPORTED_MANIFESTS.some(name => existsSync(join(folder, name)))) {
    throw new Error(`This is no extension. ${EXPECTED}`);
  }
}

async function convert(
  folder: string,
  listed: Record<string, unknown> | undefined,
): Promise<{ config: Record<string, unknown>; originSource: string }> {
  const status = await getAgentPluginSchemaStatus(folder);
  if (status === 'unsupported') {
    throw new Error(`This version of the Agent Plugins format is not supported. ${EXPECTED}`);
  }
  if (status === 'supported') {
    return { config: await convertAgentPlugin(folder), originSource: 'AgentPlugins' };
  }
  // An entry from a marketplace is enough: with `listed`, a folder without a Claude manifest is
  // still treated as a Claude plug-in, before the Vellic manifest is looked for.
  if (existsSync(join(folder, CLAUDE_MANIFEST)) || listed) {
    const own = existsSync(join(folder, CLAUDE_MANIFEST))
      ? await readPluginManifest(folder, CLAUDE_MANIFEST)
      : undefined;
    // Without a manifest of its own, the entry decides which parts belong to the plug-in, and
    // `placeParts` replaces the usual folders instead of adding to them. With one, its members
    // win: `{ name: 'a', version: '1' }` listed and `{ name: 'b' }` own give `b` in version `1`.
    const isCompleteList = own === undefined;
    const source: PluginSource = {
      product: 'Claude',
      manifest: { ...listed, ...own },
      isCompleteList,
    };
    return { config: await buildPluginPackage(folder, source), originSource: 'Claude' };
  }
  if (existsSync(join(folder, VELLIC_MANIFEST))) {
    return { config: await convertVellicPlugin(folder), originSource: 'Vellic' };
  }
  // The last format is not checked for, so a folder without any known manifest gets here too.
  return { config: await convertVururiExtension(folder), originSource: 'Vururi' };
}

const EXPECTED = `Expected one of: ${SUPPORTED_MANIFESTS.join(', ')}.`;
