// What a client needs of records to find its way in a long session, without the records.
import { readText } from '../../utils/json/members.ts';
import type { ChatRecord } from '../records/chatRecord.ts';
import {
  isUserPromptSubmitContextPartText,
  projectTypedPrompt,
  stripGeneratedAttachmentTokens,
} from '../replay/userDisplay.ts';
import { compactPreviewText } from '../store/previewText.ts';
import type { IndexEntry } from './transcriptIndex.ts';

export type NavigationKind = 'prompt' | 'scheduled' | 'realtime';

/** What kind of turn a record opens, if it opens one. */
export function getNavigationKind({
  type,
  subtype,
}: Pick<IndexEntry, 'type' | 'subtype'>): NavigationKind | undefined {
  if (type !== 'user') return undefined;
  if (subtype === undefined) return 'prompt';
  if (subtype === 'cron') return 'scheduled';
  return subtype === 'realtime_message' ? 'realtime' : undefined;
}

export function projectNavigationLabel(record: ChatRecord, kind: NavigationKind): string {
  const text =
    kind === 'scheduled'
      ? (readText(record.systemPayload, 'displayText') ?? '')
      : getTypedText(record);
  return compactPreviewText(text, MAX_LABEL_LENGTH) || EMPTY_LABELS[kind];
}

const MAX_LABEL_LENGTH = 160;

const EMPTY_LABELS: Record<NavigationKind, string> = {
  prompt: 'Prompt',
  scheduled: 'Scheduled prompt',
  realtime: 'Realtime message',
};

/** A longer preview of the same record; nothing when it has no text. */
export function projectNavigationDetail(record: ChatRecord): string | undefined {
  const texts = (record.message?.parts ?? []).flatMap(part =>
    part.thought ? [] : (part.text ?? []),
  );
  const text = stripGeneratedAttachmentTokens(texts.join(' '), record.systemPayload);
  return compactPreviewText(text, MAX_DETAIL_LENGTH) || undefined;
}

const MAX_DETAIL_LENGTH = 240;

function getTypedText(record: ChatRecord): string {
  const { displayText, parts } = projectTypedPrompt(record);
  if (displayText !== undefined) return displayText;
  return parts
    .flatMap(({ text }) => (text && !isUserPromptSubmitContextPartText(text) ? text : []))
    .join(' ');
}
