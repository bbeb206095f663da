/*
 * Installs an extension from a source or links a folder, both through the same manager call. A
 * link differs by isLink and takes no ref. The answer to the consent question can be given in
 * advance and travels with the request.
 */
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { createQuestions } from './askUser.ts';
import { runExtensionsCommand, writeWarnings } from './commandManager.ts';

export interface InstallArguments {
  source: string;
  ref?: string | undefined;
  consent: boolean;
}

export async function installExtension({ source, ref, consent }: InstallArguments): Promise<void> {
  await runExtensionsCommand(async manager => {
    // The spread puts what createQuestions returns beside source and ref, so the manager gets the
    // request and the means to ask in one object.
    const { extension, warnings } = await manager.installExtension({
      source,
      ref,
      ...createQuestions({ hasConsent: consent }),
    });
    // The name comes from the installed record, since the source typed may be an address or a
    // folder.
    writeStdoutLine(`Extension "${extension.name}" installed successfully and enabled.`);
    writeWarnings(warnings);
  });
}

/** The folder stays where it is, and each change in it counts at the next start. */
export async function linkExtension(path: string, consent: boolean): Promise<void> {
  await runExtensionsCommand(async manager => {
    const { extension, warnings } = await manager.installExtension({
      source: path,
      isLink: true,
      ...createQuestions({ hasConsent: consent }),
    });
    writeStdoutLine(`Extension "${extension.name}" linked successfully and enabled.`);
    writeWarnings(warnings);
  });
}
