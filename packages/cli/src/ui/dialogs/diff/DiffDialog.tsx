/*
 * Pages through the changes of the working tree and of single prompts, lets the user choose a file
 * and shows its diff. Git data and turn changes are read asynchronously and joined into one array
 * of sources, the working tree first, then the prompts. A place made of source, file and view
 * decides what is drawn, and one key handler moves it in both views. Return swaps the list for the
 * detail view, whose text is built from the hunks of the chosen source.
 */
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { TurnChanges } from '@tarn-code/core/sessions/fileHistory/turnDiffs';
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { takeWidth } from '../../../text/textWidth.ts';
import { truncateText } from '../../../text/truncate.ts';
import { drawDiff } from '../../components/messages/drawDiff.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { useHighlighter } from '../../markdown/missingColors.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import {
  createCurrentSource,
  createTurnSources,
  type DiffSource,
  describeFile,
  emptyMessage,
  getVisibleWindow,
  hunksToUnifiedDiff,
  refuseDetail,
  type UnifiedDiffFile,
} from './diffFiles.ts';
import { useDiffData } from './useDiffData.ts';

/**
 * Source and file are indexes into the present arrays and not identities. When new data leaves an
 * index without an entry, the dialog draws the list view instead of the detail.
 */
interface Place {
  source: number;
  file: number;
  isDetail: boolean;
  /**
   * Why Return did not open the chosen file. The next key in the list that does not close the
   * dialog clears it.
   */
  keyHint?: string | undefined;
}

/** What has changed since the last commit and with each prompt, file by file. */
export function DiffDialog({ session, width, height, onClose }: DialogProps<'diff'>): ReactNode {
  const { config } = session.starting;
  const directory = config.getTargetDir();
  const data = useDiffData(directory, mayRunProjectCode(config.isTrustedFolder()));
  const turns = useTurnChanges(session);
  // The prompts are read at the moment when they are joined with the turns, because
  // createTurnSources pairs the two arrays from their ends: with 3 prompts and 2 turns the first
  // prompt is skipped.
  const sources = useMemo(
    () => [
      createCurrentSource(data.result, data.hunks),
      ...createTurnSources(turns, readPrompts(session)),
    ],
    [data, turns, session],
  );

  const [place, setPlace] = useState<Place>({ source: 0, file: 0, isDetail: false });
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const current = useRef(place);
  // Moves have to go through here. Setting the state alone would leave the ref behind, and the
  // next key would start from the old place.
  const change = (next: Place) => {
    current.current = next;
    setPlace(next);
  };
  useKeypress(
    key => {
      const { source: sourceIndex, file: fileIndex, isDetail } = current.current;
      const isBack = key.name === 'left' || key.name === 'backspace';
      // While a detail is open, up and down are left alone here, so the same file is still chosen
      // on the way back. Escape returns to the list from here, and closes the dialog from the
      // list.
      if (isDetail) {
        if (isBack || keyMatchers.escape(key)) change({ ...current.current, isDetail: false });
        return;
      }
      if (keyMatchers.escape(key)) return onClose();
      const files = sources[sourceIndex]?.files ?? [];
      // The hint is cleared before next is spread in, so a refusal passed in next survives while
      // other moves wipe the old one.
      const goTo = (next: Partial<Place>) =>
        change({ ...current.current, keyHint: undefined, ...next });
      // Keeps an index within 0 and count - 1. For an empty list the inner part gives -1, which is
      // lifted to 0, so no index gets negative.
      const within = (index: number, count: number) => Math.max(0, Math.min(index, count - 1));
      const switchTo = (index: number) => {
        const source = within(index, sources.length);
        // At either end the clamped index equals the present one, and the chosen file is kept. A
        // real change starts at the top of the new list.
        goTo(source === sourceIndex ? {} : { source, file: 0 });
      };
      if (key.name === 'left') switchTo(sourceIndex - 1);
      else if (key.name === 'right') switchTo(sourceIndex + 1);
      else if (key.name === 'up' || key.sequence === 'k') {
        goTo({ file: within(fileIndex - 1, files.length) });
      } else if (key.name === 'down' || key.sequence === 'j') {
        goTo({ file: within(fileIndex + 1, files.length) });
      } else if (keyMatchers.submit(key) && files[fileIndex]) {
        // Files that can't be opened stay selectable, and the reason for the refusal goes to the
        // status of the frame.
        const refusal = refuseDetail(files[fileIndex]);
        goTo(refusal === undefined ? { isDetail: true } : { keyHint: refusal });
      } else goTo({});
    },
    { isActive: true },
  );

  const source = sources[place.source];
  const file = source?.files[place.file];
  if (place.isDetail && source && file) {
    return <FileDetail source={source} file={file} width={width} height={height} />;
  }
  const hints = describeKeys({
    move: true,
    choose: t('shows the change'),
    ...(sources.length > 1 && { others: [{ key: '←→', does: t('turns the page') }] }),
    escape: 'close',
  });
  // Loading has to be asked first: the git result is still undefined then, and emptyMessage would
  // report it as a missing diff.
  const message = data.loading
    ? t('Looking for changes…')
    : emptyMessage(source, data.result, config.getFileCheckpointingEnabled());
  return (
    <DialogFrame
      title={t('Changes')}
      width={width}
      height={height}
      hints={hints}
      {...(place.keyHint && { status: { text: place.keyHint, isError: true } })}
    >
      {room => {
        // The line of sources takes one row, but is drawn only from two sources on: 20 rows leave
        // 19 for the list then, and all 20 with a single source.
        const listRows = Math.max(1, room.rows - (sources.length > 1 ? 1 : 0));
        return (
          <>
            <SourceSwitcher sources={sources} activeIndex={place.source} width={room.width} />
            {source && source.files.length > 0 ? (
              <FileList
                files={source.files}
                selectedIndex={place.file}
                contentWidth={room.width}
                rows={listRows}
              />
            ) : (
              <ScrolledRows
                rows={wrapText(message, room.width, { hard: true }).map(text => ({ text }))}
                height={listRows}
                isFocused
              />
            )}
          </>
        );
      }}
    </DialogFrame>
  );
}

