/** Brings the extensions of a running session up to date with what lies on the disk. */
import type { Config } from '@tarn-code/core/config/config';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { t } from '../../i18n/translate.ts';

export interface ReloadOptions {
  config: Config;
  /**
   * Without it, the step that reloads commands is left out and nothing fails.
   */
  reloadCommands?: () => Promise<void>;
}

export interface ReloadSummary {
  extensionCount: number;
  commandCount: number;
  skillCount: number;
  agentCount: number;
  hookCount: number;
  mcpServerCount: number;
  lspServerCount: number;
}

/** Everything, connections included. What ran before a failure stays done. */
export async function reloadPluginsRuntime({
  config,
  reloadCommands,
}: ReloadOptions): Promise<ReloadSummary> {
  const manager = config.getExtensionManager();
  // A missing manager is reported in the same way as safe mode.
  if (config.isSafeMode() || !manager) {
    throw new Error(t('Extension reload is disabled in safe mode.'));
  }
  // The steps run one after another, and a rejection stops those that follow. The summary is taken
  // last so that it counts the refreshed extensions.
  await manager.refreshCache();
  await manager.refreshCommandNames();
  await manager.refreshTools();
  await reloadCommands?.();
  return summarizeExtensions(config.getActiveExtensions());
}

/** What can be read at any time: commands, skills and agents. Fails with all that went wrong. */
export async function refreshExtensionContentRuntime({
  config,
  reloadCommands,
}: ReloadOptions): Promise<void> {
  // Safe mode is a silent no-op here, whereas reloadPluginsRuntime throws.
  if (config.isSafeMode()) return;
  const failures: unknown[] = [];
  // Failures are gathered instead of thrown, so that one broken part doesn't keep the others from
  // being refreshed.
  const note = (error: unknown, step: string) => {
    log.warn(`refreshExtensionContentRuntime: ${step} failed:`, error);
    failures.push(error);
  };
  // Awaited before the other refreshes start. Its failure is only noted, and they run all the
  // same.
  await config
    .getExtensionManager()
    ?.refreshCache()
    .catch(error => note(error, 'refreshCache'));
  // These three run side by side. A manager or callback that isn't there yields undefined, which
  // allSettled counts as fulfilled.
  const results = await Promise.allSettled([
    config.getSkillManager()?.refreshCache(),
    config.getSubagentManager()?.listSubagents({ force: true }),
    reloadCommands?.(),
  ]);
  for (const it of results) if (it.status === 'rejected') note(it.reason, 'a refresh leg');
  // Thrown only after every step has settled, with the messages joined by `; `.
  if (failures.length > 0) throw new Error(failures.map(getErrorMessage).join('; '));
}

/**
 * Absent lists count as zero. An lspServers value that is a record counts its keys; another
 * defined value, such as a string, counts as 1, since it isn't opened here.
 */
export function summarizeExtensions(extensions: readonly ExtensionRecord[]): ReloadSummary {
  const sum = (count: (extension: ExtensionRecord) => number) =>
    extensions.reduce((total, extension) => total + count(extension), 0);
  return {
    extensionCount: extensions.length,
    commandCount: sum(({ commands = [] }) => commands.length),
    skillCount: sum(({ skills = [] }) => skills.length),
    agentCount: sum(({ agents = [] }) => agents.length),
    hookCount: sum(({ hooks = {} }) => Object.values(hooks).flatMap(readHooks).length),
    mcpServerCount: sum(({ config }) => Object.keys(config.mcpServers ?? {}).length),
    lspServerCount: sum(({ config: { lspServers } }) =>
      isRecord(lspServers) ? Object.keys(lspServers).length : Number(lspServers !== undefined),
    ),
  };
}

/**
 * Takes the definitions for one event, either a single one or an array, and gives their inner
 * hooks. `[{ hooks: [a, b] }, { hooks: [c] }]` gives three; an entry without a hooks array adds
 * none.
 */
function readHooks(definitions: unknown): unknown[] {
  return [definitions].flat().flatMap(definition => {
    const hooks = isRecord(definition) ? definition['hooks'] : undefined;
    return Array.isArray(hooks) ? hooks : [];
  });
}

export function formatReloadPluginsSummary(summary: ReloadSummary): string {
  const terms = [
    [summary.extensionCount, t('{{count}} extension'), t('{{count}} extensions')],
    [summary.commandCount, t('{{count}} command'), t('{{count}} commands')],
    [summary.skillCount, t('{{count}} skill'), t('{{count}} skills')],
    [summary.agentCount, t('{{count}} agent'), t('{{count}} agents')],
    [summary.hookCount, t('{{count}} hook'), t('{{count}} hooks')],
    [
      summary.mcpServerCount,
      t('{{count}} extension MCP server'),
      t('{{count}} extension MCP servers'),
    ],
    [
      summary.lspServerCount,
      t('{{count}} extension LSP server'),
      t('{{count}} extension LSP servers'),
    ],
  ] as const;
  // Only exactly 1 takes the singular, so zero reads `0 hooks`. The number is put in after
  // translation, which is why the translated terms must keep the `{{count}}` placeholder.
  return terms
    .map(([count, one, many]) => (count === 1 ? one : many).replace('{{count}}', String(count)))
    .join(' · ');
}

const log = createDebugLogger('EXTENSIONS');
