/** The last line of a posted text: which model has written it, and by which version. */
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';

export function reviewFooter(modelId: string, version: string): string {
  return `_— ${bound(modelId)} ${FOOTER_MARKER} (v${bound(version)})_`;
}

const FOOTER_MARKER = 'via Tarn Code /review';
const MODEL_ID_MAX_CHARS = 64;

function bound(text: string): string {
  const line = sanitizeLine(text).replace(/[<>[\]()]/g, '');
  if (line.length <= MODEL_ID_MAX_CHARS) return line;
  return `${cutText(line, MODEL_ID_MAX_CHARS - 1)}…`;
}

/** Also one that somebody has made up. */
export const FOOTER_SPAN = /[_*]{0,3}—[^—\n]{0,200}?\/review \(v[^()\n]{0,80}\)[_*]*/gi;

export function isFooterLine(line: string): boolean {
  return /^[>\s_*]*—[^—]{0,200}\/review \(v[^()]{0,80}\)[_*\s]*$/i.test(line);
}
