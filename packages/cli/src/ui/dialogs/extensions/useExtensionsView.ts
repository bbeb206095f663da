/*
 * Gathers the state of the extensions dialog and runs its background work: reading the installed
 * items, discovering marketplace offers and checking for updates. All three start when the dialog
 * mounts; user actions go through run, which admits one at a time, shows its status and then
 * refreshes the lists. One abort controller and one queue of requests live as long as the dialog,
 * and the cleanup ends both. Offers are also remembered outside the hook for each manager, so
 * opening the dialog again need not read the marketplaces anew.
 */
import type { ExtensionManager } from '@tarn-code/core/extensions/extensionManager';
import type { DiscoveredPlugin } from '@tarn-code/core/extensions/sources/discoveredPlugin';
import {
  addSource,
  discoverPlugins,
  type FoundPlugins,
  getSources,
  type MarketplaceSource,
  removeSource,
} from '@tarn-code/core/extensions/sources/marketplace';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { useCallback, useEffect, useReducer, useRef, useState } from 'react';
import { SettingScope } from '../../../config/settings/settings.ts';
import { t } from '../../../i18n/translate.ts';
import {
  collectMcpServers,
  type McpServerRecord,
} from '../../../slashCommands/shared/mcpServerRecords.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import { disableServer, enableServer } from '../mcp/serverSwitch.ts';
import type { DialogStatus } from '../parts/DialogFrame.tsx';
import { ExtensionRequests } from './extensionRequests.ts';
import { extensionUpdatesReducer, NO_UPDATES } from './extensionUpdates.ts';
import type { InstalledItem } from './InstalledTab.tsx';

