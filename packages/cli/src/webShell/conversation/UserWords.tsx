/*
 * Draws one message of the user as a bubble with its pictures, files and text, next to a menu.
 * Copying is offered for each message, while going back and branching need a prompt that was sent,
 * a session that isn't a subagent's, and a `link` that has the feature. Going back opens a dialog.
 * Branching leads the page to another session, and its failure is shown within the bubble.
 */
import { readText } from '@tarn-code/core/utils/json/members';
import { useState } from 'preact/hooks';
import { getTimestampFormatter } from '../../daemonClient/rendering/timestampFormatter.ts';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import { findParentSession } from '../../daemonClient/session/subagentSession.ts';
import { branchBehind } from '../../daemonClient/session/wayBack.ts';
import type { Attachment, UserBlock } from '../../daemonClient/transcript/transcriptState.ts';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { copyText } from '../parts/copyText.ts';
import { Icon } from '../parts/Icon.tsx';
import { Menu, type MenuEntry } from '../parts/Menu.tsx';
import { describeTrouble } from '../parts/troubles.ts';
import { GoBackDialog } from './GoBackDialog.tsx';

export function UserWords({ block, view }: { block: UserBlock; view: SessionView }) {
  const { link, address } = useShell();
  const [isGoingBack, setGoingBack] = useState(false);
  const [trouble, setTrouble] = useState<unknown>();
  const { text, images = [], files = [], promptId } = block;
  // A subagent's prompt was not the user's, and stays as it is.
  const isSent =
    (promptId !== undefined || block.sourceRecordIds !== undefined) &&
    findParentSession(view.sessionId) === undefined;
  const entries: MenuEntry[] = [
    { icon: 'copy', label: t('Copy'), onChoose: () => void copyText(text) },
  ];
  if (isSent && link.has('session_rewind')) {
    entries.push({ icon: 'back', label: t('Go back to here'), onChoose: () => setGoingBack(true) });
  }
  if (isSent && link.has('session_branch')) {
    // The address changes only after `branchBehind` has given a session id, so a failed branch
    // leaves the reader in this conversation.
    const branch = async () => address.go({ sessionId: await branchBehind(view, block) });
    const onChoose = () => void branch().catch(setTrouble);
    entries.push({ icon: 'branch', label: t('Branch from here'), onChoose });
  }
  return (
    <div class="user">
      <Menu label={t('More about this message')} entries={entries} />
      <div
        class="bubble"
        title={getTimestampFormatter().format(block.serverTimestamp ?? block.createdAt)}
      >
        {images.map((image, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change.
          <Picture key={index} image={image} />
        ))}
        {files.map((file, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they never change.
          <span key={index} class="file">
            <Icon name="clip" />
            {nameFile(file)}
          </span>
        ))}
        {text}
        {trouble !== undefined && (
          <p class="notice bad" role="alert">
            {describeTrouble(trouble).text}
          </p>
        )}
      </div>
      {isGoingBack && (
        <GoBackDialog block={block} view={view} onClose={() => setGoingBack(false)} />
      )}
    </div>
  );
}

function Picture({ image }: { image: Attachment }) {
  const [data, mimeType = ''] = [readText(image, 'data'), readText(image, 'mimeType')];
  // Only these four types get into a data URL. The pattern is anchored at both ends, so
  // `image/svg+xml` or a type with parameters fails it, and a picture without data has nothing to
  // show. Both end as a plain label.
  return data && /^image\/(?:png|jpeg|webp|gif)$/.test(mimeType) ? (
    <img src={`data:${mimeType};base64,${data}`} alt={t('Picture')} />
  ) : (
    <span class="file">{t('Picture')}</span>
  );
}

function nameFile(file: Attachment): string {
  // The address may stand on the file itself or on a `resource` nested in it; the outer one goes
  // first.
  const uri = readText(file, 'uri') ?? readText(file['resource'], 'uri') ?? '';
  return readText(file, 'name') ?? uri.split(/[/:]/).at(-1) ?? t('File');
}
