/*
 * Saves conversations under names, lists and deletes them, and begins a session with one of them.
 * Saving stores the model's history together with the texts the user saw; restoring parts the two
 * again, giving the plain history to the client and the recorder and the visible texts to the
 * screen. Startup entries belong to a session and not to the conversation, so they are exchanged
 * on the way back. Names live in file names, from which the list and the completion decode them.
 */
import { readdir } from 'node:fs/promises';
import type { Config } from '@tarn-code/core/config/config';
import { CompressionStatus } from '@tarn-code/core/engine/compression/compressionStatus';
import type { Content, Part } from '@tarn-code/core/engine/content/contentTypes';
import { getStartupContextLength } from '@tarn-code/core/engine/content/startupEntries';
import { stripSystemReminderBlocks } from '@tarn-code/core/engine/content/systemReminderTags';
import { Logger } from '@tarn-code/core/sessions/messageLog';
import { readText } from '@tarn-code/core/utils/json/members';
import { t } from '../../i18n/translate.ts';
import type { HistoryItemContent } from '../../ui/history/historyItem.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction, CommandCompletion } from '../model/slashCommand.ts';
import { changeSession } from '../shared/changeSession.ts';

/** Begins a session with a conversation that was saved under a name. */
export const restore: CommandAction = async (context, args) => {
  const { config } = context.services;
  const name = args.trim();
  if (!config) return failWith(t('Config is not available.'));
  if (!name) return listCheckpoints(config);
  const saved = await (await openLog(config)).loadCheckpoint(name);
  // An empty checkpoint and a missing one are treated alike.
  if (saved.length === 0) return failWith(t('Nothing is saved as "{{name}}".', { name }));
  return changeSession(context, undefined, show => {
    const client = config.getLlmClient();
    const current = client?.getHistoryShallow() ?? [];
    // The opening of the current session stays and the saved one goes. With two startup entries
    // now, and six saved entries of which two are startup, the new history has 2 + 4 = 6.
    const opening = current.slice(0, getStartupContextLength(current));
    const conversation: readonly SavedContent[] = saved.slice(getStartupContextLength(saved));
    const compressedHistory = [...opening, ...conversation.map(withoutDisplay)];
    // Client and recorder get the same list, so a later resume starts from what the model has now.
    client?.setHistory(compressedHistory);
    // A resume begins with it.
    config.getChatRecordingService()?.recordChatCompression({
      info: {
        originalTokenCount: 0,
        newTokenCount: 0,
        compressionStatus: CompressionStatus.COMPRESSED,
      },
      compressedHistory,
    });
    // Shows `conversation` and not the new history, because only the former still has the display
    // texts and lacks the opening.
    showConversation(conversation, show);
    return t('This session goes on from "{{name}}".', { name });
  });
};

/** With what the user has seen in place of a text that was made for the model. */
type SavedContent = Content & { displayText?: string };

/**
 * Keeps the display text out of what the model is sent.
 */
function withoutDisplay({ displayText: _, ...content }: SavedContent): Content {
  return content;
}

/** A skill stands in the conversation with its whole text, and was started by two words. */
async function addDisplayTexts(
  config: Config,
  history: readonly Content[],
): Promise<readonly SavedContent[]> {
  // Without a recorder there are no records, and the history is saved without display texts.
  const records = (await config.getChatRecordingService()?.readActiveTranscriptChain()) ?? [];
  // Keyed by the full text, since that is what a record and a history entry have in common. If two
  // records share a text, the later display text wins.
  const shown = new Map(
    records.flatMap(({ type, subtype, message, systemPayload }): Array<[string, string]> => {
      // News of the system are no words of the user.
      const isNews = subtype !== undefined && subtype !== 'mid_turn_user_message';
      // The empty string is a value here: it marks the message as one not to be shown, while
      // `undefined` means there is nothing special to show.
      const displayText = isNews ? '' : readText(systemPayload, 'displayText');
      if (type !== 'user' || displayText === undefined) return [];
      return [[joinTexts(message?.parts), displayText]];
    }),
  );
  return history.map(content => {
    const displayText = content.role === 'user' ? shown.get(joinTexts(content.parts)) : undefined;
    return displayText === undefined ? content : { ...content, displayText };
  });
}

