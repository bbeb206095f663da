import { t } from '../../../i18n/translate.ts';
import type { DialogHint } from './dialogLayout.ts';

/** What the keys of a dialog do, as far as a user has to be told. */
interface DialogKeys {
  /** The arrow keys move through a list or a text. */
  move?: boolean;
  /** What Return does; true where it chooses a row. */
  choose?: boolean | string;
  search?: boolean;
  others?: readonly DialogHint[];
  escape?: keyof typeof ESCAPES;
}

/** The hints of a dialog for its frame, in every dialog in the same words and order. */
export function describeKeys(keys: DialogKeys): DialogHint[] {
  const { move, choose, search, others = [] } = keys;
  return [
    ...(move ? [{ key: '↑↓', does: t('moves') }] : []),
    ...(choose ? [{ key: 'Enter', does: choose === true ? t('chooses') : choose }] : []),
    ...(search ? [{ key: 'a-z', does: t('searches') }] : []),
    ...others,
    ...(keys.escape ? [{ key: 'Esc', does: ESCAPES[keys.escape]() }] : []),
  ];
}

const ESCAPES = {
  close: () => t('closes'),
  back: () => t('goes back'),
  refuse: () => t('answers nothing'),
};
