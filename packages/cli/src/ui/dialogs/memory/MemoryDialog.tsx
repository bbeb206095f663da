/*
 * Shows one of three views in one frame: the places of memory, the notes of one folder, or a
 * failure. Choosing a place goes through `openMemory`; where no file browser can be started for a
 * folder, its notes are scanned and listed here instead. Choosing a note opens it in the editor,
 * then brings the index and the memory instruction up to date. Success closes the dialog, and an
 * error is shown with the path it concerns.
 */
import {
  rebuildManagedAutoMemoryIndex,
  rebuildUserAutoMemoryIndex,
} from '@tarn-code/core/memory/store/memoryIndex';
import { refreshMemoryInstruction } from '@tarn-code/core/memory/store/memoryRefresh';
import {
  type AutoMemoryTopicDocument,
  scanAutoMemoryDocumentsFromRoot,
} from '@tarn-code/core/memory/store/topicDocuments';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import { type ReactNode, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import { useLaunchEditor } from '../../editors/useLaunchEditor.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { getMemoryItems, type MemoryItem, openMemory } from './memoryItems.ts';

/**
 * Keeps the folder beside its notes, since its label becomes the title and its `value` later tells
 * which index to rebuild.
 */
interface Notes {
  folder: MemoryItem;
  documents: readonly AutoMemoryTopicDocument[];
}

/** Opens what is remembered, of the user or of the project. Without a file browser it lists the notes. */
export function MemoryDialog({
  session,
  width,
  height,
  onClose,
}: DialogProps<'memory'>): ReactNode {
  const { config, settings } = session.starting;
  const [notes, setNotes] = useState<Notes>();
  /** Where it lies, for somebody who has to go there himself, and why. */
  const [failure, setFailure] = useState<string>();
  const launchEditor = useLaunchEditor(settings, session.terminal);
  const open = async (item: MemoryItem) => {
    try {
      await openMemory(item, config.getProjectRoot(), launchEditor);
      // For a context file, `openMemory` has waited for the editor, so the changes can be picked
      // up now. For a folder it completes once the file browser has started, before anything can
      // have been edited there.
      if (item.action === 'file') await refreshMemoryInstruction(config);
      onClose();
    } catch (error) {
      // `openFolderPath` throws `ENOENT` where there is no screen for a file browser, and only
      // this leads to the list of notes. Other errors, and those of a context file, are shown as
      // failures.
      if (item.action !== 'folder' || !hasErrorCode(error, 'ENOENT')) return fail(item.path, error);
      // A scan that fails counts like an empty folder: the user still gets the path, with the
      // words that nothing is there yet.
      const documents = await scanAutoMemoryDocumentsFromRoot(item.path).catch(() => []);
      if (documents.length > 0) setNotes({ folder: item, documents });
      else setFailure(`${item.path}\n\n${t('There is nothing here yet.')}`);
    }
  };
  const edit = async (note: AutoMemoryTopicDocument, { value }: MemoryItem) => {
    try {
      await launchEditor(note.filePath);
      // The order matters: the editor has to be done before the index is rebuilt, and the index
      // comes before the refresh of the instruction. The user's notes and those of the project
      // have separate indexes.
      await (value === 'global'
        ? rebuildUserAutoMemoryIndex()
        : rebuildManagedAutoMemoryIndex(config.getProjectRoot()));
      await refreshMemoryInstruction(config);
      onClose();
    } catch (error) {
      fail(note.filePath, error);
    }
  };
  // `open` and `edit` may name this before its definition, because they run only after the render
  // has set it.
  const fail = (path: string, error: unknown) => setFailure(`${path}\n\n${getErrorMessage(error)}`);
  useKeypress(
    key => {
      if (!keyMatchers.escape(key)) return;
      // Follows the same precedence as the drawing below. A failure while editing a note leaves
      // `notes` set, so the first escape leads back to the list, the second to the places, and the
      // third closes.
      if (failure) setFailure(undefined);
      else if (notes) setNotes(undefined);
      else onClose();
    },
    { isActive: true },
  );
  const hints = failure
    ? describeKeys({ escape: 'back' })
    : describeKeys({ move: true, choose: t('opens'), escape: notes ? 'back' : 'close' });
  return (
    <DialogFrame
      title={notes ? notes.folder.label : t('Memory')}
      width={width}
      height={height}
      hints={hints}
    >
      {room =>
        failure ? (
          <ScrolledRows
            rows={wrapText(sanitizeMultilineForDisplay(failure), room.width).map(text => ({
              text,
            }))}
            height={room.rows}
            isFocused
          />
        ) : notes ? (
          <DescriptiveRadioButtonSelect
            key="notes"
            items={notes.documents.map(note => ({
              key: note.relativePath,
              value: note,
              title: makeVisibleLine(note.title),
              description: makeVisibleLine(note.description || note.relativePath),
            }))}
            maxRows={room.rows}
            onSelect={note => void edit(note, notes.folder)}
          />
        ) : (
          <DescriptiveRadioButtonSelect
            key="places"
            items={getMemoryItems(config).map(item => ({
              key: item.value,
              value: item,
              title: item.label,
              description: item.description,
            }))}
            maxRows={room.rows}
            onSelect={item => void open(item)}
          />
        )
      }
    </DialogFrame>
  );
}
