import { type ChannelConfig, findGroupConfig } from '@tarn-code/channel-base/config/channelConfig';
import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { addRecent, type CursorKeeper, type DedupeKeys } from './cursor.ts';
import { githubApi, isOutOfReach } from './githubApi.ts';
import { type GithubAnswer, type GithubClient, GithubError, readList } from './githubClient.ts';
import type { GithubSettings } from './githubSettings.ts';
import { findLastEditor } from './lastEditor.ts';
import {
  buildRouteMetadata,
  extractFromSubjectUrl,
  type GithubIssue,
  type GithubThread,
  mentionsBot,
  removeHiddenText,
  removeMentions,
} from './threads.ts';

/** A text, comment or event that may be a request. */
export interface FoundMessage {
  envelope: ChannelEnvelope;
  issueNumber: number;
  dedupe: DedupeKeys;
  /** By GitHub's clock. */
  createdAt: number;
}

export interface PollingOptions {
  channelName: string;
  config: ChannelConfig;
  settings: GithubSettings;
  client: GithubClient;
  botUsername: string;
  cursor: CursorKeeper;
  signal: AbortSignal;
  log: (text: string) => void;
  /** Asks GitHub for the names that the repositories of the settings have now. */
  learnRepositories: () => Promise<void>;
  /** The account itself wrote it, after this service began. */
  onOwnComment: (thread: GithubThread, text: string) => void;
  /** Has everything stored when it returns: only then the cursor moves. */
  take: (messages: readonly FoundMessage[]) => void;
}

interface GithubThreadContext extends GithubThread {
  reason: string;
  /** What is new was created after this time. */
  windowSince: string;
  /** And not after this one: that is told by a later notification. */
  maxUpdatedAt: string;
  /** Read when the thread is seen for the first time. */
  issue?: GithubIssue;
  /** Who has asked in this round. */
  introduced: Set<string>;
}

interface Notification {
  id: string;
  reason: string;
  updatedAt: string;
  thread: GithubThread | undefined;
}

/** Reads the notifications of the account, and finds out what is new in their threads. */
export class NotificationPolling {
  private readonly options: PollingOptions;
  /** The answer that GitHub has given last; nothing when it has to be read again. */
  private lastModified: string | undefined;
  /** Those of the last round that need no second look, by their state at that time. */
  private seen: ReadonlySet<string> = new Set();
  /** Who has asked in which thread. What stands above the comments was told to the agent then. */
  private readonly introduced = new Set<string>();
  /** Repositories of which the operator knows that nobody there gets an answer. */
  private readonly strange = new Set<string>();
  private readonly startedAt: number;

  constructor(options: PollingOptions) {
    this.options = options;
    this.startedAt = options.client.now();
  }

  /** One round. Gives how long GitHub wants to be left alone. */
  async poll(): Promise<number> {
    const { client, cursor } = this.options;
    const path = `/notifications?all=true&per_page=50&since=${cursor.windowSince}`;
    const headers = this.lastModified && { 'If-Modified-Since': this.lastModified };
    const answer = await this.call('listNotifications', signal =>
      client.request(path, { signal, ...(headers && { headers }) }),
    );
    const seconds = Number(answer.headers.get('x-poll-interval'));
    const waitMs = (seconds > 0 ? Math.min(seconds, 3_600) : 60) * 1_000;
    if (answer.status === 304) return waitMs;
    this.lastModified = undefined;
    const further = await this.call('listNotifications', signal =>
      client.listFurther(path, answer, { signal }),
    );
    const found = [...readList(answer), ...further].flatMap(item => readNotification(item) ?? []);
    await this.followAll(found, readTime(answer));
    this.lastModified = answer.headers.get('last-modified') ?? undefined;
    return waitMs;
  }

  /** One thread that can't be read stops no other, but the cursor: it is read again. */
  private async followAll(found: readonly Notification[], askedAt: string): Promise<void> {
    const { cursor } = this.options;
    const notifications = found.toSorted((a, b) => compareTimes(a.updatedAt, b.updatedAt));
    const newest = notifications.at(-1)?.updatedAt ?? askedAt;
    const maxUpdatedAt = compareTimes(newest, askedAt) > 0 ? newest : askedAt;
    const { windowSince } = cursor;
    const seen = new Set<string>();
    let failure: unknown;
    for (const notification of notifications) {
      const { id, updatedAt, reason, thread } = notification;
      const state = `${id} ${updatedAt}`;
      try {
        const isNew = !this.seen.has(state);
        if (thread && isNew && (await this.isWanted(thread, reason))) {
          const introduced = new Set<string>();
          await this.follow({ ...thread, reason, windowSince, maxUpdatedAt, introduced });
        }
        seen.add(state);
        if (!failure) cursor.moveTo(updatedAt);
        // After a long time there may be thousands.
        if (seen.size % SAVED_AFTER === 0) cursor.save();
      } catch (error) {
        failure ??= error;
        if (isGeneral(error)) break;
      }
    }
    this.seen = seen;
    cursor.save();
    if (failure) throw failure;
  }

