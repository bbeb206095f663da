/*
 * Updates one named extension, or the loaded ones in turn, and prints a line for each. The helper
 * update returns the line for a result and throws on a failure; the loop turns that into an error
 * line and goes on. Mistakes made before the loop, such as an unknown name, end the whole command
 * instead.
 */
import type { ExtensionManager } from '@tarn-code/core/extensions/extensionManager';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { createQuestions } from './askUser.ts';
import { runExtensionsCommand, writeWarnings } from './commandManager.ts';

export interface UpdateArguments {
  name: string | undefined;
  all: boolean;
  consent: boolean;
}

/** One line for each. A failure does not keep the others from being updated. */
export async function updateExtensions({ name, all, consent }: UpdateArguments): Promise<void> {
  await runExtensionsCommand(async manager => {
    if (!name && !all) throw new Error('Name an extension, or use --all.');
    // A name takes precedence over --all: with both given, only the named extension is updated.
    const chosen = name ? [manager.findExtension(name)] : manager.getLoadedExtensions();
    if (chosen.length === 0) return writeStdoutLine('No extensions installed.');
    for (const extension of chosen) {
      try {
        writeStdoutLine(await update(manager, extension, { consent, isOneOfMany: !name }));
      } catch (error) {
        writeStderrLine(sanitizeLine(`${extension.name}: ${getErrorMessage(error)}`));
        // Set instead of exiting, so the loop goes on and the process still ends with status 1
        // when a later extension succeeds.
        process.exitCode = 1;
      }
    }
  });
}

async function update(
  manager: ExtensionManager,
  extension: ExtensionRecord,
  { consent: hasConsent, isOneOfMany }: { consent: boolean; isOneOfMany: boolean },
): Promise<string> {
  // The old version is taken before the update, for the message at the end.
  const { name, version = '' } = extension;
  const result = await manager.updateExtension(extension, createQuestions({ hasConsent }));
  // With --all, a linked extension is no failure.
  if (result.state === 'not updatable' && !isOneOfMany) {
    // Caught by the loop in updateExtensions, which puts the extension's name in front.
    throw new Error('It can not be updated from where it came. Install it again instead.');
  }
  // The remaining states are no failures: they become a plain line and leave the exit status
  // alone.
  if (result.state !== 'updated') return `${name}: ${result.state}.`;
  writeWarnings(result.warnings);
  // The record is looked up again by name to get the version after the update, such as `1.0.0 →
  // 1.1.0`. A missing version leaves its side of the arrow empty.
  const newVersion = manager.findExtension(name).version ?? '';
  return `Extension "${name}" successfully updated: ${version} → ${newVersion}.`;
}
