/** Lets a running session follow what people write into files. A run for one prompt has no use for it. */
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { onProjectChanged } from '@tarn-code/core/sessions/lifecycle/projectChanges';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { setLoaderKeyReporter } from '../environment/environment.ts';
import type { CliArgs } from '../options/parseArguments.ts';
import type { LoadedSettings } from '../settings/settings.ts';
import { ExtensionFileWatcher } from './extensionFileWatcher.ts';
import { type LspConfigChangeEvent, LspConfigWatcher } from './lspConfigWatcher.ts';
import { applySettingsChange } from './settingsActions.ts';
import { SettingsWatcher } from './settingsWatcher.ts';
import { watchCommandFiles } from './watchCommandFiles.ts';

export interface WatchedSession {
  config: Config;
  settings: LoadedSettings;
  args: Pick<CliArgs, 'allowTools' | 'excludeTools'>;
}

/** What a front end does about changes. A program that drives the session needs only the first. */
export interface WatcherFrontEnd {
  /** Shows the user a text. */
  notify(kind: 'info' | 'warning', text: string): void;
  /** The list of commands has to be made again. */
  reloadCommands?(): Promise<void>;
  /** Other models can be chosen. */
  showModels?(): Promise<void>;
  /** Colours, texts or layout have changed. */
  redraw?(): void;
  /** Commands, skills or agents of extensions have changed. */
  refreshExtensionContent?(): void;
  /** The session works in another project, whose servers may wait for a yes. Left out: it is told. */
  askAboutServers?(): void;
}

/** Settles when changes are noticed from now on. All of it ends with the session. */
export async function startWatchers(
  session: WatchedSession,
  frontEnd: WatcherFrontEnd,
): Promise<void> {
  const { config, settings } = session;
  setLoaderKeyReporter((source, keys) =>
    frontEnd.notify(
      'warning',
      t('{{source}} may not set {{names}}: these variables change which code programs load.', {
        source,
        names: keys.join(', '),
      }),
    ),
  );
  config.addOwnedResource({
    name: 'warnings about the environment',
    release: () => setLoaderKeyReporter(undefined),
  });
  const settingsWatcher = new SettingsWatcher(settings, (path, message) =>
    frontEnd.notify(
      'warning',
      `${path} can't be read, so what it said before still counts: ${message}`,
    ),
  );
  let folder = config.getTargetDir();
  const stopFollowing = onProjectChanged(config, async from => {
    folder = config.getTargetDir();
    settingsWatcher.stopWatching();
    try {
      const { enterProject } = await import('./enterProject.ts');
      await enterProject(session, frontEnd, from);
    } finally {
      await settingsWatcher.startWatching();
    }
  });
  settingsWatcher.addChangeListener(events =>
    applySettingsChange({ ...session, folder }, frontEnd, events),
  );
  config.addOwnedResource({
    name: 'settings watcher',
    release: () => {
      stopFollowing();
      settingsWatcher.stopWatching();
    },
  });
  config.afterStart(() => watchExtensions(config, frontEnd));
  config.afterStart(() => void watchSkills(config, frontEnd));
  config.afterStart(() => {
    const release = watchCommandFiles(config, () => void frontEnd.reloadCommands?.());
    config.addOwnedResource({ name: 'command file watcher', release });
  });
  await Promise.all([settingsWatcher.startWatching(), watchLspConfig(config, frontEnd)]);
}

async function watchLspConfig(config: Config, frontEnd: WatcherFrontEnd): Promise<void> {
  if (!config.isLspEnabled()) return;
  let folder = config.getTargetDir();
  let watcher = new LspConfigWatcher(folder);
  const start = () => watcher.startWatching(event => takeOverLspConfig(config, frontEnd, event));
  const stopFollowing = config.getWorkspaceContext().onDirectoriesChanged(async () => {
    if (config.getTargetDir() === folder) return;
    folder = config.getTargetDir();
    const last = watcher;
    watcher = new LspConfigWatcher(folder);
    await Promise.all([last.stopWatching(), start()]);
  });
  config.addOwnedResource({
    name: 'LSP config watcher',
    release: () => {
      stopFollowing();
      return watcher.stopWatching();
    },
  });
  await start();
}

async function takeOverLspConfig(
  config: Config,
  frontEnd: WatcherFrontEnd,
  { changeType, error }: LspConfigChangeEvent,
): Promise<void> {
  if (changeType === 'invalid') {
    frontEnd.notify('warning', error ?? '');
    return;
  }
  try {
    await config.reinitializeLsp();
  } catch (failure) {
    frontEnd.notify('warning', getErrorMessage(failure));
    throw failure;
  }
}

function watchExtensions(config: Config, frontEnd: WatcherFrontEnd): void {
  if (!config.getExtensionManager()) return;
  const refreshState = config.getExtensionRefreshState();
  const watcher = new ExtensionFileWatcher(config, undefined, refreshState);
  const stopListening = refreshState.onChange(({ kind }) => {
    if (kind === 'reloaded') return;
    if (kind === 'stale') {
      frontEnd.notify(
        'info',
        t('Extensions have changed. Run /reload to use their new servers and hooks, too.'),
      );
    }
    // Old texts would name files of the new version, or files that are gone.
    frontEnd.refreshExtensionContent?.();
  });
  config.addOwnedResource({
    name: 'extension watcher',
    release: () => {
      stopListening();
      watcher.stopWatching();
    },
  });
  watcher.startWatching().catch(error => logger.warn('The extensions are not watched:', error));
}

/** The list of commands was made before the session could tell its skills, so it is made anew in any case. */
async function watchSkills(config: Config, frontEnd: WatcherFrontEnd): Promise<void> {
  const skills = config.getSkillManager();
  if (!skills) return;
  await skills.startWatching().catch(error => logger.warn('The skills are not watched:', error));
  // Only now: the start reads them more than once, and would tell of each time.
  skills.addChangeListener(({ reloadsCommands }) => {
    if (reloadsCommands) void frontEnd.reloadCommands?.();
  });
  await frontEnd.reloadCommands?.();
}

const logger = createDebugLogger('WATCHERS');
