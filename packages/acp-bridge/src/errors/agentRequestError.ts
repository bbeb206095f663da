/*
 * Turns a refusal of the agent into a `ServeError`, so that it is answered like a failure of the
 * daemon itself. The constructor reads `errorKind` from the data, and `judgeRefusal` picks status
 * and code, first by that kind and then by the number of the refusal.
 */
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { ServeError, type ServeErrorAnswer } from './serveErrors.ts';

/** What the agent itself has refused. Its message was written for users and may be shown. */
export class AgentRequestError extends ServeError {
  override readonly name = 'AgentRequestError';
  /** As in JSON-RPC. */
  readonly rpcCode: number;
  readonly errorKind: string | undefined;
  readonly data: unknown;

  constructor(rpcCode: number, message: string, data?: unknown) {
    const errorKind = readText(data, 'errorKind');
    // Runs before `this` exists, so the judging is a plain function and the kind is held in a
    // local.
    super(message, judgeRefusal(rpcCode, errorKind, data));
    this.rpcCode = rpcCode;
    this.errorKind = errorKind;
    this.data = data;
  }
}

function judgeRefusal(
  rpcCode: number,
  errorKind: string | undefined,
  data: unknown,
): ServeErrorAnswer {
  // A listed kind wins over the number: -32603 with `history_replay_limit` gives 413 and not 502.
  const status = STATUS_OF_KIND.get(errorKind ?? '');
  if (status !== undefined && errorKind) return { status, code: errorKind };
  switch (rpcCode) {
    case -32000:
      // The first thing that a new user meets.
      return {
        status: 409,
        code: 'sign_in_required',
        fields: { authMethods: readMember(data, 'authMethods') ?? [] },
      };
    case -32002:
      return { status: 404, code: 'not_found' };
    case -32602:
      // An unlisted kind still becomes the code here, whereas the default below answers
      // `agent_error` and leaves the kind to `errorKind` alone.
      return { status: 400, code: errorKind ?? 'invalid_params' };
    default:
      return { status: 502, code: 'agent_error' };
  }
}

const STATUS_OF_KIND: ReadonlyMap<string, number> = new Map([
  ['session_not_found', 404],
  ['session_writer_conflict', 409],
  ['session_writer_lost', 409],
  ['session_busy', 409],
  ['session_id_conflict', 409],
  ['session_conflict', 409],
  ['session_transcript_changed', 409],
  ['directory_not_trusted', 403],
  ['untrusted_workspace', 403],
  ['history_replay_limit', 413],
  ['session_writer_unavailable', 503],
]);
