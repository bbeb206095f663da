/*
 * Creates the folder of a new extension, either with a minimal manifest or as a copy of a shipped
 * template. The target is checked before anything is written, and the manifest is named after the
 * folder in both cases. It needs no extension manager and so reports its failures through
 * failCommand itself.
 */
import { cp, readdir } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { MANIFEST_FILE } from '@tarn-code/core/extensions/manifest';
import { shippedFolderPath } from '@tarn-code/core/runtime/shippedFiles';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteJSON } from '@tarn-code/core/utils/files/atomicWrite';
import { makeFolder } from '@tarn-code/core/utils/files/makeFolder';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { failCommand } from '../mcp/settingsServers.ts';

/** Makes the folder of a new extension. What is there already stays untouched. */
export async function createExtension(path: string, template: string | undefined): Promise<void> {
  try {
    const folder = resolve(path);
    // Taken from the resolved path, so that `.` gives the name of the current folder instead of a
    // dot.
    const name = basename(folder);
    // A folder that does not exist counts as empty. Other failures, such as a path that is a file,
    // are thrown on and end the command.
    const content = await readdir(folder).catch(error => {
      if (hasErrorCode(error, 'ENOENT')) return [];
      throw error;
    });
    if (content.length > 0) throw new Error(`There is something in ${path} already.`);
    const manifest = join(folder, MANIFEST_FILE);
    await makeFolder(folder);
    if (template === undefined) {
      await atomicWriteJSON(manifest, { name, version: '1.0.0' });
      writeStdoutLine(`Successfully created new extension at ${path}.`);
    } else {
      // Copies what is inside the template straight into the folder, with its manifest, which is
      // why that is read only afterwards.
      await cp(join(shippedFolderPath('extensions/examples'), template), folder, {
        recursive: true,
      });
      // Else all that begin with the template would be one extension.
      const members = parseJson(readRegularText(manifest));
      // The name stands after the spread and so replaces the template's own, while the other
      // members are kept. A manifest that is no object stays as copied.
      if (isRecord(members)) await atomicWriteJSON(manifest, { ...members, name });
      writeStdoutLine(`Successfully created new extension from template "${template}" at ${path}.`);
    }
    writeStdoutLine(`You can install this using "tarn extensions link ${path}" to test it out.`);
  } catch (error) {
    failCommand(error);
  }
}

/** The templates that come with the program. */
export async function getBoilerplateChoices(): Promise<string[]> {
  // A folder that can not be read gives an empty list. The extensions command asks for this list
  // while it is being built, so an error here would stop its other subcommands as well.
  const entries = await readdir(shippedFolderPath('extensions/examples'), {
    withFileTypes: true,
  }).catch(() => []);
  return entries.filter(entry => entry.isDirectory()).map(({ name }) => name);
}
