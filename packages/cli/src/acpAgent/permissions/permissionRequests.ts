import { isDeepStrictEqual } from 'node:util';
import type { RequestPermissionRequest, RequestPermissionResponse } from '@agentclientprotocol/sdk';
import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import type { ToolCallContent } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { toDiffEntry, toTextEntry } from '@tarn-code/core/sessions/updates/toolResultContent';
import type {
  ExecConfirmationDetails,
  ToolCallConfirmationDetails,
} from '@tarn-code/core/tools/base/toolTypes';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { fenceText } from '@tarn-code/core/utils/text/fencedText';
import { redactSensitiveFields } from '../../daemonClient/events/redaction.ts';
import { describeQuestion, runsElsewhere } from '../../text/approvalQuestion.ts';
import { makePlanVisible } from '../../text/visiblePlan.ts';
import { makeCommandVisible, makeVisible, makeVisibleLine } from '../../text/visibleText.ts';
import type { AcpClient } from '../acpClient.ts';

export interface AskedCall {
  title: string;
  args: Readonly<Record<string, unknown>>;
  /** Of the session. */
  folder: string;
}

/** What the user reads before the answer, below the title. As much as in a terminal. */
export function buildPermissionRequestContent(
  details: ToolCallConfirmationDetails,
  call: AskedCall,
): ToolCallContent[] {
  const { autoModeFallback, warnings = [] } = details;
  return [
    ...(autoModeFallback ? [toTextEntry(autoModeFallback.message)] : []),
    ...warnings.map(text => toTextEntry(makeVisibleLine(text))),
    ...describeCall(details, call),
  ];
}

function describeCall(
  details: ToolCallConfirmationDetails,
  { title, args, folder }: AskedCall,
): ToolCallContent[] {
  const isInTitle = title.length <= TITLE_ROOM && !MARKDOWN_SIGN.test(title);
  switch (details.type) {
    case 'edit':
      return [
        ...describeHiddenSigns(details.fileDiff),
        toDiffEntry({
          path: details.filePath || details.fileName,
          fileDiff: details.fileDiff,
          oldText: details.originalContent ?? '',
          newText: details.newContent,
        }),
      ];
    case 'plan':
      return [toTextEntry(makePlanVisible(details.plan))];
    case 'info': {
      const isSaid = isInTitle && title.includes(makeVisibleLine(details.prompt));
      return [
        ...(isSaid ? [] : [toLiteralEntry(makeVisible(details.prompt))]),
        // The arguments may name no more than the file in which it stands.
        ...(details.script ? [toLiteralEntry(makeVisible(details.script))] : []),
      ];
    }
    case 'exec': {
      const isPlain = !runsElsewhere(details, folder) && !details.isBackground;
      // Some tools have the model's own words for the command in their title.
      const isSaid = isPlain && isInTitle && title.includes(makeVisibleLine(details.command));
      return isSaid ? [] : describeCommand(details, isPlain, folder);
    }
    case 'mcp': {
      // The title of a tool that only an agent has is its name.
      const isSaid = isInTitle && title.includes(makeVisibleLine(JSON.stringify(args)));
      const isShown = Object.keys(args).length === 0 || (isSaid && !isMasked(args));
      // A long title may hide which tool it is.
      const isNamed =
        details.toolDisplayName === details.toolName ||
        (isInTitle && title.includes(makeVisibleLine(details.toolDisplayName)));
      return [
        ...(isNamed ? [] : [toLiteralEntry(describeQuestion(details, folder))]),
        ...(isShown ? [] : [toLiteralEntry(makeVisible(JSON.stringify(args, undefined, 2)))]),
      ];
    }
    default:
      return [];
  }
}

/** An editor draws the new lines as they are: text that runs backwards reads as something else there. */
function describeHiddenSigns(fileDiff: string): ToolCallContent[] {
  const hidden = fileDiff.split('\n').flatMap(line => {
    if (!line.startsWith('+') || PLAIN_LINE.test(line)) return [];
    const shown = makeVisible(line);
    return shown === line ? [] : [shown];
  });
  if (hidden.length === 0) return [];
  const left = hidden.length - MAX_HIDDEN_LINES;
  return [
    toTextEntry('These new lines hold signs that an editor may not show:'),
    toLiteralEntry(hidden.slice(0, MAX_HIDDEN_LINES).join('\n')),
    ...(left > 0 ? [toTextEntry(`And ${left} more lines.`)] : []),
  ];
}

const PLAIN_LINE = /^[\t\x20-\x7e]{0,60}$/;
const MAX_HIDDEN_LINES = 20;

/** Pages show a question without its title, and with a mask over arguments such as `token`. */
function isMasked(args: AskedCall['args']): boolean {
  return !isDeepStrictEqual(redactSensitiveFields(args), args);
}

/** Where it runs stands behind it in the title, and is the first that gets lost there. */
function describeCommand(
  details: ExecConfirmationDetails,
  isPlain: boolean,
  folder: string,
): ToolCallContent[] {
  return [
    ...(isPlain ? [] : [toTextEntry(describeQuestion(details, folder))]),
    toLiteralEntry(makeCommandVisible(details.command)),
  ];
}

/** Clients take texts for Markdown, which can hide a part of what is to be approved. */
function toLiteralEntry(text: string): ToolCallContent {
  return toTextEntry(fenceText(text));
}

/** Editors give a title one row, and cut away what may be the dangerous end of it. */
const TITLE_ROOM = 80;
const MARKDOWN_SIGN = /[<&*_~`[\\]/;

/**
 * Puts one question after the other to the user of a client. A question that was given up makes room
 * at once, although an editor may still show it; a daemon takes it back from its clients. Where several
 * people use a session, nobody waits for the answer of another one.
 */
export class PermissionQueue {
  private readonly client: AcpClient;
  private readonly withdraws: boolean;
  /** The last question of each prompt that has led to one. */
  private readonly tails = new Map<string | undefined, Promise<unknown>>();

  constructor(client: AcpClient, { withdraws = false } = {}) {
    this.client = client;
    this.withdraws = withdraws;
  }

  /** Fails with the reason of `signal` when that is aborted before the answer. */
  ask<Answer>(
    method: string,
    params: object,
    signal: AbortSignal,
    requester?: string,
  ): Promise<Answer> {
    const { promise: abandoned, reject } = createDeferred<never>();
    abandoned.catch(() => {});
    const abandon = () => reject(signal.reason);
    if (signal.aborted) abandon();
    else signal.addEventListener('abort', abandon, { once: true });

    const answer = (this.tails.get(requester) ?? Promise.resolve()).then(() => {
      signal.throwIfAborted();
      return this.client.request<Answer>(method, params, this.withdraws ? signal : undefined);
    });
    const first = Promise.race([answer, abandoned]);
    const end = first
      .catch(() => {})
      .finally(() => {
        signal.removeEventListener('abort', abandon);
        if (this.tails.get(requester) === end) this.tails.delete(requester);
      });
    this.tails.set(requester, end);
    answer.catch(() => {});
    return first;
  }

  async requestPermission(
    params: Omit<RequestPermissionRequest, 'toolCall'> & { toolCall: object },
    signal: AbortSignal,
  ): Promise<RequestPermissionResponse> {
    const method = 'session/request_permission';
    const requester = readText(readMember(params._meta, DAEMON_META_KEYS.invocation), 'promptId');
    const response = await this.ask<RequestPermissionResponse>(method, params, signal, requester);
    if (isRecord(readMember(response, 'outcome'))) return response;
    throw new Error('The program of the user has not said what was chosen.');
  }
}
