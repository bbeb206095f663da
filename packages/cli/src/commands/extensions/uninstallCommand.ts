/*
 * Uninstalls an extension by name; the success line is printed only after the manager has
 * finished, and its warnings follow.
 */
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { runExtensionsCommand, writeWarnings } from './commandManager.ts';

export async function uninstallExtension(name: string): Promise<void> {
  await runExtensionsCommand(async manager => {
    const { warnings } = await manager.uninstallExtension(name);
    writeStdoutLine(`Extension "${name}" successfully uninstalled.`);
    writeWarnings(warnings);
  });
}
