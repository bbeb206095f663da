import { stripSystemReminderBlocks } from './systemReminderTags.ts';

/** Files that the prompt names follow it, and notices of the system stand in tags of their own. */
export function findUserWords(texts: readonly string[]): string {
  const files = texts.findIndex(text => text.startsWith('\nContent from '));
  return texts
    .slice(0, files < 0 ? undefined : files)
    .map(text => stripSystemReminderBlocks(text).trim())
    .filter(text => text && !SYSTEM_NOTICE.test(text))
    .join('\n');
}

const SYSTEM_NOTICE = /^<[a-z]+-[a-z-]+>/;
