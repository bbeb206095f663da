/*
 * Builds the list of restore choices from the figures of one prompt. Files are offered only when
 * the stats name at least one changed file; restoring the conversation and cancelling are there in
 * any case.
 */
import type { RewindStats } from '@tarn-code/core/sessions/fileHistory/fileHistoryService';
import { t } from '../../../i18n/translate.ts';
import type { RestoreChoice } from '../../conversation/rewind.ts';

export interface RestoreOption {
  key: RestoreChoice;
  label: string;
  detail?: string;
}

/** What can be taken back to before the chosen prompt. */
export function getRestoreOptions(stats: RewindStats | undefined): RestoreOption[] {
  // Missing stats count as no changed files, so both file options drop out.
  const count = stats?.filesChanged.length ?? 0;
  const values = {
    insertions: String(stats?.insertions ?? 0),
    deletions: String(stats?.deletions ?? 0),
    count: String(count),
  };
  // Three changed files with 10 lines added and 2 removed give `(+10 -2 in 3 files)`. Only the
  // option for both shows it.
  const detail =
    count === 1
      ? t('(+{{insertions}} -{{deletions}} in {{count}} file)', values)
      : t('(+{{insertions}} -{{deletions}} in {{count}} files)', values);
  return [
    ...(count > 0
      ? [{ key: 'both', label: t('Restore code and conversation'), detail } as const]
      : []),
    { key: 'conversation', label: t('Restore conversation only') },
    ...(count > 0 ? [{ key: 'code', label: t('Restore code only') } as const] : []),
    { key: 'cancel', label: t('Never mind') },
  ];
}
