/** What travels beside the protocol's own fields, as the daemon writes and reads it. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import {
  DAEMON_META_KEYS,
  DAEMON_OWNED_STANDALONE_CREATION_KEY,
  SESSION_META_KEYS,
} from './metaKeys.ts';

/** How a bridge reports what it does. */
export interface BridgeTelemetry {
  /** Gives what runs later work in the name of the request that is being answered now. */
  captureContext: () => <Result>(work: () => Result) => Result;
  withSpan: <Result>(
    name: string,
    attributes: Record<string, string>,
    work: () => Promise<Result>,
  ) => Promise<Result>;
  event: (name: string, attributes: Record<string, string | number>) => void;
  /** Gives the request as the agent gets it, with the trace that it goes on with. */
  injectPromptContext: <Request extends object>(request: Request) => Request;
}

/** The work just runs. */
export const NOOP_BRIDGE_TELEMETRY: BridgeTelemetry = {
  captureContext: () => work => work(),
  withSpan: (_name, _attributes, work) => work(),
  event: () => {},
  injectPromptContext: request => withTraceContext(request, undefined),
};

/** A client can't make its own trace the parent of what the agent does. */
export function withTraceContext<Request extends object>(
  request: Request,
  traceparent: string | undefined,
): Request {
  const given = readMember(request, '_meta');
  const meta = isRecord(given) ? given : {};
  const { traceparent: parentKey, tracestate: stateKey } = DAEMON_META_KEYS;
  if (traceparent === undefined && !(parentKey in meta || stateKey in meta)) return request;
  const { [parentKey]: _parent, [stateKey]: _state, ...others } = meta;
  const own = traceparent !== undefined && { [parentKey]: traceparent };
  return { ...request, _meta: { ...others, ...own } };
}

/** To be merged into the `_meta` of a request for a new session. */
export function sessionSourceRequestMeta(
  sourceType: string | undefined,
  sourceId?: string,
  isDaemonOwnedStandalone = false,
): Record<string, unknown> {
  if (!sourceType) return {};
  return {
    [SESSION_META_KEYS.source]: {
      sourceType,
      ...(sourceId !== undefined && { sourceId }),
      ...(isDaemonOwnedStandalone && { [DAEMON_OWNED_STANDALONE_CREATION_KEY]: true }),
    },
  };
}

/** What the folder of a session without a project has to be. */
export interface ConversationDirectoryExpectation {
  canonicalSessionId: string;
  /** Holds the folders of all such sessions. */
  root: { canonicalPath: string; device: string; inode: string };
  /** Device and inode in digits: they may be larger than a number holds. */
  child: { name: string; canonicalPath: string; device: string; inode: string };
}

export function sameConversationDirectoryExpectation(
  a: ConversationDirectoryExpectation,
  b: ConversationDirectoryExpectation,
): boolean {
  return (
    a.canonicalSessionId === b.canonicalSessionId &&
    a.root.canonicalPath === b.root.canonicalPath &&
    a.root.device === b.root.device &&
    a.root.inode === b.root.inode &&
    a.child.name === b.child.name &&
    a.child.canonicalPath === b.child.canonicalPath &&
    a.child.device === b.child.device &&
    a.child.inode === b.child.inode
  );
}

/** The model that the agent has really taken: one may have several names. */
export function getCanonicalModelId<Fallback extends string | undefined>(
  response: unknown,
  fallback: Fallback,
): string | Fallback {
  const modelSwitch = readMember(readMember(response, '_meta'), 'tarnModelSwitch');
  return readText(modelSwitch, 'modelId') ?? fallback;
}

/**
 * Whether a restored session should ask its open question again. Clients have no use for that, so it is
 * taken out of the state that they get.
 */
export function takeRestoreAskUserQuestionHint<State extends { _meta?: unknown }>(
  state: State,
): { hint: boolean; state: State } {
  const { _meta: meta, ...rest } = state;
  const key = DAEMON_META_KEYS.restoreAskUserQuestion;
  if (!isRecord(meta) || meta[key] !== true) return { hint: false, state };
  const { [key]: _hint, ...others } = meta;
  const hasOthers = Object.keys(others).length > 0;
  return { hint: true, state: { ...rest, ...(hasOthers && { _meta: others }) } as State };
}