interface SourceSwitcherProps {
  sources: readonly DiffSource[];
  activeIndex: number;
  width: number;
}

/**
 * Shows an unbroken run of labels around the active one. The run grows to the right first; it
 * grows to the left only once it includes the last source, so what comes next is favoured over
 * what was passed.
 */
function SourceSwitcher({ sources, activeIndex, width }: SourceSwitcherProps): ReactNode {
  if (sources.length <= 1) return null;
  // The labels before the active one give way when there is no room for all.
  let room = width - 4;
  let end = activeIndex;
  // Spends the room even when it answers false, and each loop stops at its first refusal. Width 50
  // leaves 46: an active label of 21 characters and its separator leave 22, a next one of 18
  // leaves 1, and a third no longer fits.
  const take = (index: number) => {
    room -= (sources[index]?.label.length ?? 0) + SEPARATOR.length;
    return room >= 0;
  };
  // The answer is ignored because the active label is shown in any case; if it is too long, the
  // Text element cuts it.
  take(activeIndex);
  while (end + 1 < sources.length && take(end + 1)) end++;
  let start = activeIndex;
  while (end === sources.length - 1 && start > 0 && take(start - 1)) start--;
  return (
    <Text wrap="truncate">
      {activeIndex > 0 ? '◀ ' : ' '}
      {sources.slice(start, end + 1).map(({ label }, offset) => {
        // The offset counts within the slice, so start is added to get the index among all
        // sources.
        const isActive = start + offset === activeIndex;
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: two prompts may begin with the same words.
          <Text key={start + offset} color={theme.text.secondary}>
            {offset > 0 && SEPARATOR}
            <Text bold={isActive} color={isActive ? theme.text.accent : theme.text.secondary}>
              {label}
            </Text>
          </Text>
        );
      })}
      {activeIndex < sources.length - 1 && ' ▶'}
    </Text>
  );
}

/**
 * Its length is part of the sum in SourceSwitcher, so a longer one lets fewer labels fit.
 */
const SEPARATOR = ' · ';

interface FileListProps {
  files: readonly UnifiedDiffFile[];
  selectedIndex: number;
  contentWidth: number;
  rows: number;
}

function FileList({ files, selectedIndex, contentWidth, rows }: FileListProps): ReactNode {
  // With rows to spare, two of them tell how many files are above and below.
  const tellsRest = files.length > rows && rows >= 4;
  // 40 files in 10 rows leave 8 for files: with index 20 chosen the window runs from 16 to 24, and
  // the two lines tell of 16 files above and 16 below.
  const { start, end } = getVisibleWindow(files.length, selectedIndex, rows - (tellsRest ? 2 : 0));
  return (
    <>
      {tellsRest && <HiddenFiles arrow="↑" count={start} />}
      {files.slice(start, end).map((file, index) => (
        <FileRow
          key={file.path}
          file={file}
          isSelected={start + index === selectedIndex}
          pathWidth={Math.max(MIN_PATH_COLUMNS, contentWidth - MARK_COLUMNS - FIGURE_COLUMNS)}
        />
      ))}
      {tellsRest && <HiddenFiles arrow="↓" count={files.length - end} />}
    </>
  );
}