/** What the dialog shows, and the work that goes on behind it. All of it ends with the dialog. */
export function useExtensionsView(session: InterfaceSession, manager: ExtensionManager) {
  const { config, settings } = session.starting;
  const [status, setStatus] = useState<DialogStatus>();
  // Made in a state initializer, so the same queue and, below, the same controller last through
  // all renders.
  const [requests] = useState(() => new ExtensionRequests());
  const [ended] = useState(() => new AbortController());
  const [sources, setSources] = useState<readonly MarketplaceSource[]>([]);
  const [plugins, setPlugins] = useState<readonly DiscoveredPlugin[]>();
  const [servers, setServers] = useState<readonly McpServerRecord[]>([]);
  const [updates, dispatch] = useReducer(extensionUpdatesReducer, NO_UPDATES);
  // A second change must wait for the first: the key that would start it is dropped.
  const isWorking = useRef(false);

  // This and the two functions below are memoized because the mounting effect depends on them; a
  // new identity at each render would run its cleanup and abort the work.
  const showError = useCallback((error: unknown) => {
    setStatus({ text: getErrorMessage(error), isError: true });
  }, []);
  const refresh = useCallback(async () => {
    await manager.refreshCommandNames();
    setSources(await getSources(manager.extensionsDir));
    setServers(await collectMcpServers(config));
    const names = new Set(manager.getLoadedExtensions().map(({ name }) => name));
    // Only the installed flags are renewed, without reading a marketplace. While the offers are
    // still unknown the value stays undefined.
    setPlugins(known => known?.map(it => ({ ...it, installed: names.has(it.name) })));
  }, [manager, config]);
  const discover = useCallback(async () => {
    // Undefined marks the offers as not yet known, as opposed to an empty list.
    setPlugins(undefined);
    const names = new Set(manager.getLoadedExtensions().map(({ name }) => name));
    const found =
      lastOffers.get(manager) ??
      (await discoverPlugins(await getSources(manager.extensionsDir), names, ended.signal));
    // The dialog may have closed during the wait; a result cut short must be neither shown nor
    // remembered.
    if (ended.signal.aborted) return;
    // A result with failures is not kept, so the next opening tries those marketplaces again.
    if (found.failures.length === 0) lastOffers.set(manager, found);
    // The flags are set anew because remembered offers may be older than the latest installation.
    setPlugins(found.plugins.map(it => ({ ...it, installed: names.has(it.name) })));
    const failed = found.failures.map(({ name }) => name).join(', ');
    if (failed) setStatus({ text: t('Not read: {{names}}', { names: failed }), isError: true });
  }, [manager, ended]);

  useEffect(() => {
    const check = async () => {
      // Loaded on demand, so the update code is not needed until a dialog opens.
      const { checkForAllExtensionUpdates } = await import(
        '@tarn-code/core/extensions/install/updateExtensions'
      );
      dispatch({ type: 'BATCH_CHECK_START' });
      await checkForAllExtensionUpdates(
        manager.getLoadedExtensions(),
        (name, state) => dispatch({ type: 'SET_STATE', name, state }),
        { projectFolder: manager.projectFolder, signal: ended.signal },
      );
      dispatch({ type: 'BATCH_CHECK_END' });
    };
    // Errors that come after closing are mostly the result of the abort itself and have nobody to
    // read them.
    const ignoreEnd = (error: unknown) => {
      if (!ended.signal.aborted) showError(error);
    };
    // The three run side by side, and each catches for itself, so a failing one does not stop the
    // others.
    refresh().catch(ignoreEnd);
    discover().catch(ignoreEnd);
    check().catch(ignoreEnd);
    return () => {
      ended.abort();
      // An installation waiting for an answer would otherwise hang; this settles its questions as
      // refused or left.
      requests.cancelAll();
    };
  }, [manager, ended, requests, refresh, discover, showError]);

  const discoverAnew = () => {
    // Forgotten first, or discover would take the remembered offers again.
    lastOffers.delete(manager);
    void discover().catch(showError);
  };
  const run = (text: string, work: (signal: AbortSignal) => Promise<DialogStatus | undefined>) => {
    if (isWorking.current) return;
    // A ref and not state, because it must hold at once: a second key may arrive before the next
    // render.
    isWorking.current = true;
    setStatus({ text });
    const finish = async () => {
      try {
        // The outcome is shown before the lists and commands are reloaded. If one of those reloads
        // fails, its error replaces this status.
        setStatus(await work(ended.signal));
        await refresh();
        await session.commands.reload();
      } catch (error) {
        showError(error);
      } finally {
        // Released on failure too, or no later action could start.
        isWorking.current = false;
      }
    };
    void finish();
  };

  return {
    status,
    setStatus,
    requests,
    sources,
    plugins,
    servers,
    updates,
    run,
    noteUpdate: (name: string) => dispatch({ type: 'SET_STATE', name, state: 'up to date' }),
    discover: discoverAnew,
    addMarketplace(source: string): void {
      run(t('Working…'), async () => {
        const { name } = await addSource(manager.extensionsDir, source);
        // Not awaited, so the message appears without waiting for the marketplaces to be read.
        discoverAnew();
        return { text: t('Added marketplace "{{name}}".', { name }) };
      });
    },
    removeMarketplace(name: string): void {
      run(t('Working…'), async () => {
        await removeSource(manager.extensionsDir, name);
        discoverAnew();
        return { text: t('Removed marketplace "{{name}}".', { name }) };
      });
    },
    toggleServer(server: McpServerRecord): void {
      run(t('Working…'), () =>
        server.isDisabled
          ? enableServer({ config, settings }, server)
          : disableServer({ config, settings }, server, SettingScope.User),
      );
    },
    toggleFavorite(item: InstalledItem): void {
      if (item.kind === 'plugin') {
        // No text is shown while this runs, and the undefined result clears the status; the
        // refresh in run brings the new order to the screen.
        run('', async () => {
          await manager.toggleFavorite(item.extension.name);
          return undefined;
        });
      } else if (item.server.config.extensionName) {
        setStatus({ text: t('Extension-provided MCP servers cannot be favorited.') });
      }
    },
  };
}

/** Marketplaces are read once in a session, and again when the user asks for it. */
const lastOffers = new WeakMap<ExtensionManager, FoundPlugins>();
