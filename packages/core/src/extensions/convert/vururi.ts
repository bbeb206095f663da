/*
 * Reduces a Vururi manifest to five known members and rewrites the extension's TOML commands as
 * Markdown in place. The manifest is checked first, so one that is refused leaves the command
 * files untouched. A command that fails is logged and doesn't stop the others.
 */
import { existsSync } from 'node:fs';
import { readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { stringify } from 'yaml';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';
import { findCommandFiles } from '../commandFiles.ts';

export const VURURI_MANIFEST = 'vururi-extension.json';

/** Gives the manifest of the extension, and turns its commands into Markdown files. */
export async function convertVururiExtension(folder: string): Promise<Record<string, unknown>> {
  const path = join(folder, VURURI_MANIFEST);
  // Both sides are resolved, so an extension folder that is itself reached through a symlink still
  // matches. A missing manifest already fails here, in `realpath`.
  if (!isWithinRoot(await realpath(path), await realpath(folder))) {
    throw new Error(
      `Vururi extension config at ${path} resolves through a symlink outside the extension`,
    );
  }
  const manifest: unknown = JSON.parse(await readFile(path, 'utf8'));
  // JSON that is no record counts as empty and ends in the error about name and version.
  const members = isRecord(manifest) ? manifest : {};
  if (!members['name'] || !members['version']) {
    throw new Error('Vururi extension config must have name and version fields');
  }
  await convertCommandsDirectory(join(folder, 'commands'));
  return Object.fromEntries(
    ['name', 'version', 'mcpServers', 'contextFileName', 'settings']
      .filter(member => members[member] !== undefined)
      .map(member => [member, members[member]]),
  );
}

/** A file that can't be converted stays, and is told about when somebody calls it. */
async function convertCommandsDirectory(folder: string): Promise<void> {
  if (!existsSync(folder)) return;
  for (const { path } of await findCommandFiles(folder, folder)) {
    if (!path.endsWith('.toml')) continue;
    try {
      const text = await convertTomlToMarkdown(await readFile(path, 'utf8'));
      // Written before the TOML file is removed: if writing fails, the original is still there.
      await writeFile(path.replace(/\.toml$/, '.md'), text);
      await rm(path);
    } catch (error) {
      log.warn(`Warning: Failed to convert command file ${path}: ${getErrorMessage(error)}`);
    }
  }
}

export async function convertTomlToMarkdown(tomlText: string): Promise<string> {
  const { parse } = await import('smol-toml');
  let value: Record<string, unknown>;
  try {
    value = parse(tomlText);
  } catch (error) {
    throw new Error(`Failed to parse TOML: ${getErrorMessage(error)}`);
  }
  const { prompt, description } = value;
  if (typeof prompt !== 'string') throw new Error('TOML must contain a "prompt" field');
  // Without a usable description there is no header at all, only the prompt.
  if (typeof description !== 'string' || !description) return `${prompt}\n`;
  // Width 0 turns off folding of long lines, and the trim drops the final newline of `stringify`,
  // so that the closing dashes follow directly. Description `Greets` gives the header
  // `description: Greets`.
  const header = stringify({ description }, { lineWidth: 0 }).trimEnd();
  return `---\n${header}\n---\n\n${prompt}\n`;
}

const log = createDebugLogger('EXTENSIONS');
