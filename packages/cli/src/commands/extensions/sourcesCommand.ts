/*
 * Adds, removes, lists and rereads marketplaces, the sources that offer extensions. The functions
 * share the helper run, which passes them the extensions folder of the store and turns a thrown
 * error into a failed command. No extension manager is built, so neither settings nor session
 * configuration is loaded here.
 */
import {
  addSource,
  getSources,
  loadSource,
  markSourceUpdated,
  removeSource,
} from '@tarn-code/core/extensions/sources/marketplace';
import { getStorePaths } from '@tarn-code/core/extensions/store/storePaths';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { failCommand } from '../mcp/settingsServers.ts';

export function addMarketplace(source: string): Promise<void> {
  return run(async folder => {
    const { name } = await addSource(folder, source);
    writeStdoutLine(makeVisibleLine(`Added marketplace "${name}".`));
  });
}

export function removeMarketplace(name: string): Promise<void> {
  return run(async folder => {
    // removeSource tells by its result whether there was such a marketplace. Without this check a
    // mistyped name would be reported as removed.
    if (!(await removeSource(folder, name))) throw new Error(`Marketplace "${name}" not found.`);
    writeStdoutLine(`Removed marketplace "${name}".`);
  });
}

export function listMarketplaces(): Promise<void> {
  return run(async folder => {
    const sources = await getSources(folder);
    if (sources.length === 0) return writeStdoutLine('No marketplace sources added yet.');
    // A marketplace that has not been updated since it was added shows the day it was added.
    const texts = sources.map(({ name, source, type, addedAt, lastUpdatedAt = addedAt }) =>
      [name, ` Source: ${source} (Type: ${type})`, ` Last updated: ${lastUpdatedAt}`]
        .map(makeVisibleLine)
        .join('\n'),
    );
    writeStdoutLine(texts.join('\n\n'));
  });
}

export function updateMarketplace(name: string): Promise<void> {
  return run(async folder => {
    // The name must match exactly, case included.
    const entry = (await getSources(folder)).find(source => source.name === name);
    if (!entry) throw new Error(`Marketplace "${name}" not found.`);
    // The source is loaded before it is marked, so one that can not be loaded keeps its old update
    // time.
    const config = await loadSource(entry.source);
    if (!config) throw new Error('Could not load this marketplace.');
    await markSourceUpdated(folder, name);
    writeStdoutLine(`Updated marketplace "${name}".`);
    writeStdoutLine(`${config.plugins.length} available extensions`);
  });
}

async function run(work: (extensionsDir: string) => Promise<void>): Promise<void> {
  try {
    // The store paths are worked out inside the try, so that a failure there is reported like one
    // of the work.
    await work(getStorePaths().extensionsDir);
  } catch (error) {
    failCommand(error);
  }
}
