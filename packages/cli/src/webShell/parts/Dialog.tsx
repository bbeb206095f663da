import type { ComponentChildren } from 'preact';
import { useId, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { describeTrouble } from './troubles.ts';

interface Props {
  title: string;
  children?: ComponentChildren;
  /** What the button says that goes ahead. */
  action: string;
  isDangerous?: boolean;
  /** The dialog stays open when this fails, and says why. */
  onConfirm: () => Promise<unknown>;
  onClose: () => void;
}

/** A question of the page itself, before something is lost or changed. */
export function Dialog({ title, children, action, isDangerous, onConfirm, onClose }: Props) {
  const id = useId();
  const dialog = useRef<HTMLDialogElement>(null);
  const [failure, setFailure] = useState<unknown>();
  const [isWorking, setWorking] = useState(false);
  // Before the browser goes on: keys that are pressed until it is open would go to what lies behind.
  useLayoutEffect(() => dialog.current?.showModal(), []);
  const confirm = async (event: Event) => {
    event.preventDefault();
    setWorking(true);
    try {
      await onConfirm();
      onClose();
    } catch (error) {
      setFailure(error);
      setWorking(false);
    }
  };
  return (
    <dialog ref={dialog} aria-labelledby={id} onClose={onClose}>
      <form onSubmit={confirm}>
        <h2 id={id}>{title}</h2>
        {children}
        {failure !== undefined && (
          <p class="notice bad" role="alert">
            {describeTrouble(failure).text}
          </p>
        )}
        <div class="buttons">
          <button type="button" onClick={onClose}>
            {t('Cancel')}
          </button>
          <button type="submit" class={isDangerous ? 'bad' : 'main'} disabled={isWorking}>
            {action}
          </button>
        </div>
      </form>
    </dialog>
  );
}
