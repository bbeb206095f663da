import { chmodSync, existsSync, readFileSync } from 'node:fs';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeLineSync } from '@tarn-code/core/utils/files/jsonl';
import { readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { makeSourceKey } from './inboundTasks.ts';
import { hashText, type Reply } from './pendingDeliveries.ts';
import { openStateFolder } from './stateFiles.ts';
import { readThreadNumber } from './threads.ts';

/** "posting" comes before the comment, "posted" behind it. "expired": GitHub has refused it for a day. */
export type PublicationOutcome = 'posting' | 'posted' | 'suppressed' | 'expired';

export interface PublicationAuditRecord {
  at: string;
  channel: string;
  triggerKind?: string;
  repository: string;
  number?: number;
  sessionId: string;
  sourceMessageId?: string;
  actor?: string;
  threadId: string;
  bodySha256: string;
  bodyChars: number;
  outcome: PublicationOutcome;
  pendingId?: string;
}

/** Tells its user what was published, and a later start what needs no second answer. It only grows. */
export class PublicationAudit {
  private readonly path: string;
  private readonly channelName: string;
  private readonly log: (text: string) => void;

  constructor(path: string, channelName: string, log: (text: string) => void) {
    this.path = path;
    this.channelName = channelName;
    this.log = log;
  }

  /** Never fails: a missing line stops no answer. */
  recordPublicationAudit(reply: Reply, outcome: PublicationOutcome, pendingId?: string): void {
    const base = buildPublicationAuditBase(this.channelName, reply);
    const record: PublicationAuditRecord = {
      at: new Date().toISOString(),
      ...base,
      outcome,
      ...(pendingId !== undefined && { pendingId }),
    };
    try {
      openStateFolder(this.path);
      writeLineSync(this.path, record);
      chmodSync(this.path, 0o600);
    } catch (error) {
      const reason = sanitizeLogText(getErrorMessage(error), 200);
      this.log(`publication audit write failed: ${reason}`);
    }
  }

  hasPostedPublicationAudit(pendingId: string): boolean {
    return this.listOutcomes(pendingId).includes('posted');
  }

  /** What has become of a delivery so far. */
  listOutcomes(pendingId: string): string[] {
    try {
      return this.read()
        .filter(record => readText(record, 'pendingId') === pendingId)
        .map(record => readText(record, 'outcome') ?? '');
    } catch {
      return [];
    }
  }

  /** The messages that were answered, or are being answered. Fails when the file can't be read. */
  readPublicationAuditKeys(): ReadonlySet<string> {
    const answered = this.read().filter(record =>
      ['posted', 'suppressed', 'posting'].includes(readText(record, 'outcome') ?? ''),
    );
    return new Set(
      answered.map(record =>
        makeSourceKey({
          chatId: readText(record, 'repository') ?? '',
          threadId: readText(record, 'threadId'),
          messageId: readText(record, 'sourceMessageId'),
        }),
      ),
    );
  }

  private read(): unknown[] {
    if (!existsSync(this.path)) return [];
    const lines = readFileSync(this.path, 'utf8').split('\n');
    return lines.flatMap(line => parseJson(line) ?? []);
  }
}

/** Holds the hash and the length of the text, and not the text. */
function buildPublicationAuditBase(channel: string, reply: Reply) {
  const { chatId, threadId, sessionId, sourceMessageId, actor, triggerKind, fullText } = reply;
  const number = readThreadNumber(threadId);
  return {
    channel,
    ...(triggerKind !== undefined && { triggerKind }),
    repository: chatId,
    ...(number !== undefined && { number }),
    sessionId,
    ...(sourceMessageId !== undefined && { sourceMessageId }),
    ...(actor !== undefined && { actor }),
    threadId,
    bodySha256: hashText(fullText),
    bodyChars: [...fullText].length,
  };
}