  private async isWanted({ chatId }: GithubThread, reason: string): Promise<boolean> {
    const { config, settings, learnRepositories, log } = this.options;
    if (settings.reasonFilter && !settings.reasonFilter.has(reason)) return false;
    if (config.groupPolicy !== 'allowlist') return config.groupPolicy !== 'disabled';
    const isKnown = () => Object.hasOwn(config.groups, chatId);
    if (isKnown()) return true;
    if (this.strange.has(chatId) || this.strange.size >= MAX_STRANGE) return false;
    // One of them may have got a new name.
    await learnRepositories();
    if (isKnown()) return true;
    this.strange.add(chatId);
    log(`${chatId} is not in "groups", so nobody there gets an answer`);
    return false;
  }

  private async follow(context: GithubThreadContext): Promise<void> {
    const { log, take } = this.options;
    const group = findGroupConfig(this.options.config, context.chatId);
    const requiresMention = group?.requireMention !== false;
    try {
      const body = await this.tryFirstContactBody(context, requiresMention);
      const comments = await this.fetchNewComments(context, requiresMention);
      const events = await this.fetchNewEvents(context);
      const later = [...comments, ...events].toSorted((a, b) => a.createdAt - b.createdAt);
      take([...(body ? [body] : []), ...later]);
      for (const key of context.introduced) addRecent(this.introduced, key);
    } catch (error) {
      if (!isOutOfReach(error)) throw error;
      log(`${context.chatId} ${context.threadId} can't be read: ${getErrorMessage(error)}`);
    }
  }

  /** The text of an issue or pull request counts once, as its first message. */
  private async tryFirstContactBody(
    context: GithubThreadContext,
    requiresMention: boolean,
  ): Promise<FoundMessage | undefined> {
    const { botUsername, cursor } = this.options;
    const { chatId, threadId, issueNumber } = context;
    const key = `${chatId}|${threadId}`;
    if (cursor.has('dispatchedBodies', key)) return undefined;
    const issue = await this.readIssue(context);
    context.issue = issue;
    // People wrote it before there was anybody to answer.
    const isOld = compareTimes(issue.createdAt, cursor.metaFloor) < 0;
    if (isOld || isSameLogin(issue.author, botUsername)) return undefined;
    const isMentioned = mentionsBot(issue.body, botUsername);
    if (requiresMention && !isMentioned) return undefined;
    if (await this.isForged(issue.nodeId, issue.author)) {
      cursor.apply({ dispatchedBodies: [key] });
      return undefined;
    }
    const envelope = this.makeEnvelope(context, {
      author: issue.author,
      isFromBot: issue.isFromBot,
      messageId: `issue-body-${issueNumber}`,
      text: issue.body,
      isMentioned,
      // It says itself what it is about, but for the title.
      issue: { ...issue, body: '' },
    });
    return {
      envelope,
      issueNumber,
      dedupe: { dispatchedBodies: [key] },
      createdAt: Date.parse(issue.createdAt) || 0,
    };
  }

  private async readIssue({ chatId, threadId, issueNumber }: GithubThread): Promise<GithubIssue> {
    const { client } = this.options;
    const { data } = await this.call(`readIssue(${threadId})`, signal =>
      client.request(`/repos/${chatId}/issues/${issueNumber}`, { signal }),
    );
    return {
      author: readLogin(data, 'user'),
      isFromBot: isBot(data, 'user'),
      title: readText(data, 'title') ?? '',
      body: removeHiddenText(readText(data, 'body') ?? ''),
      createdAt: readText(data, 'created_at') ?? '',
      nodeId: readText(data, 'node_id'),
    };
  }

