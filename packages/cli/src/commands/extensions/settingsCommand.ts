/*
 * Lists the settings of one extension, and sets one of them for the user or for the current
 * folder. Values are read and written by the environment variable of a setting, in the install
 * folder or the workspace as the scope says. A new value is asked for at a terminal and read from
 * standard input otherwise; it is never an argument.
 */
import type { ExtensionManager } from '@tarn-code/core/extensions/extensionManager';
import { getScopedEnvContents, writeSetting } from '@tarn-code/core/extensions/extensionSettings';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { ask, isAtTerminal } from '../askAtTerminal.ts';
import { runExtensionsCommand } from './commandManager.ts';

/** Secrets are only said to be there. */
export async function listSettings(name: string): Promise<void> {
  await runExtensionsCommand(async manager => {
    const extension = manager.findExtension(name);
    const { settings = [] } = extension.config;
    if (settings.length === 0) return writeStdoutLine(`"${extension.name}" has no settings.`);
    const folder = manager.getInstallFolder(extension);
    const { workspaceDir: workspacePath } = manager.loadOptions;
    // Both scopes are read in full first, so that the loop can compare them for each setting.
    const ofUser = await getScopedEnvContents(folder, settings, { scope: 'user' });
    const place = { scope: 'workspace', workspacePath } as const;
    const ofWorkspace = await getScopedEnvContents(folder, settings, place);
    for (const { name: label, description, envVar, sensitive } of settings) {
      // The workspace wins: with `a` for the user and `b` for the workspace, the line shows `b (in
      // this folder)`. An empty string is a value too and does not fall back to the user's.
      const value = ofWorkspace[envVar] ?? ofUser[envVar];
      // The check for undefined comes first, so a sensitive setting without a value still says
      // `(not set)`.
      const shown = value === undefined ? '(not set)' : sensitive ? '(set)' : value;
      const scope = Object.hasOwn(ofWorkspace, envVar) ? ' (in this folder)' : '';
      writeStdoutLine(makeVisibleLine(`${label}: ${shown}${scope}`));
      if (description) writeStdoutLine(makeVisibleLine(`  ${description}`));
    }
  });
}

export async function setSetting(
  name: string,
  settingName: string,
  scope: 'user' | 'workspace',
): Promise<void> {
  await runExtensionsCommand(async manager => {
    const extension = manager.findExtension(name);
    // The setting is looked up before a value is asked for, so a wrong name fails before the user
    // has typed anything.
    const setting = findSetting(manager, name, settingName);
    const value = isAtTerminal()
      ? await ask(`${makeVisibleLine(setting.name)}: `, setting.sensitive)
      : await readInput();
    // Only undefined means that no value was given. Throwing here keeps writeSetting from being
    // reached.
    if (value === undefined) throw new Error('Nothing was changed.');
    const { workspaceDir: workspacePath } = manager.loadOptions;
    const place = scope === 'user' ? ({ scope } as const) : { scope, workspacePath };
    await writeSetting(manager.getInstallFolder(extension), setting, value, place);
    writeStdoutLine(`"${setting.name}" is set.`);
  });
}

/**
 * Finds a setting by its name or its environment variable, without regard to case. If several
 * match, the first in the extension's config is taken; if none does, the error lists the names
 * there are.
 */
function findSetting(manager: ExtensionManager, name: string, settingName: string) {
  const { settings = [] } = manager.findExtension(name).config;
  const wanted = settingName.toLowerCase();
  const found = settings.find(
    setting => setting.name.toLowerCase() === wanted || setting.envVar.toLowerCase() === wanted,
  );
  if (found) return found;
  const names = settings.map(setting => `"${setting.name}"`).join(', ');
  throw new Error(`"${name}" has no setting "${settingName}". It has: ${names || 'none'}.`);
}

/** From a program: the first line, so that the value stands in no list of processes. */
async function readInput(): Promise<string | undefined> {
  let text = '';
  // Reads to the end of the input before cutting, so the program that writes it has to close its
  // side.
  for await (const chunk of process.stdin) text += chunk;
  // The `s` flag lets the dot cross line breaks, so `abc\r\ndef\n` becomes `abc`. A lone line
  // break gives an empty string, which is a value, while no input at all gives undefined.
  return text === '' ? undefined : text.replace(/\r?\n.*$/s, '');
}
