import type { Context } from '@opentelemetry/api';
import type { Span, SpanProcessor } from '@opentelemetry/sdk-trace-node';
import { findSessionId } from '../tracing/sessionContext.ts';

/** One process may serve several sessions: each span says to which it belongs. */
export class SessionIdSpanProcessor implements SpanProcessor {
  onStart(span: Span, parentContext: Context): void {
    try {
      const given = span.attributes['session.id'];
      if (typeof given === 'string' && given) return;
      const sessionId = findSessionId(parentContext);
      if (sessionId) span.setAttribute('session.id', sessionId);
    } catch {
      // No work fails because of its trace.
    }
  }

  onEnd(): void {}

  async shutdown(): Promise<void> {}

  async forceFlush(): Promise<void> {}
}