const MARK_COLUMNS = 2;
/** For the figures and the marks behind a path. */
const FIGURE_COLUMNS = 32;
/**
 * Takes over below a width of 42, where 2 and 32 columns taken off would leave fewer than 8. At
 * width 80 a path gets 46.
 */
const MIN_PATH_COLUMNS = 8;

function HiddenFiles({ arrow, count }: { arrow: string; count: number }): ReactNode {
  // At either end of the list nothing is hidden on that side, so the line is dropped instead of
  // telling zero.
  if (count === 0) return null;
  const text = count === 1 ? t('1 more file') : t('{{count}} more files', { count: String(count) });
  return <Text color={theme.text.secondary}>{` ${arrow} ${text}`}</Text>;
}

interface FileRowProps {
  file: UnifiedDiffFile;
  isSelected: boolean;
  pathWidth: number;
}

function FileRow({ file, isSelected, pathWidth }: FileRowProps): ReactNode {
  const { displayPath, oldDisplayPath } = file;
  // A rename puts both paths into one text. As shortenPath keeps the end, the new path outlasts
  // the old one when space is short.
  const path = oldDisplayPath === undefined ? displayPath : `${oldDisplayPath} → ${displayPath}`;
  return (
    <Text wrap="truncate" {...(isSelected && { color: theme.text.accent })}>
      {isSelected ? '❯ ' : '  '}
      {shortenPath(path, pathWidth)}
      <Text color={theme.text.secondary}>{`  ${describeFile(file)}`}</Text>
    </Text>
  );
}

/** The end of a path says most. */
function shortenPath(path: string, width: number): string {
  if (truncateText(path, width) === path) return path;
  // The path is turned round so that the cut falls on its beginning, with one column kept for the
  // ellipsis: "src/ui/app.ts" at width 7 becomes "…app.ts". Spreading splits by code points, so
  // surrogate pairs stay whole.
  const reversed = [...path].reverse().join('');
  return `…${[...takeWidth(reversed, width - 1)].reverse().join('')}`;
}

interface FileDetailProps {
  source: DiffSource;
  file: UnifiedDiffFile;
  width: number;
  height: number;
}

function FileDetail({ source, file, width, height }: FileDetailProps): ReactNode {
  useHighlighter();
  // Hunks are looked up by the raw path, since displayPath may differ from the key they are stored
  // under.
  const diff = hunksToUnifiedDiff(file.path, source.getHunks(file.path));
  return (
    <DialogFrame
      title={file.displayPath}
      width={width}
      height={height}
      hints={describeKeys({ escape: 'back' })}
    >
      {room => (
        <ScrolledRows rows={drawDiff(diff, file.path, room.width)} height={room.rows} isFocused />
      )}
    </DialogFrame>
  );
}

/** Empty until they have been read. */
function useTurnChanges(session: InterfaceSession): readonly TurnChanges[] {
  const [turns, setTurns] = useState<readonly TurnChanges[]>([]);
  useEffect(() => {
    // The cleanup sets this to false, so an answer that comes after closing or for a former
    // session is dropped.
    let isCurrent = true;
    const history = session.starting.config.getFileHistoryService();
    // Without a history service the whole chain is skipped. The array then stays empty, as it does
    // when the first reading fails, and the dialog offers just the working tree.
    history?.getTurnChanges().then(
      found => {
        if (isCurrent) setTurns(found);
      },
      error => log.debug('The changes of the prompts could not be read:', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [session]);
  return turns;
}

/** Those for which files were kept: what a hook has refused never came so far. */
function readPrompts(session: InterfaceSession): string[] {
  const items = session.history.items.get();
  return items.flatMap((item, index) => {
    // Compares with false itself, so an item that doesn't set sentToModel counts as sent.
    if (item.type !== 'user' || item.sentToModel === false) return [];
    // A refusal is recognised by the item right behind the prompt. The order stays oldest first,
    // which the pairing with the turns relies on.
    return items[index + 1]?.type === 'user_prompt_submit_blocked' ? [] : [item.text];
  });
}

const log = createDebugLogger('DIFF');
