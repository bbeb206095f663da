/*
 * Draws the buttons that open panels and the panel that is open. Both halves meet in the address:
 * a button toggles a name there, and the host looks that name up in the catalogue and loads its
 * component. The features that the daemon has announced decide which buttons are possible, and
 * some rows must also be confirmed by a question to the daemon.
 */
import { useCallback, useMemo } from 'preact/hooks';
import type { DaemonClient } from '../../daemonClient/daemonClient.ts';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { IconButton } from '../parts/IconButton.tsx';
import { Menu } from '../parts/Menu.tsx';
import { useLoaded } from '../parts/useLoaded.ts';
import { useWatched } from '../parts/useWatched.ts';
import { PANELS, type PanelRow } from './panelCatalogue.ts';
import { TroubleNotice } from './TroubleNotice.tsx';

/** The buttons of the panels that this daemon can fill. */
export function PanelButtons({ hasSession }: { hasSession: boolean }) {
  const { link, address } = useShell();
  const features = useWatched(link, () => link.capabilities.features);
  const open = useWatched(address, () => address.place.open);
  // One matching feature is enough for a row. The memo keeps the array the same between renders,
  // which matters because the callback below depends on it and would otherwise count as a new load
  // at each drawing.
  const possible = useMemo(
    () => PANELS.filter(row => row.features.some(each => features.includes(each))),
    [features],
  );
  const { value: offered } = useLoaded(
    useCallback(() => askWhatIsOffered(link.client, possible), [link, possible]),
  );
  // A row that has to ask first stays hidden until its answer is there. The test with includes
  // works by identity, as filtering hands on the very row objects of the catalogue.
  const rows = possible.filter(
    row =>
      (hasSession || !row.needsSession) &&
      !row.isOnDemand &&
      (!row.isOffered || offered?.includes(row)),
  );
  if (rows.length === 0) return null;
  // The same rows are drawn twice, as entries of a menu and as single buttons, told apart by the
  // classes onNarrow and onWide.
  const entries = rows.map(({ name, title, icon }) => ({
    icon,
    label: title(),
    onChoose: () => address.toggle(name),
  }));
  return (
    <div class="panelButtons">
      <span class="onNarrow">
        <Menu label={t('More')} entries={entries} />
      </span>
      {rows.map(({ name, title, icon }) => (
        <IconButton
          key={name}
          class="onWide"
          icon={icon}
          label={title()}
          aria-pressed={open === name}
          onClick={() => address.toggle(name)}
        />
      ))}
    </div>
  );
}

/**
 * Answers are matched to rows by position. For three rows with the answers undefined, true and
 * false only the second is kept. A row that has nothing to ask falls out here too, which is
 * harmless because the caller looks at this result only for rows with isOffered.
 */
async function askWhatIsOffered(client: DaemonClient, rows: readonly PanelRow[]) {
  const answers = await Promise.all(rows.map(({ isOffered }) => isOffered?.(client)));
  return rows.filter((_, place) => answers[place]);
}

/** The open panel: beside the conversation, and over it where there is little room. */
export function PanelHost() {
  const { address, link } = useShell();
  const open = useWatched(address, () => address.place.open);
  // After a reload it would be there before the daemon has said what it offers, and without the token.
  const isKnown = useWatched(link, () => link.capabilities.features.length > 0);
  // A name that the catalogue does not know finds no row, and nothing is drawn. The key below
  // gives each panel a fresh component, so no state passes from one to the next.
  const row = PANELS.find(({ name }) => name === open);
  return row && isKnown ? <OnePanel key={row.name} row={row} /> : null;
}

/**
 * Watches in two stages, first which conversation the shell holds and then the view of that
 * conversation, so that the panel follows a change of either.
 */
function OnePanel({ row }: { row: PanelRow }) {
  const shell = useShell();
  const conversation = useWatched(shell, () => shell.conversation);
  const view = useWatched(conversation, () => conversation.view);
  // The component is wrapped in an object so that JSX can name it as value.Panel; a bare
  // lower-case name would be taken for an HTML element.
  const { value, failure } = useLoaded(
    useCallback(async () => ({ Panel: await row.load() }), [row]),
  );
  return (
    <aside class="panel" aria-label={row.title()}>
      <header>
        <h2>{row.title()}</h2>
        <IconButton icon="close" label={t('Close')} onClick={() => shell.address.close()} />
      </header>
      <div class="panelContent">
        {value && <value.Panel view={view} />}
        {failure !== undefined && <TroubleNotice error={failure} />}
      </div>
    </aside>
  );
}