  /** What somebody else has written into a comment is no word of its author. */
  private async isForged(nodeId: string | undefined, author: string): Promise<boolean> {
    const { client, log } = this.options;
    if (nodeId === undefined) return false;
    const editor = await this.call(`findLastEditor(${nodeId})`, signal =>
      findLastEditor(client, nodeId, signal),
    );
    if (editor === undefined || isSameLogin(editor, author)) return false;
    log(`a text of ${author} was changed by ${editor}, so it gets no answer`);
    return true;
  }

  private async fetchNewComments(
    context: GithubThreadContext,
    requiresMention: boolean,
  ): Promise<FoundMessage[]> {
    const { botUsername, client, cursor, onOwnComment } = this.options;
    const { chatId, threadId, issueNumber, windowSince, issue } = context;
    const path = `/repos/${chatId}/issues/${issueNumber}/comments?since=${windowSince}&per_page=100`;
    const comments = await this.call(`listComments(${threadId})`, signal =>
      client.listAll(path, { signal }),
    );
    const found = comments.flatMap(comment => {
      const id = readMember(comment, 'id');
      const at = readText(comment, 'created_at') ?? '';
      const author = readLogin(comment, 'user');
      const body = readText(comment, 'body') ?? '';
      if (typeof id !== 'number' || !isInWindow(at, context)) return [];
      const createdAt = Date.parse(at) || 0;
      if (isSameLogin(author, botUsername)) {
        if (createdAt > this.startedAt) onOwnComment(context, body);
        return [];
      }
      const text = removeHiddenText(body);
      const isMentioned = mentionsBot(text, botUsername);
      // Many notice only afterwards that they have forgotten the mention, and add it.
      const asIs = `${id} ${readText(comment, 'updated_at') ?? at}`;
      const key = isMentioned || !requiresMention ? `${id}` : asIs;
      if ([`${id}`, key].some(it => cursor.has('dispatchedComments', it))) return [];
      const messageId = `${id}`;
      const isFromBot = isBot(comment, 'user');
      const facts = { author, isFromBot, messageId, text, isMentioned, issue };
      const envelope = this.makeEnvelope(context, facts);
      const dedupe = { dispatchedComments: [key] };
      const isEdited = (readText(comment, 'updated_at') ?? at) !== at;
      const editedId = isEdited ? readText(comment, 'node_id') : undefined;
      return { message: { envelope, issueNumber, dedupe, createdAt }, author, editedId };
    });
    const genuine: FoundMessage[] = [];
    for (const { message, author, editedId } of found) {
      if (await this.isForged(editedId, author)) cursor.apply(message.dedupe);
      else genuine.push(message);
    }
    return genuine;
  }

  /** The reason of a notification stays the same for weeks. Only the event tells that somebody asked now. */
  private async fetchNewEvents(context: GithubThreadContext): Promise<FoundMessage[]> {
    const { botUsername, cursor } = this.options;
    const { issueNumber, issue, threadId } = context;
    const events = await this.call(`listEvents(${threadId})`, signal =>
      this.listNewestEvents(context, signal),
    );
    return events.flatMap(event => {
      const id = readMember(event, 'id');
      const at = readText(event, 'created_at') ?? '';
      const request = REQUESTS[readText(event, 'event') ?? ''];
      if (typeof id !== 'number' || !request || !isInWindow(at, context)) return [];
      const isForBot = isSameLogin(readLogin(event, request.named), botUsername);
      const author = readLogin(event, request.by, 'actor');
      const isTaken = cursor.has('dispatchedEvents', `${id}`);
      if (!isForBot || isTaken || isSameLogin(author, botUsername)) return [];
      const { text, trigger } = request;
      const messageId = `event-${id}`;
      const isFromBot = isBot(event, request.by, 'actor');
      const found = { author, isFromBot, messageId, text, isMentioned: true, trigger, issue };
      const envelope = this.makeEnvelope(context, found);
      envelope.bypassMessagePrefix = true;
      const dedupe = { dispatchedEvents: [`${id}`] };
      return { envelope, issueNumber, dedupe, createdAt: Date.parse(at) || 0 };
    });
  }

  /** The oldest stand on the first page, and long discussions have many. */
  private async listNewestEvents(
    context: GithubThreadContext,
    signal: AbortSignal,
  ): Promise<unknown[]> {
    const { client } = this.options;
    const path = `/repos/${context.chatId}/issues/${context.issueNumber}/events?per_page=100`;
    const first = await client.request(path, { signal });
    const found: unknown[] = [];
    for (let page = readLastPage(first); page > 1; page--) {
      const events = readList(await client.request(`${path}&page=${page}`, { signal }));
      found.unshift(...events);
      const oldest = readText(events[0], 'created_at') ?? '';
      if (compareTimes(oldest, context.windowSince) <= 0) return found;
    }
    return [...readList(first), ...found];
  }