/**
 * Thoughts and parts without text add nothing, so a message made only of tool calls gives an empty
 * string.
 */
function joinTexts(parts: readonly Part[] = []): string {
  return parts.flatMap(({ text, thought }) => (thought ? [] : (text ?? []))).join('');
}

/** What was said. What the tools did would have to be done again to be shown. */
function showConversation(
  conversation: readonly SavedContent[],
  show: (item: HistoryItemContent) => void,
): void {
  for (const { role, parts, displayText } of conversation) {
    // `??` lets an empty display text through, and the next line then skips the message. Without a
    // display text, the system reminders are cut out.
    const text = displayText ?? stripSystemReminderBlocks(joinTexts(parts)).trim();
    if (text) show({ type: role === 'model' ? 'vururi' : 'user', text });
  }
}

export const saveCheckpoint: CommandAction = async ({ services: { config } }, args) => {
  const name = args.trim();
  const history = config?.getLlmClient()?.getHistoryShallow() ?? [];
  if (!config || !name) return failWith(t('Give the conversation a name.'));
  // A history of startup entries alone is nothing worth a name.
  if (history.length <= getStartupContextLength(history)) {
    return failWith(t('There is no conversation to save yet.'));
  }
  const log = await openLog(config);
  // The order matters: what has the name now is read and stored under a free name before the new
  // conversation takes its place, so stopping in between loses neither name nor content.
  const replaced = await log.loadCheckpoint(name);
  // Looked up in any case, but used only if something is replaced.
  const older = await findFreeName(log, t('{{name}} (older)', { name }));
  if (replaced.length > 0) await log.saveCheckpoint(replaced, older);
  await log.saveCheckpoint(await addDisplayTexts(config, history), name);
  if (!(await log.checkpointExists(name))) {
    return failWith(t('The conversation could not be saved.'));
  }
  return inform(
    replaced.length > 0
      ? t('Saved as "{{name}}". What had this name is now "{{older}}".', { name, older })
      : t('Saved as "{{name}}".', { name }),
  );
};

/** What was saved goes only when the user deletes it. */
async function findFreeName(log: Logger, wanted: string): Promise<string> {
  let name = wanted;
  // Goes on until a name is free: "plan (older)", then "plan (older) 2", then "plan (older) 3".
  for (let count = 2; await log.checkpointExists(name); count++) name = `${wanted} ${count}`;
  return name;
}

export const deleteCheckpoint: CommandAction = async ({ services: { config } }, args) => {
  const name = args.trim();
  if (!config || !name) return failWith(t('Say which one.'));
  return (await (await openLog(config)).deleteCheckpoint(name))
    ? inform(t('Deleted: "{{name}}"', { name }))
    : failWith(t('Nothing is saved as "{{name}}".', { name }));
};

/**
 * Offers the saved names; without a config there are none to offer.
 */
export const completion: CommandCompletion = async ({ services: { config } }) =>
  config ? readNames(config) : [];

async function listCheckpoints(config: Config) {
  const names = await readNames(config);
  return inform(
    names.length > 0
      ? `${t('Saved conversations:')}\n${names.map(name => `- ${name}`).join('\n')}`
      : t('No conversation is saved. Save one with: /restore save <name>'),
  );
}

/** File names are written so that any name can be one. */
async function readNames(config: Config): Promise<string[]> {
  const folder = config.getStorage().getProjectTempCheckpointsDir();
  // A folder that can't be read, such as one not yet made, counts as empty.
  const files = await readdir(folder).catch(() => []);
  return files
    .filter(file => file.endsWith('.json'))
    .flatMap(file => {
      try {
        // Undoes the encoding: "a%20b.json" is listed as "a b".
        return decodeURIComponent(file.slice(0, -'.json'.length));
      } catch {
        // A malformed escape makes the decoding throw. Such a file is left out, and the rest of
        // the list survives.
        return [];
      }
    });
}

/**
 * Each call makes a log of its own and returns it only once it is initialised.
 */
async function openLog(config: Config): Promise<Logger> {
  const log = new Logger(config.getSessionId(), config.getStorage());
  await log.initialize();
  return log;
}
