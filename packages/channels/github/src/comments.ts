import { splitReply } from '@tarn-code/channel-base/replies/splitReply';
import { findCode, passCode, toggleCodeFenceState } from '@tarn-code/channel-base/text/codeRanges';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { maskSecrets } from '@tarn-code/core/utils/text/secretPatterns';
import { toGithubTime } from './cursor.ts';
import { githubApi, isSurelyUndone } from './githubApi.ts';
import type { GithubClient } from './githubClient.ts';
import type { PendingFinalDelivery } from './pendingDeliveries.ts';
import { readThreadNumber } from './threads.ts';

export interface CommentOptions {
  channelName: string;
  client: GithubClient;
  getBotUsername: () => string;
  log: (text: string) => void;
}

export interface CreateOptions {
  signal?: AbortSignal;
  /** Runs each single request. */
  track?: <Result>(request: () => Promise<Result>) => Promise<Result>;
}

/** The comments of the bot. */
export class Comments {
  private readonly options: CommentOptions;

  constructor(options: CommentOptions) {
    this.options = options;
  }

  /** Repeated only when the comment is certainly not there. */
  async createIssueComment(
    chatId: string,
    threadId: string | undefined,
    text: string,
    { signal, track = request => request() }: CreateOptions = {},
  ): Promise<unknown> {
    const path = this.locate(chatId, threadId);
    const { client, log } = this.options;
    const request = { method: 'POST', body: { body: text }, signal } as const;
    const create = () => track(() => client.request(path, request));
    const options = { mayRepeat: isSurelyUndone, signal, log };
    return (await githubApi(create, `createComment(${threadId})`, options)).data;
  }

  /** Whether the comment is there already. Only the bot's own ones can prove it. */
  async isPublished(
    { id, chatId, threadId, createdAt }: PendingFinalDelivery,
    signal?: AbortSignal,
  ): Promise<boolean> {
    const { client, getBotUsername, log } = this.options;
    const since = toGithubTime(Date.parse(createdAt) - CLOCK_TOLERANCE_MS);
    const path = `${this.locate(chatId, threadId)}?since=${since}&per_page=100`;
    const list = () => client.listAll(path, { signal });
    const comments = await githubApi(list, `listComments(${threadId})`, { signal, log });
    return comments.some(comment => {
      const author = readText(readMember(comment, 'user'), 'login') ?? '';
      const isOwn = author.toLowerCase() === getBotUsername().toLowerCase();
      return isOwn && (readText(comment, 'body') ?? '').trimEnd().endsWith(makeMarker(id));
    });
  }

  /** Fails for what is neither an issue nor a pull request. */
  locate(chatId: string, threadId: string | undefined): string {
    const { channelName } = this.options;
    if (!threadId)
      throw new Error(`[Channel:${channelName}] createIssueComment requires a threadId`);
    const number = readThreadNumber(threadId);
    if (number === undefined) {
      throw new Error(`[Channel:${channelName}] invalid threadId format: ${threadId}`);
    }
    return `/repos/${chatId}/issues/${number}/comments`;
  }
}

/** One comment for one answer, however long that is. Its last line says which answer it is. */
export function makeCommentText({
  id,
  fullText,
  sourceLabel,
  actor,
  triggerKind,
}: PendingFinalDelivery): string {
  // Of what somebody has to allow he reads everything, and its secrets are hidden already.
  const shown = triggerKind === 'question' ? fullText : maskSecrets(fullText, '***');
  const safe = callNobodyElse(shown, actor);
  const [start = '', ...others] = splitReply(safe, { limit: MAX_TEXT_LENGTH });
  const text = others.length > 0 ? `${start}\n\n*The rest is too long for a comment.*` : start;
  // Inside of a block of code everybody would read the marker.
  const fence = toggleCodeFenceState(text, undefined);
  return [
    formatMarkdownAttributedText(text, sourceLabel),
    ...(fence ? [fence] : []),
    '',
    makeMarker(id),
  ].join('\n');
}

/**
 * Other programs obey what an account with rights writes, such as "@dependabot merge" or "/approve", and a stranger's
 * issue may have put that into the agent's mouth. As code it calls nobody.
 */
function callNobodyElse(text: string, actor: string | undefined): string {
  const code = findCode(text);
  const isPaired = passCode(code);
  const isInCode = passCode(code);
  // Beside a backtick without a partner, or a tag, another one may begin no code.
  const isUnclear =
    text.includes('<') || Array.from(text.matchAll(/`+/g)).some(({ index }) => !isPaired(index));
  return text.replace(CALL, (call, index: number) => {
    // Some programs read the raw lines of a comment, also those of its code.
    if (isInCode(index)) return call.startsWith('/') ? ` ${call}` : call;
    if (call.slice(1).toLowerCase() === actor) return call;
    const beside = text.charAt(index - 1) + text.charAt(index + call.length);
    return isUnclear || /[`\\]/.test(beside)
      ? call.replace(/^(?:[@/]|&[^;]+;)/, '$&\u200b')
      : `\`${call}\``;
  });
}

// "@name", "&#64;name", and "/command" at the beginning of a line.
const CALL =
  /(?:(?<![\w/.@-])@|&(?:#0*64|#x0*40|commat);)\w[\w/-]*|\/(?<=^[ \t]*\/)[a-z][\w-]*(?=\s|$)/gim;

/** Which answer of a bot like this one it is. */
export function readMarker(text: string): string | undefined {
  return /<!-- tarn:([\da-f]{64}) -->\s*$/.exec(text)?.[1];
}

function makeMarker(id: string): string {
  return `<!-- tarn:${id} -->`;
}

function formatMarkdownAttributedText(text: string, sourceLabel: string | undefined): string {
  if (!sourceLabel) return text;
  return `${sourceLabel.replace(/[\\`*_{}[\]()#+!<>|~]/g, '\\$&')}\n\n${text}`;
}

/** GitHub takes 65,536 characters. */
const MAX_TEXT_LENGTH = 60_000;
const CLOCK_TOLERANCE_MS = 60_000;
