import { hideUsedKeys, MASK } from '../../secrets/usedKeys.ts';
import { StructuredToolError } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { ToolErrorType } from '../base/toolTypes.ts';

/**
 * Models shorten what they write by lines such as `// … rest unchanged`, and mean that the old text
 * stays. Fails for a change that would put such a line in the place of it.
 */
export function assertNothingLeftOut(currentContent: string | null, newContent: string): void {
  if (!currentContent || !MAY_LEAVE_OUT.test(newContent)) return;
  const before = new Set(currentContent.split('\n'));
  const lines = newContent.split('\n');
  const at = lines.findIndex(line => LEFT_OUT.test(line) && !before.has(line));
  if (at < 0) return;
  const after = new Set(lines);
  const lost = [...before].filter(line => line.trim() !== '' && !after.has(line)).length;
  if (lost === 0) return;
  throw new StructuredToolError(
    `Nothing was changed. Line ${at + 1} of the new text, "${lines[at]?.trim()}", stands for text that you have left out, and ${lost} ${lost === 1 ? 'line' : 'lines'} would be lost. Give the whole text, or change only a part with ${ToolNames.EDIT}. If that line really belongs there, add it in an ${ToolNames.EDIT} that takes nothing away.`,
    ToolErrorType.EXECUTION_FAILED,
  );
}

/**
 * The model reads a mask where a file holds a key, and gives it back with the rest of the text. Fails for a change
 * that would put the mask in the place of the key.
 */
export function assertKeysStay(currentContent: string | null, newContent: string): void {
  if (!currentContent || countMasks(newContent) <= countMasks(currentContent)) return;
  if (countKeys(newContent) >= countKeys(currentContent)) return;
  throw new StructuredToolError(
    `Nothing was changed. Where the new text says ${MASK}, the file holds a key of the user, which is not shown to you and would be lost. Change the text beside it with ${ToolNames.EDIT}, and leave ${MASK} out of old_string and new_string.`,
    ToolErrorType.EXECUTION_FAILED,
  );
}

function countKeys(text: string): number {
  return countMasks(hideUsedKeys(text)) - countMasks(text);
}

function countMasks(text: string): number {
  return text.split(MASK).length - 1;
}

const MAY_LEAVE_OUT = /rest|remain|exist|previous|unchanged|same/i;

// `// ... existing code ...`, `# … rest of the file`, `/* The rest stays unchanged. */`
const LEFT_OUT = new RegExp(
  [
    /^[^\w.…]*(?:\.{3}|…)\W*(?:the )?(?:rest|remaining|remainder|existing|previous|unchanged|same)\b/,
    /^\s*(?:\/\/|#|\/\*|\{\/\*|<!--|--|;|%)\W*(?:the )?(?:rest|remaining|remainder|existing)\b.*\b(?:unchanged|same|as before|as is|omitted)\b/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
);
