import type { RequestPermissionRequest, RequestPermissionResponse } from '@agentclientprotocol/sdk';
import type { ToolCallContent } from '@tarn-code/core/sessions/updates/sessionUpdate';
import { toDiffEntry, toTextEntry } from '@tarn-code/core/sessions/updates/toolResultContent';
import type { ToolCallConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import { makeCommandVisible, makeVisible, makeVisibleLine } from '../../text/visibleText.ts';
import type { AcpClient } from '../acpClient.ts';

/** What the user reads before the answer, below the title. As much as in a terminal. */
export function buildPermissionRequestContent(
  details: ToolCallConfirmationDetails,
  title: string,
): ToolCallContent[] {
  const { autoModeFallback, warnings = [] } = details;
  return [
    ...(autoModeFallback ? [toTextEntry(autoModeFallback.message)] : []),
    ...warnings.map(text => toTextEntry(makeVisibleLine(text))),
    ...describeCall(details, title),
  ];
}

function describeCall(details: ToolCallConfirmationDetails, title: string): ToolCallContent[] {
  switch (details.type) {
    case 'edit':
      return [
        toDiffEntry({
          path: details.filePath || details.fileName,
          fileDiff: details.fileDiff,
          oldText: details.originalContent ?? '',
          newText: details.newContent,
        }),
      ];
    case 'plan':
      return [toTextEntry(makeVisible(details.plan))];
    case 'info': {
      const prompt = makeVisibleLine(details.prompt);
      return [
        ...(title.includes(prompt) ? [] : [toTextEntry(prompt)]),
        // The arguments may name no more than the file in which it stands.
        ...(details.script ? [toTextEntry(makeVisible(details.script))] : []),
      ];
    }
    case 'exec':
      return title.length > TITLE_ROOM ? [toTextEntry(makeCommandVisible(details.command))] : [];
    case 'mcp':
      return title.length > TITLE_ROOM ? [toTextEntry(title)] : [];
    default:
      return [];
  }
}

/** Editors give a title one row, and cut away what may be the dangerous end of it. */
const TITLE_ROOM = 80;

/**
 * Puts one question after the other to the user of a client, whichever session asks. A question that
 * was given up makes room at once, although the client may still show it.
 */
export class PermissionQueue {
  private readonly client: AcpClient;
  private tail: Promise<unknown> = Promise.resolve();

  constructor(client: AcpClient) {
    this.client = client;
  }

  /** Fails with the reason of `signal` when that is aborted before the answer. */
  ask<Answer>(method: string, params: object, signal: AbortSignal): Promise<Answer> {
    const { promise: abandoned, reject } = createDeferred<never>();
    abandoned.catch(() => {});
    const abandon = () => reject(signal.reason);
    if (signal.aborted) abandon();
    else signal.addEventListener('abort', abandon, { once: true });

    const answer = this.tail.then(() => {
      signal.throwIfAborted();
      return this.client.request<Answer>(method, params);
    });
    const first = Promise.race([answer, abandoned]);
    this.tail = first.catch(() => {}).finally(() => signal.removeEventListener('abort', abandon));
    answer.catch(() => {});
    return first;
  }

  async requestPermission(
    params: Omit<RequestPermissionRequest, 'toolCall'> & { toolCall: object },
    signal: AbortSignal,
  ): Promise<RequestPermissionResponse> {
    const method = 'session/request_permission';
    const response = await this.ask<RequestPermissionResponse>(method, params, signal);
    if (isRecord(readMember(response, 'outcome'))) return response;
    throw new Error('The program of the user has not said what was chosen.');
  }
}
