/** The lines around each loaded file: they tell the model, and the usage view, where a text is from. */
import { homedir } from 'node:os';
import { isAbsolute, relative, sep } from 'node:path';
import { isSubpath } from '../../utils/paths/paths.ts';
import { stripAnsiAndControl } from '../../utils/text/sanitizeText.ts';

export interface ContextItem {
  filePath: string;
  content: string;
}

/**
 * An item whose trimmed content is empty gets no frame, so blank files alone give an empty string.
 */
export function concatenateInstructions(
  items: readonly ContextItem[],
  displayDirectory: string,
): string {
  return items
    .map(({ filePath, content }) => ({ filePath, content: content.trim() }))
    .filter(({ content }) => content)
    .map(({ filePath, content }) => {
      const shown = isAbsolute(filePath) ? relative(displayDirectory, filePath) : filePath;
      return frame('Context', stripAnsiAndControl(shown), content);
    })
    .join('\n\n');
}

/**
 * parseMemoryFiles in usageRows.ts finds the Context frames again by a pattern, so a change of the
 * wording or line breaks here needs the same change there.
 */
export function frame(kind: 'Context' | 'Rule', path: string, text: string): string {
  return `--- ${kind} from: ${path} ---\n${text}\n--- End of ${kind} from: ${path} ---`;
}

export function formatContextFileDisplayPath(
  filePath: string,
  workingDirectory: string,
  userHome = homedir(),
): string {
  if (!isAbsolute(filePath)) return filePath;
  // The tilde is used only outside the working directory: with /home/u as home and /home/u/p as
  // working directory, /home/u/.tarn/TARN.md becomes ~/.tarn/TARN.md, but /etc/x.md becomes
  // ../../../etc/x.md.
  const shown =
    !isSubpath(workingDirectory, filePath) && isSubpath(userHome, filePath)
      ? ['~', relative(userHome, filePath)].filter(Boolean).join(sep)
      : relative(workingDirectory, filePath);
  return stripAnsiAndControl(shown);
}
