/*
 * Each operation turns its arguments into command words, runs the configured executable once with
 * them and hands back the parsed JSON of its output. Nearly everything goes through `run`, which
 * puts the profile arguments in front and lets `parseOutput` judge the answer; the reading
 * operations then pick an id, a task or Markdown out of it. Following messages is the exception:
 * it starts a process of its own and turns each line into an event. Nothing in the object changes
 * after construction.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import { runSkivProcess, SkivCommandError } from './commandProcess.ts';
import {
  COMMAND_WORDS,
  type HistoryPageRequest,
  type MessagePlace,
  type QuotedMessage,
} from './commandWords.ts';
import { type SkivEventSubscription, startSkivEventProcess } from './eventProcess.ts';
import {
  parseSkivImEvent,
  type SkivImMessage,
  type SkivImSource,
  type SkivImTarget,
} from './imEvents.ts';
import {
  findExactOpenChimewellId,
  findMarkdown,
  findTodoDetail,
  resolveProfile,
  type SkivProfile,
} from './jsonSearch.ts';
import { listTodoPages, parseTodoTask, type SkivTodoTask } from './todoListing.ts';

export interface SkivClientOptions {
  executable: string;
  profile?: string | undefined;
}

/** What can be done on the work platform. No operation tries again by itself. */
export class SkivClient {
  readonly profile: string | undefined;
  private readonly executable: string;

  constructor({ executable, profile }: SkivClientOptions) {
    // The comma is looked for before trimming, and the check runs before anything is stored: "a,b"
    // throws, while " a " is accepted and kept as "a".
    if (profile?.includes(',')) {
      throw new Error('SKIV channel profile must select exactly one login profile.');
    }
    this.executable = executable;
    // A blank profile counts as none. `||` is needed here, as trimming "  " gives an empty string,
    // which `??` would keep.
    this.profile = profile?.trim() || undefined;
  }

  /** Runs a short command, and gives its answer. `scoped`: it is about one login. */
  async run(words: readonly string[], signal?: AbortSignal, scoped = true): Promise<unknown> {
    const args = [...(scoped ? this.profileArgs() : []), ...words];
    return parseOutput((await runSkivProcess(this.executable, args, signal)).stdout);
  }

  /** The login for which all other commands run. */
  async findProfile(signal?: AbortSignal): Promise<SkivProfile | undefined> {
    // Not scoped: the configured profile is matched against this listing by `resolveProfile`, so
    // the listing must not depend on it.
    const listing = await this.run(COMMAND_WORDS.listProfiles(), signal, false);
    return resolveProfile(listing, this.profile);
  }

  /** `onMessage` is awaited before the next message is read. */
  subscribeToIm(
    source: SkivImSource,
    onMessage: (message: SkivImMessage) => unknown,
    onError: (error: Error) => void,
  ): SkivEventSubscription {
    const args = [...this.profileArgs(), ...COMMAND_WORDS.followMessages(source)];
    // The result of `onMessage` is returned and not dropped, since the event process can only wait
    // for a promise that it gets.
    const onLine = (line: string) => onMessage(parseSkivImEvent(line));
    return startSkivEventProcess(this.executable, args, onLine, onError);
  }

  /**
   * Nothing here makes or remembers a `uuid`. Who sends the same text again after a doubtful
   * failure has to pass the same id again.
   */
  sendImMessage(target: SkivImTarget, text: string, uuid: string): Promise<unknown> {
    return this.run(COMMAND_WORDS.sendMessage(target, text, uuid));
  }

  replyToImMessage(quoted: QuotedMessage, text: string, uuid: string): Promise<unknown> {
    return this.run(COMMAND_WORDS.replyToMessage(quoted, text, uuid));
  }

  listImMessages(request: HistoryPageRequest, signal?: AbortSignal): Promise<unknown> {
    return this.run(COMMAND_WORDS.listMessages(request), signal);
  }

  addImReaction(place: MessagePlace, name: string, uuid: string): Promise<unknown> {
    return this.run(COMMAND_WORDS.changeReaction('add', place, name, uuid));
  }

  removeImReaction(place: MessagePlace, name: string, uuid: string): Promise<unknown> {
    return this.run(COMMAND_WORDS.changeReaction('remove', place, name, uuid));
  }

  /** By this id people can be written to. */
  async findOpenId(userId: string): Promise<string | undefined> {
    const user = await this.run(COMMAND_WORDS.findUser(userId));
    return findExactOpenChimewellId(user, userId);
  }

  listTodoTasks(signal?: AbortSignal): Promise<SkivTodoTask[]> {
    // The signal is used twice: it goes to the command of each page, and the paging loop looks at
    // it between pages.
    return listTodoPages(
      (page, size) => this.run(COMMAND_WORDS.listTodos(page, size), signal),
      signal,
    );
  }

  async readTodoTask(taskId: string, signal?: AbortSignal): Promise<SkivTodoTask | undefined> {
    const response = await this.run(COMMAND_WORDS.readTodo(taskId), signal);
    // The id that was asked for stands in when the detail has none. So undefined means that no
    // record was found, not that its id was missing.
    return parseTodoTask(findTodoDetail(response), taskId);
  }

  addTodoComment(taskId: string, text: string, uuid: string): Promise<unknown> {
    return this.run(COMMAND_WORDS.commentTodo(taskId, text, uuid));
  }

  /** As Markdown. */
  async readDocument(documentId: string, signal?: AbortSignal): Promise<string> {
    // An answer in which no Markdown is found reads as an empty document, not as an error.
    return findMarkdown(await this.run(COMMAND_WORDS.readDocument(documentId), signal)) ?? '';
  }

  replyToComment(
    documentId: string,
    commentKey: string,
    text: string,
    uuid: string,
  ): Promise<unknown> {
    return this.run(COMMAND_WORDS.replyToComment(documentId, commentKey, text, uuid));
  }

  private profileArgs(): string[] {
    return this.profile === undefined ? [] : COMMAND_WORDS.profileArgs(this.profile);
  }
}

/**
 * That the process ended well is not enough, so its text is judged too: it must be JSON, and must
 * not report a failure itself.
 */
export function parseOutput(stdout: string): unknown {
  const text = stdout.trim();
  // The outcome is 'unknown' because the command did run: a message may have been sent although
  // nothing was printed.
  if (!text) throw new SkivCommandError('SKIV returned an empty response.', 'unknown');
  let response: unknown;
  try {
    response = JSON.parse(text);
  } catch (error) {
    const reason = `SKIV returned invalid JSON: ${getErrorMessage(error)}`;
    throw new SkivCommandError(reason, 'unknown');
  }
  // Only a literal `false` is a failure. `{}`, a list and `{"success":true}` all pass, so answers
  // without this member need no special case.
  if (isRecord(response) && readMember(response, 'success') === false) {
    throw new Error('SKIV request failed.');
  }
  return response;
}
