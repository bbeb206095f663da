/** What the dialog does, as sentences for its status line. */
import type {
  CommittedChange,
  ExtensionManager,
} from '@tarn-code/core/extensions/extensionManager';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import type { InstallRequest } from '@tarn-code/core/extensions/install/installExtension';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../../i18n/translate.ts';
import type { DialogStatus } from '../parts/DialogFrame.tsx';

/**
 * The callbacks that answer an installation's questions. The source is left out because install
 * adds it for each entry, and an update works from the extension itself.
 */
type Questions = Omit<InstallRequest, 'source'>;

/** Where the user has limited the extension to one folder, that is where it is switched. */
export async function switchExtension(
  manager: ExtensionManager,
  extension: ExtensionRecord,
): Promise<DialogStatus> {
  // The state before the switch: it selects the call below and, turned round, the word in the
  // message, so an extension that was active is reported as disabled.
  const { name, isActive } = extension;
  const scope = manager.getExtensionScope(name) === 'user' ? 'User' : 'Workspace';
  const { warnings } = isActive
    ? await manager.disableExtension(name, scope)
    : await manager.enableExtension(name, scope);
  // The manager has returned, so the change is made; the warnings are reported as an error so that
  // they stand out.
  if (warnings.length > 0) {
    const text = t('"{{name}}" changed with warnings: {{detail}}', {
      name,
      detail: joinWarnings(warnings),
    });
    return { text, isError: true };
  }
  const state = isActive ? t('disabled') : t('enabled');
  return { text: t('"{{name}}" {{state}}.', { name, state }) };
}

/** On everywhere, or in this folder alone. */
export async function changeScope(
  manager: ExtensionManager,
  { id, name }: ExtensionRecord,
  scope: 'user' | 'workspace',
): Promise<DialogStatus> {
  const { workspaceDir: workspacePath } = manager.loadOptions;
  // The activation comes first and is not caught here: if it rejects, the preference below is left
  // as it was and the caller gets the error.
  const { warnings } = await manager.setExtensionActivationScope(
    id,
    scope === 'user' ? { scope } : { scope, workspacePath },
  );
  // A failure here becomes one more warning instead of a rejection, because the activation has
  // already been changed. Note the names: "workspace" is stored as "project" in this call.
  const preference = await manager
    .setExtensionScope(name, scope === 'user' ? 'user' : 'project')
    .then(
      () => [],
      error => [getErrorMessage(error)],
    );
  // Empty when neither step had anything to say, and that alone counts as success. Two warnings
  // "a" and "b" and a failed preference "c" give "a; b; c".
  const detail = [...warnings.map(({ error }) => error), ...preference].join('; ');
  if (detail) {
    const text = t('Set "{{name}}" scope with warnings: {{detail}}', { name, detail });
    return { text, isError: true };
  }
  return { text: t('Set "{{name}}" scope to {{scope}}.', { name, scope: getScopeLabel(scope) }) };
}

export function getScopeLabel(scope: 'user' | 'workspace'): string {
  return scope === 'user' ? t('All folders') : t('This folder');
}

export async function uninstall(
  manager: ExtensionManager,
  { name }: ExtensionRecord,
): Promise<DialogStatus> {
  const { warnings } = await manager.uninstallExtension(name);
  if (warnings.length > 0) return { text: joinWarnings(warnings), isError: true };
  return { text: t('"{{name}}" is uninstalled.', { name }) };
}

/** One after the other. What fails does not keep the others from coming. */
export async function install(
  manager: ExtensionManager,
  sources: readonly string[],
  questions: Questions,
): Promise<DialogStatus> {
  const installed: string[] = [];
  const failures: string[] = [];
  // Each installation is awaited before the next begins, so their questions do not mix and two of
  // them do not change the manager at once.
  for (const source of sources) {
    try {
      const { extension, warnings } = await manager.installExtension({ source, ...questions });
      installed.push(extension.name);
      // The extension is installed in spite of these, but they share the list with real failures,
      // so a warning alone also makes the status an error.
      failures.push(...warnings.map(({ error }) => error));
    } catch (error) {
      failures.push(getErrorMessage(error));
    }
  }
  if (failures.length > 0) return { text: failures.join('; '), isError: true };
  return { text: t('Installed: {{names}}', { names: installed.join(', ') }) };
}

export async function update(
  manager: ExtensionManager,
  extension: ExtensionRecord,
  questions: Questions,
): Promise<DialogStatus> {
  const result = await manager.updateExtension(extension, questions);
  const { name } = extension;
  // Being up to date is a normal outcome, so it is told apart from the remaining states, which are
  // reported as an error. Warnings are read only once the state is known to be "updated".
  if (result.state !== 'updated') {
    if (result.state === 'up to date') return { text: t('"{{name}}" is up to date.', { name }) };
    return {
      text: t('"{{name}}" can not be updated from where it came.', { name }),
      isError: true,
    };
  }
  if (result.warnings.length > 0) return { text: joinWarnings(result.warnings), isError: true };
  return { text: t('"{{name}}" is updated.', { name }) };
}

function joinWarnings(warnings: CommittedChange['warnings']): string {
  return warnings.map(({ error }) => error).join('; ');
}

/** "1 MCP · 2 Skills". */
export function componentSummary({ config, skills, commands, agents }: ExtensionRecord): string {
  // The texts are translated with their placeholder still in place, and the number is put in
  // below, only for the kinds that are kept.
  const counts = [
    [t('{{count}} MCP'), Object.keys(config.mcpServers ?? {}).length],
    [t('{{count}} Skills'), skills?.length ?? 0],
    [t('{{count}} Commands'), commands?.length ?? 0],
    [t('{{count}} Agents'), agents?.length ?? 0],
  ] as const;
  // Kinds with a count of 0 fall out. If all four do, the joined text is empty and "None" is shown
  // instead.
  const terms = counts.flatMap(([text, count]) =>
    count > 0 ? [text.replace('{{count}}', String(count))] : [],
  );
  return terms.join(' · ') || t('None');
}
