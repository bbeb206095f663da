/*
 * Prints the loaded extensions, either as text for people or as JSON for programs. Both forms take
 * their parts from getParts, so they agree on what an extension brings. The text form also names
 * the extensions that could not be loaded, on standard error.
 */
import type { ExtensionManager } from '@tarn-code/core/extensions/extensionManager';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { runExtensionsCommand } from './commandManager.ts';

export async function listExtensions(isForPrograms: boolean): Promise<void> {
  await runExtensionsCommand(async manager => {
    // Awaited before the records are described, because getParts reads the command names from
    // them.
    await manager.refreshCommandNames();
    const extensions = manager.getLoadedExtensions();
    // This branch returns before the notes and the sentence for an empty list, so a program gets
    // JSON alone: `[]` when nothing is loaded.
    if (isForPrograms) {
      const rows = extensions.map(extension => describeForPrograms(extension, manager));
      return writeStdoutLine(JSON.stringify(rows, null, 2));
    }
    // Comes before the check for an empty list, so a broken extension is named even when no other
    // is installed.
    for (const { name } of manager.getBrokenExtensions()) {
      const remedy = `"tarn extensions uninstall ${name}" removes it.`;
      writeStderrLine(makeVisibleLine(`"${name}" is installed, but can not be loaded. ${remedy}`));
    }
    if (extensions.length === 0) return writeStdoutLine('No extensions installed.');
    const texts = extensions.map(extension => describeExtension(extension, manager));
    writeStdoutLine(texts.join('\n\n'));
  });
}

function describeExtension(extension: ExtensionRecord, manager: ExtensionManager): string {
  const { name, version, isActive, installMetadata } = extension;
  const { source, type, pluginName, ref } = installMetadata ?? {};
  // A source `a/b` with the plugin `c` becomes `a/b:c`. Without a plugin name the filter leaves no
  // trailing colon, and without a source the extension's own path stands in.
  const from = [source ?? extension.path, pluginName].filter(Boolean).join(':');
  const parts = Object.entries(getParts(extension)).flatMap(([kind, names]) =>
    names.length > 0 ? [` ${LABELS[kind]}: ${names.join(', ')}`] : [],
  );
  // Each line is made visible before the join, so the line breaks between them are added
  // afterwards and stay real ones.
  return [
    `${isActive ? '✓' : '✗'} ${name}${version ? ` (${version})` : ''}`,
    ` Source: ${from}${type ? ` (Type: ${type})` : ''}${ref ? ` (Ref: ${ref})` : ''}`,
    ` Enabled (${manager.getActivationLabel(extension)}): ${isActive}`,
    ...parts,
  ]
    .map(makeVisibleLine)
    .join('\n');
}

/**
 * The keys must match those that getParts returns. A kind without a label here would be printed as
 * `undefined`.
 */
const LABELS: Readonly<Record<string, string>> = {
  contextFiles: 'Context files',
  mcpServers: 'Tool servers',
  commands: 'Commands',
  skills: 'Skills',
  agents: 'Agents',
  hooks: 'Hooks',
  settings: 'Settings',
};

/**
 * The order of the members is the order of the lines in the text list. Parts that are missing
 * become empty lists, which the text form leaves out and the JSON form keeps.
 */
function getParts(extension: ExtensionRecord) {
  const { config, hooks = {}, skills = [], commands = [], agents = [], contextFiles } = extension;
  return {
    contextFiles,
    mcpServers: Object.keys(config.mcpServers ?? {}),
    commands: commands.map(name => `/${name}`),
    skills: skills.map(({ name }) => name),
    agents: agents.map(({ name }) => name),
    hooks: Object.keys(hooks),
    settings: (config.settings ?? []).map(({ name }) => name),
  };
}

function describeForPrograms(extension: ExtensionRecord, manager: ExtensionManager) {
  const { id, name, version, isActive, path, installMetadata } = extension;
  const { source, type, ref, pluginName } = installMetadata ?? {};
  const scope = manager.getActivationLabel(extension);
  // JSON.stringify drops members that are undefined, so an extension without install metadata has
  // no source, type, ref or pluginName in its row.
  return {
    id,
    name,
    version,
    isActive,
    scope,
    path,
    source,
    type,
    ref,
    pluginName,
    ...getParts(extension),
  };
}
