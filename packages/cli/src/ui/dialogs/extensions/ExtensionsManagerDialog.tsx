/*
 * Runs the dialog in which extensions are found, installed, switched, updated and removed. What is
 * drawn follows from a tab and a step: the step "list" shows the tab, and the others stand in
 * front of it. The parts report choices, which become a new step or a task for run with a status
 * text. A waiting request is drawn before any step. Without an extension manager a single message
 * takes the place of all this.
 */
import type { ExtensionManager } from '@tarn-code/core/extensions/extensionManager';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import type { DiscoveredPlugin } from '@tarn-code/core/extensions/sources/discoveredPlugin';
import type { MarketplaceSource } from '@tarn-code/core/extensions/sources/marketplace';
import { type ReactNode, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { useStore } from '../../hooks/useStore.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Text } from '../../renderer/elements.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { type DialogTab, DialogTabs } from '../parts/DialogTabs.tsx';
import type { DialogHint } from '../parts/dialogLayout.ts';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { LineField } from '../parts/LineField.tsx';
import { DiscoverTab } from './DiscoverTab.tsx';
import { type DetailAction, ExtensionDetail } from './ExtensionDetail.tsx';
import { changeScope, install, switchExtension, uninstall, update } from './extensionActions.ts';
import { InstalledTab } from './InstalledTab.tsx';
import { OfferDetail } from './OfferDetail.tsx';
import { RequestStep } from './RequestStep.tsx';
import { type SourceEntry, SourcesTab } from './SourcesTab.tsx';
import { useExtensionsView } from './useExtensionsView.ts';

type Tab = 'discover' | 'installed' | 'sources';

/** The list of the chosen tab, or something that stands in front of it. */
type Step =
  | { name: 'list' | 'install' | 'add-marketplace' }
  | { name: 'detail' | 'uninstall'; id: string }
  | { name: 'offer'; plugin: DiscoveredPlugin }
  | { name: 'remove-marketplace'; source: MarketplaceSource };

/**
 * One shared object, so setting it again while the list is shown gives React the same reference
 * and no reason to draw.
 */
const LIST: Step = { name: 'list' };

/** Finds, installs, switches and removes extensions. */
export function ExtensionsManagerDialog(props: DialogProps<'extensions'>): ReactNode {
  const { session, width, height, onClose } = props;
  const manager = session.starting.config.getExtensionManager();
  // ManagerView is a component of its own, so its hooks run only when there is a manager and are
  // not called conditionally in this one.
  if (manager) return <ManagerView {...props} manager={manager} />;
  return (
    <DialogFrame
      {...{ width, height, title: t('Extensions'), hints: describeKeys({ escape: 'close' }) }}
    >
      {() => <NothingHere onClose={onClose} />}
    </DialogFrame>
  );
}

/**
 * Listens for Escape itself, because ManagerView and its handler are not mounted in this case.
 */
function NothingHere({ onClose }: { onClose: () => void }): ReactNode {
  useKeypress(key => keyMatchers.escape(key) && onClose(), { isActive: true });
  return <Text>{t('Extension reload is disabled in safe mode.')}</Text>;
}

function ManagerView(props: DialogProps<'extensions'> & { manager: ExtensionManager }): ReactNode {
  const { session, width, height, onClose, manager } = props;
  const view = useExtensionsView(session, manager);
  const { status, setStatus, run, updates, requests } = view;
  // Decided at the first drawing only. With nothing installed the dialog opens on the search, and
  // a later install doesn't move the user to another tab.
  const [tab, setTab] = useState<Tab>(
    manager.getLoadedExtensions().length > 0 ? 'installed' : 'discover',
  );
  const [step, showStep] = useState<Step>(LIST);
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const current = useRef(step);
  // goBack reads the ref while the drawing reads the state, so both are set together. With the
  // state alone, a second quick Escape would lead to the list again instead of closing the dialog.
  const setStep = (next: Step) => {
    current.current = next;
    showStep(next);
  };
  // Takes just the first waiting request, so questions are put one at a time.
  const [request] = useStore(requests.state);
  // The step holds an id and not the record, so each drawing looks up the present one, with its
  // new state after a switch or an update.
  const extension =
    'id' in step ? manager.getLoadedExtensions().find(({ id }) => id === step.id) : undefined;

  const goBack = () => {
    setStatus(undefined);
    if (current.current.name === 'list') onClose();
    else setStep(LIST);
  };
  // Covers the detail, the offer and the installed and sources lists. The search and the text
  // fields are given an onEscape of their own; hearing the key here as well would act on it twice.
  useKeypress(key => keyMatchers.escape(key) && goBack(), {
    // The others have to end something of their own first.
    isActive:
      !request &&
      (['detail', 'offer'].includes(step.name) || (step.name === 'list' && tab !== 'discover')),
  });
  // The step goes back to the list before the task starts, so the list is what stands behind a
  // question and what remains afterwards.
  const startInstall = (sources: readonly string[]) => {
    setStep(LIST);
    run(t('Installing…'), signal => install(manager, sources, { ...requests.questions, signal }));
  };
  const toggle = (chosen: ExtensionRecord) => {
    const { name, isActive } = chosen;
    // The text is chosen from the state before the switch: an active extension is about to be
    // disabled.
    const text = isActive
      ? t('Disabling "{{name}}"...', { name })
      : t('Enabling "{{name}}"...', { name });
    run(text, () => switchExtension(manager, chosen));
  };
  const act = (action: DetailAction) => {
    if (!extension) return;
    switch (action) {
      case 'toggle':
        return toggle(extension);
      case 'update':
        return run(t('Working…'), async signal => {
          const done = await update(manager, extension, { ...requests.questions, signal });
          // Reached only when the update has resolved; if it throws, the await leaves first and
          // nothing is noted.
          view.noteUpdate(extension.name);
          return done;
        });
      case 'uninstall':
        // Removes nothing yet. The task starts in the answer to the question that this step shows.
        return setStep({ name: 'uninstall', id: extension.id });
      default:
        return run(t('Working…'), () => changeScope(manager, extension, action));
    }
  };
  const openSource = (entry: SourceEntry) => {
    setStatus(undefined);
    // The step stays at the list here, so changing the tab is enough. The other kinds of entry
    // open a text field in front of it.
    if (entry.kind === 'marketplace') return setTab('discover');
    setStep({ name: entry.kind === 'install-extension' ? 'install' : 'add-marketplace' });
  };

  // Tied to the installed tab, and shown only while there is no status, which takes precedence in
  // the frame.
  const isChecking = updates.batchChecksInProgress > 0 && tab === 'installed';
  const checking = isChecking ? { text: t('Looking for newer versions…') } : undefined;
  return (
    <DialogFrame
      title={extension?.name ?? (step.name === 'offer' ? step.plugin.name : t('Extensions'))}
      {...{ width, height, status: status ?? checking }}
      hints={request ? describeKeys({ choose: true, escape: 'back' }) : getHints(tab, step)}
    >
      {room => {
        const size = { width: room.width, height: room.rows };
        // Has to come before the switch, because a task may ask while some step is open. The step
        // is left as it is and appears again when the request is gone.
        if (request) return <RequestStep {...size} request={request} />;
        switch (step.name) {
          case 'install':
            return (
              <LineField
                width={room.width}
                placeholder={t('owner/repo, an address, an npm package or a folder')}
                onSubmit={text => text.trim() && startInstall([text.trim()])}
                onEscape={goBack}
              />
            );
          case 'add-marketplace':
            return (
              <LineField
                width={room.width}
                placeholder={t('owner/repo, an address or a folder')}
                onSubmit={text => {
                  // Blank input is ignored and the field stays open.
                  if (!text.trim()) return;
                  setStep(LIST);
                  view.addMarketplace(text.trim());
                }}
                onEscape={goBack}
              />
            );
          case 'offer':
            return (
              <OfferDetail
                {...size}
                plugin={step.plugin}
                onInstall={() => startInstall([step.plugin.installSource])}
              />
            );
          case 'remove-marketplace':
            return (
              <ConfirmStep
                {...size}
                question={t('Remove the marketplace "{{name}}"? Installed extensions stay.', {
                  name: step.source.name,
                })}
                yesLabel={t('Remove it')}
                onAnswer={isConfirmed => {
                  // Both answers lead back to the list; the marketplace is removed only after a
                  // yes.
                  setStep(LIST);
                  if (isConfirmed) view.removeMarketplace(step.source.name);
                }}
              />
            );
        }
        // The steps from here on need a record. When the extension no longer exists, neither
        // condition holds and the list below is drawn.
        if (extension && step.name === 'detail') {
          return <ExtensionDetail {...size} extension={extension} onAction={act} />;
        }
        if (extension && step.name === 'uninstall') {
          return (
            <ConfirmStep
              {...size}
              question={`${t('Are you sure you want to uninstall extension "{{name}}"?', {
                name: extension.name,
              })}\n${t('Note: Uninstall permanently removes this extension.')}`}
              yesLabel={t('Uninstall')}
              onAnswer={isConfirmed => {
                // After a yes the detail would lose its extension, so the list is shown. A no
                // returns to the detail where the question came from.
                setStep(isConfirmed ? LIST : { name: 'detail', id: extension.id });
                if (isConfirmed) run(t('Working…'), () => uninstall(manager, extension));
              }}
            />
          );
        }
        // One row goes to the tabs: 20 rows leave 19 for the list, and it gets at least one.
        const listSize = { width: room.width, height: Math.max(1, room.rows - 1) };
        return (
          <>
            <DialogTabs
              tabs={getTabs()}
              active={tab}
              width={room.width}
              onChange={next => {
                // The message of the last action is cleared so that it doesn't stay on under
                // another tab.
                setStatus(undefined);
                setTab(next);
              }}
            />
            {tab === 'discover' && (
              <DiscoverTab
                {...listSize}
                plugins={view.plugins}
                onInstall={startInstall}
                onOpen={plugin => {
                  setStatus(undefined);
                  setStep({ name: 'offer', plugin });
                }}
                onReload={view.discover}
                onEscape={onClose}
              />
            )}
            {tab === 'installed' && (
              <InstalledTab
                {...{ height: listSize.height, manager, updates, servers: view.servers }}
                onOpen={item => {
                  setStatus(undefined);
                  // A plugin has a detail view to open. A server has none here, so choosing it
                  // switches it, just as onToggle does.
                  if (item.kind === 'plugin') setStep({ name: 'detail', id: item.extension.id });
                  else view.toggleServer(item.server);
                }}
                onToggle={item => {
                  if (item.kind === 'mcp') view.toggleServer(item.server);
                  else toggle(item.extension);
                }}
                onFavorite={view.toggleFavorite}
              />
            )}
            {tab === 'sources' && (
              <SourcesTab
                height={listSize.height}
                sources={view.sources}
                onSelect={openSource}
                onRemove={source => setStep({ name: 'remove-marketplace', source })}
              />
            )}
          </>
        );
      }}
    </DialogFrame>
  );
}

/**
 * Built at each drawing, so t is asked anew and not just once when the module loads.
 */
function getTabs(): Array<DialogTab<Tab>> {
  return [
    { id: 'discover', label: t('Discover') },
    { id: 'installed', label: t('Installed') },
    { id: 'sources', label: t('Sources') },
  ];
}

/**
 * Steps in front of the list share one pair of hints. Only the list names the keys of its tab, and
 * only there Escape is described as closing.
 */
function getHints(tab: Tab, step: Step): DialogHint[] {
  if (step.name !== 'list') return describeKeys({ choose: true, escape: 'back' });
  const turn = { key: 'Tab', does: t('turns the page') };
  // The Record type makes TypeScript demand an entry for each member of Tab, so a new tab can't be
  // left without its keys.
  const others: Record<Tab, DialogHint[]> = {
    discover: [
      { key: 'Space', does: t('marks') },
      { key: 'Ctrl+R', does: t('reads again') },
    ],
    installed: [
      { key: 'Space', does: t('switches') },
      { key: 'f', does: t('favourite') },
    ],
    sources: [{ key: 'd', does: t('removes') }],
  };
  const search = tab === 'discover';
  return describeKeys({ choose: true, search, others: [turn, ...others[tab]], escape: 'close' });
}
