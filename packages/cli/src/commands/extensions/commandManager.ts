/*
 * Builds the extension manager that the extension commands work with, and wraps their work so that
 * a thrown error ends as a failed command. A command passes a callback to runExtensionsCommand,
 * which loads settings, language and session configuration in that order, fills the manager's
 * cache and only then calls it. Scope words and warnings are handled here too, so that the
 * commands treat them alike.
 */
import { ExtensionManager } from '@tarn-code/core/extensions/extensionManager';
import type { ExtensionWarning } from '@tarn-code/core/extensions/extensionRecord';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { loadCliConfig } from '../../config/cliConfig.ts';
import { setLanguageAsync } from '../../i18n/setLanguage.ts';
import { getCurrentLanguage } from '../../i18n/translate.ts';
import { loadCommandSettings } from '../commandSettings.ts';
import { failCommand } from '../mcp/settingsServers.ts';

/** Knows the extensions as a session in this folder would. Nothing of a session is started. */
export async function getExtensionManager(): Promise<ExtensionManager> {
  const settings = loadCommandSettings();
  // The language must be set before the manager is built, because getCurrentLanguage is read once
  // below and its result is handed over as the locale.
  await setLanguageAsync(settings.merged.general?.language);
  const session = await loadCliConfig(settings, {});
  const manager = new ExtensionManager({
    getWorkspaceDir: () => session.getTargetDir(),
    locale: getCurrentLanguage(),
    session,
  });
  await manager.refreshCache();
  return manager;
}

/** A failure is one plain sentence and status 1. */
export async function runExtensionsCommand(
  work: (manager: ExtensionManager) => Promise<unknown>,
): Promise<void> {
  try {
    // The manager is built inside the try, so a failure while loading settings is reported in the
    // same way as one in the work itself.
    await work(await getExtensionManager());
  } catch (error) {
    failCommand(error);
  }
}

export function writeWarnings(warnings: readonly ExtensionWarning[]): void {
  for (const { code, error } of warnings) writeStderrLine(sanitizeLine(`${code}: ${error}`));
}

/** Such as `user` or `Workspace`. */
export function resolveExtensionCommandScope(scope: string | undefined): 'User' | 'Workspace' {
  if (scope === undefined) return 'User';
  // Case does not matter: `workspace` finds `Workspace`, and the spelling in SCOPES is what
  // callers get back.
  const found = SCOPES.find(each => each.toLowerCase() === scope.toLowerCase());
  if (found) return found;
  throw new Error(`Invalid scope: ${scope}. Please use one of ${SCOPES.join(', ')}.`);
}

const SCOPES = ['User', 'Workspace'] as const;
