import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import { stripUnsafeCharacters } from '../../../text/textSanitising.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';

/** What a key makes of one line of text that is only edited at its end. Nothing for other keys. */
export function applyLineInputKey(value: string, key: KeypressEvent): string | undefined {
  if (key.paste) return value + toOneLine(key.sequence);
  if (key.name === 'backspace' || key.name === 'delete') {
    return splitGraphemes(value).slice(0, -1).join('');
  }
  const isPrintable = !key.ctrl && !key.meta && key.sequence !== '' && !CONTROL.test(key.sequence);
  return isPrintable ? value + key.sequence : undefined;
}

const CONTROL = /[\x00-\x1f\x7f-\x9f]/;

/** What a paste becomes where there is only one line. */
export function toOneLine(text: string): string {
  return stripUnsafeCharacters(text).replace(/\s+/g, ' ');
}
