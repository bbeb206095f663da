/** What travels beside the protocol's own fields, as the daemon writes and reads it. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import {
  DAEMON_META_KEYS,
  DAEMON_OWNED_STANDALONE_CREATION_KEY,
  SESSION_META_KEYS,
} from './metaKeys.ts';

/** What the bridge reports its work to. */
export interface BridgeTelemetry {
  captureContext(): unknown;
  runWithContext<Result>(context: unknown, work: () => Result): Result;
  withSpan<Result>(
    name: string,
    attributes: TelemetryAttributes,
    work: () => Promise<Result>,
  ): Promise<Result>;
  setActiveSpanAttributes(attributes: TelemetryAttributes): void;
  event(name: string, attributes?: TelemetryAttributes): void;
  injectPromptContext<Request extends object>(request: Request): Request;
}

export type TelemetryAttributes = Readonly<Record<string, string | number | boolean>>;

export const NOOP_BRIDGE_TELEMETRY: BridgeTelemetry = {
  captureContext: () => undefined,
  runWithContext: (_context, work) => work(),
  withSpan: (_name, _attributes, work) => work(),
  setActiveSpanAttributes: () => {},
  event: () => {},
  injectPromptContext: withoutTraceContext,
};

/** A client can't make its own trace the parent of what the agent does. */
function withoutTraceContext<Request extends object>(request: Request): Request {
  const meta = readMember(request, '_meta');
  const { traceparent, tracestate } = DAEMON_META_KEYS;
  if (!isRecord(meta) || !(traceparent in meta || tracestate in meta)) return request;
  const { [traceparent]: _parent, [tracestate]: _state, ...others } = meta;
  return { ...request, _meta: others };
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
  root: { canonicalPath: string; device: number; inode: number };
  child: { name: string; canonicalPath: string; device: number; inode: number };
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
export function getCanonicalModelId(response: unknown, fallback: string): string {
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
