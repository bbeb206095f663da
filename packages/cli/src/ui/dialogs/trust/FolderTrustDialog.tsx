/*
 * Puts the question of trust in a folder into words and leaves drawing, keys and the answer to
 * `StartQuestion`. The options come from a function of their own, so they can be offered elsewhere
 * with the same labels.
 */
import path from 'node:path';
import { findCheckout } from '@tarn-code/core/git/innerClones';
import type { ReactNode } from 'react';
import { TrustLevel } from '../../../config/trust/trustRules.ts';
import { t } from '../../../i18n/translate.ts';
import { makeVisibleLine } from '../../../text/visibleText.ts';
import type { QuestionProps } from './askBeforeStart.tsx';
import { StartQuestion } from './StartQuestion.tsx';

/**
 * Size and callbacks come from the asking screen and are passed through untouched.
 */
interface FolderTrustDialogProps extends QuestionProps<TrustLevel> {
  folder: string;
}

export function FolderTrustDialog({ folder, ...question }: FolderTrustDialogProps): ReactNode {
  // A folder name can hold control characters, so it is made visible before it is shown. Escape
  // gives the same answer as the last option.
  return (
    <StartQuestion
      {...question}
      title={t('Do you trust this folder?')}
      texts={[
        makeVisibleLine(folder),
        t(
          'A trusted project may bring settings, hooks and tool servers, which run programs on your machine. Without trust nothing of that runs.',
        ),
      ]}
      options={getTrustOptions(folder)}
      refusal={TrustLevel.DO_NOT_TRUST}
    />
  );
}

/** The same answers whenever the user is asked. */
export function getTrustOptions(folder: string): Array<{ value: TrustLevel; label: string }> {
  // `/srv/work/app` gives `work`. For `/app` the parent is the root, whose base name is empty, so
  // the label shows `/` instead.
  const parent = path.basename(path.dirname(folder)) || path.dirname(folder);
  return [
    {
      value: TrustLevel.TRUST,
      // A yes to a folder such as `~/work` also counts for what is cloned there later.
      label: findCheckout(folder)
        ? t('Yes, trust this folder')
        : t('Yes, trust this folder and all projects in it'),
    },
    {
      value: TrustLevel.TRUST_SIBLINGS,
      label: t('Yes, and everything else in "{{folder}}"', { folder: makeVisibleLine(parent) }),
    },
    { value: TrustLevel.DO_NOT_TRUST, label: t('No (esc)') },
  ];
}
