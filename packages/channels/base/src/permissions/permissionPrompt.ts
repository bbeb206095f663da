import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { fenceText } from '@tarn-code/core/utils/text/fencedText';
import { maskSecrets } from '@tarn-code/core/utils/text/secretPatterns';
import { createPatchSmart } from '@tarn-code/core/utils/text/smartPatch';
import type { PermissionRequestEvent } from '../bridge/channelBridge.ts';
import { sanitizePromptText } from '../text/guards.ts';

/**
 * What a member reads before he says yes: all of it, since whatever stands behind a cut could be the
 * dangerous end. Nothing when it is too long for a chat.
 */
export function makePermissionPrompt({ toolCall }: PermissionRequestEvent): string | undefined {
  const title = readText(toolCall, 'title') ?? '';
  const content = readMember(toolCall, 'content');
  const details = Array.isArray(content) ? content.map(describeContent).filter(Boolean) : [];
  const parts = [...(title ? [fenceText(title)] : []), ...details];
  const text = maskSecrets(sanitizePromptText(parts.join('\n')), '[secret]');
  if (!text || text.length > LONGEST_QUESTION) return undefined;
  return `May I do this?\n${text}\nAnswer: yes · no`;
}

function describeContent(entry: unknown): string {
  if (readText(entry, 'type') !== 'diff')
    return readText(readMember(entry, 'content'), 'text') ?? '';
  const path = readText(entry, 'path') ?? '';
  const [before, after] = [readText(entry, 'oldText') ?? '', readText(entry, 'newText') ?? ''];
  const lines = createPatchSmart(path, before, after, '', '').split('\n').slice(2);
  let [length, count] = [0, 0];
  for (const line of lines) {
    length += line.length + 1;
    if (length > LONGEST_DIFF) break;
    count++;
  }
  const missing = lines.length - count;
  const shown = fenceText(lines.slice(0, count).join('\n'));
  return missing > 0 ? `${shown}\n${missing} more lines are not shown.` : shown;
}

const LONGEST_QUESTION = 12_000;
const LONGEST_DIFF = 3_000;