  private makeEnvelope(context: GithubThreadContext, message: MessageFacts): ChannelEnvelope {
    const { author, isFromBot, messageId, text, isMentioned, issue } = message;
    const { trigger = isMentioned ? 'mention' : context.reason } = message;
    const introduction = `${context.chatId}|${context.threadId}|${author}`;
    const isIntroduced = [this.introduced, context.introduced].some(it => it.has(introduction));
    if (isMentioned) context.introduced.add(introduction);
    return {
      channelName: this.options.channelName,
      senderId: author.toLowerCase() || 'unknown',
      senderName: author || 'unknown',
      chatId: context.chatId,
      threadId: context.threadId,
      messageId,
      text: removeMentions(text, this.options.botUsername),
      isGroup: true,
      isMentioned,
      isReplyToBot: false,
      isFromBot,
      metadata: buildRouteMetadata(context, trigger, isIntroduced ? undefined : issue),
    };
  }

  private call<Result>(
    label: string,
    request: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const { signal, log } = this.options;
    const mayRepeat = (error: unknown) => !isOutOfReach(error);
    return githubApi(() => request(signal), label, { signal, log, mayRepeat });
  }
}

interface MessageFacts {
  author: string;
  isFromBot: boolean;
  messageId: string;
  text: string;
  isMentioned: boolean;
  trigger?: string;
  /** Told to the agent when it may not know it yet. */
  issue: GithubIssue | undefined;
}

/** Events that ask somebody for work, and where they say who it is, and who wants it. */
const REQUESTS: Readonly<
  Record<string, { named: string; by: string; text: string; trigger: string } | undefined>
> = Object.assign(Object.create(null), {
  assigned: {
    named: 'assignee',
    by: 'assigner',
    text: 'This was assigned to you. Do the work that it describes.',
    trigger: 'assign',
  },
  review_requested: {
    named: 'requested_reviewer',
    by: 'review_requester',
    text: 'Your review of this pull request was requested.',
    trigger: 'review_requested',
  },
});

function readNotification(item: unknown): Notification | undefined {
  const id = readText(item, 'id');
  const updatedAt = readText(item, 'updated_at');
  if (id === undefined || updatedAt === undefined || Number.isNaN(Date.parse(updatedAt))) {
    return undefined;
  }
  const url = readText(readMember(item, 'subject'), 'url') ?? '';
  const reason = readText(item, 'reason') ?? '';
  return { id, updatedAt, reason, thread: extractFromSubjectUrl(url) };
}

/** It has to do with the connection, the login or the disk, so the other threads would fail as well. */
function isGeneral(error: unknown): boolean {
  return !(error instanceof GithubError) || error.status === undefined || error.status === 401;
}

function isInWindow(time: string, { windowSince, maxUpdatedAt }: GithubThreadContext): boolean {
  if (time === '') return true;
  return compareTimes(time, windowSince) > 0 && compareTimes(time, maxUpdatedAt) <= 0;
}

function readLogin(value: unknown, ...members: readonly string[]): string {
  const logins = members.map(member => readText(readMember(value, member), 'login'));
  return logins.find(Boolean) ?? '';
}

/** Another program, such as a workflow. */
function isBot(value: unknown, ...members: readonly string[]): boolean {
  const people = members.map(member => readMember(value, member));
  return readText(people.find(Boolean), 'type') === 'Bot';
}

function isSameLogin(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase();
}

function compareTimes(a: string, b: string): number {
  return (Date.parse(a) || 0) - (Date.parse(b) || 0);
}

function readTime({ headers }: GithubAnswer): string {
  const time = Date.parse(headers.get('date') ?? '');
  return new Date(Number.isNaN(time) ? 0 : time).toISOString();
}

function readLastPage({ headers }: GithubAnswer): number {
  const link = headers.get('link') ?? '';
  return Number(/[?&]page=(\d{1,9})(?!\d)[^>]{0,1000}>;\s*rel="last"/.exec(link)?.[1] ?? 1);
}

const SAVED_AFTER = 100;
/** Each is looked up, and anybody can call the bot. */
const MAX_STRANGE = 20;
