/*
 * Copies a text and shows a check mark for a moment once that has succeeded.
 */
import { useEffect, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { copyText } from './copyText.ts';
import { IconButton } from './IconButton.tsx';

export function CopyButton({ text }: { text: string }) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    // A further click while the check mark shows leaves the state as it is, so the running timer
    // is not prolonged.
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  return (
    <IconButton
      icon={isCopied ? 'check' : 'copy'}
      label={isCopied ? t('Copied') : t('Copy')}
      onClick={() => copyText(text).then(() => setCopied(true))}
    />
  );
}

const SHOWN_MS = 1_500;
