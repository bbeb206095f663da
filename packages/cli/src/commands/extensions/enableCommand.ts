/*
 * Switches an extension on or off in one scope, then prints the success line and after it the
 * manager's warnings. The scope arrives as typed and is resolved inside the callback, so a wrong
 * word fails the command before the manager changes anything.
 */
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import {
  resolveExtensionCommandScope,
  runExtensionsCommand,
  writeWarnings,
} from './commandManager.ts';

export async function enableExtension(name: string, scope: string | undefined): Promise<void> {
  await runExtensionsCommand(async manager => {
    const { warnings } = await manager.enableExtension(name, resolveExtensionCommandScope(scope));
    // Without a scope the manager is given `User`, which the message words as all scopes; a given
    // scope is repeated as it was typed.
    const where = scope === undefined ? 'in all scopes' : `for scope "${scope}"`;
    writeStdoutLine(`Extension "${name}" successfully enabled ${where}.`);
    writeWarnings(warnings);
  });
}

export async function disableExtension(name: string, scope: string | undefined): Promise<void> {
  await runExtensionsCommand(async manager => {
    const { warnings } = await manager.disableExtension(name, resolveExtensionCommandScope(scope));
    writeStdoutLine(`Extension "${name}" successfully disabled for scope "${scope ?? 'User'}".`);
    writeWarnings(warnings);
  });
}
