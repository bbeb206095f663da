import { useEffect, useState } from 'preact/hooks';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import { findWayBack, goBack, type WayBack } from '../../daemonClient/session/wayBack.ts';
import type { UserBlock } from '../../daemonClient/transcript/transcriptState.ts';
import { t } from '../../i18n/translate.ts';
import { Dialog } from '../parts/Dialog.tsx';
import { offeredText } from '../prompt/offeredText.ts';

interface Props {
  block: UserBlock;
  view: SessionView;
  onClose: () => void;
}

/** Takes back a prompt with all that came of it. Its words stand in the prompt box afterwards. */
export function GoBackDialog({ block, view, onClose }: Props) {
  const [place, setPlace] = useState<WayBack>();
  const [withFiles, setWithFiles] = useState(true);
  useEffect(() => {
    // Without an answer, the button says what is wrong.
    findWayBack(view, block).then(setPlace, () => {});
  }, [block, view]);
  const { changedFileCount: fileCount = 0 } = place ?? {};
  const confirm = async () => {
    const target = place ?? (await findWayBack(view, block));
    if (!target) throw new Error(t('The session can not go back to this message.'));
    // As long as the dialog has not named them, the files stay as they are.
    const failed = await goBack(view, target, withFiles && fileCount > 0);
    if (failed.length > 0) {
      throw new Error(
        t('These files could not be restored, so the conversation stays as it is: {{files}}', {
          files: failed.join(', '),
        }),
      );
    }
    offeredText.offer(block.text);
  };
  return (
    <Dialog
      title={t('Go back to here?')}
      action={t('Go back')}
      onConfirm={confirm}
      onClose={onClose}
    >
      <p>{t('This message and all that came after it are taken out of the conversation.')}</p>
      {fileCount > 0 && (
        <label class="choice">
          <input
            type="checkbox"
            checked={withFiles}
            onChange={event => setWithFiles(event.currentTarget.checked)}
          />
          {t('Also take back the changes of files ({{count}})', { count: String(fileCount) })}
        </label>
      )}
    </Dialog>
  );
}
