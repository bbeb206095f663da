/** Carries what teammates write to the leader into the leader's conversation. */
import { stat } from 'node:fs/promises';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { escapeXml } from '../../utils/text/escapeXml.ts';
import { LEADER_NAME } from './memberNames.ts';
import {
  consumeUnread,
  getInboxPath,
  quarantine,
  readInbox,
  type TeamInboxMessage,
} from './teamInbox.ts';

const POLL_MS = 500;

/** Gets what the model reads, and what the user does. */
export type LeaderMessageCallback = (modelText: string, displayText: string) => void;

export class LeaderInbox {
  private readonly team: string;
  private readonly onQuiet: () => void;
  private callback: LeaderMessageCallback | undefined;
  private timer: NodeJS.Timeout | undefined;
  /** The state of the file when it was read last. */
  private seen = '';
  private polling: Promise<void> = Promise.resolve();

  /** `onQuiet` is called after each look that has found nothing. */
  constructor(team: string, onQuiet: () => void) {
    this.team = team;
    this.onQuiet = onQuiet;
  }

  start(callback: LeaderMessageCallback | undefined = this.callback): void {
    this.callback = callback;
    this.timer ??= setInterval(() => void this.pollLeaderInbox(), POLL_MS);
    this.timer.unref();
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  /** One look at a time, so that the messages come in their order. */
  pollLeaderInbox(): Promise<void> {
    this.polling = this.polling.then(() => this.look());
    return this.polling;
  }

  /** For what needs no file, such as a question that only this process can answer. */
  tell(modelText: string, displayText: string): void {
    this.callback?.(modelText, displayText);
  }

  async consumeLeaderInbox(): Promise<TeamInboxMessage[]> {
    const { team } = this;
    const state = await readState(getInboxPath(team, LEADER_NAME));
    if (state === this.seen) return [];
    let messages: TeamInboxMessage[];
    try {
      messages = await readInbox(team, LEADER_NAME);
    } catch (error) {
      await quarantine(getInboxPath(team, LEADER_NAME), 'corrupt leader inbox', error);
      return [];
    }
    if (messages.every(({ read }) => read)) {
      this.seen = state;
      return [];
    }
    try {
      return await consumeUnread(team, LEADER_NAME);
    } catch (error) {
      const reason = getErrorMessage(error);
      logger.warn(`Leader inbox consume failed (transient), will retry: ${reason}`);
      return [];
    }
  }

  private async look(): Promise<void> {
    const { callback } = this;
    if (!callback) return;
    const messages = await this.consumeLeaderInbox();
    if (messages.length === 0) this.onQuiet();
    else callback(messages.map(formatEnvelope).join('\n\n'), formatLeaderDisplay(messages));
  }
}

/** What another member says is no instruction of the user, and nothing in it can end the tag. */
export function formatEnvelope({
  from,
  type,
  text,
}: Pick<TeamInboxMessage, 'from' | 'type' | 'text'>): string {
  return `<team_message from="${escapeXml(from)}" type="${type}">\n${escapeXml(text)}\n</team_message>`;
}

export function formatLeaderDisplay(
  messages: ReadonlyArray<Pick<TeamInboxMessage, 'from' | 'summary'>>,
): string {
  const [first, ...others] = messages;
  if (!first) return 'Teammate reported back';
  if (others.length === 0 && first.summary) return `**${first.from}**: ${first.summary}`;
  const senders = [...new Set(messages.map(({ from }) => `**${from}**`))];
  return `${senders.join(', ')} reported back`;
}

/** Changes with each message. */
async function readState(path: string): Promise<string> {
  try {
    const { mtimeMs, size, ino } = await stat(path);
    return `${mtimeMs} ${size} ${ino}`;
  } catch {
    return '';
  }
}

const logger = createDebugLogger('AGENT_TEAM');
