import { DAEMON_META_KEYS } from '@tarn-code/acp-bridge/protocol/metaKeys';
import type { W3cTraceContext } from '@tarn-code/core/telemetry/tracing/tracing';
import { readText } from '@tarn-code/core/utils/json/members';

/** The trace to which the sender of a request belongs; nothing when it has none. */
export function readTraceContext({ _meta }: { _meta?: unknown }): W3cTraceContext | undefined {
  const traceparent = readText(_meta, DAEMON_META_KEYS.traceparent);
  if (!traceparent) return undefined;
  return { traceparent, tracestate: readText(_meta, DAEMON_META_KEYS.tracestate) };
}
