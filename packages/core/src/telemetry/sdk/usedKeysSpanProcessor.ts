import type { Span, SpanProcessor } from '@opentelemetry/sdk-trace-node';
import { hideUsedKeys, hideUsedKeysIn } from '../../secrets/usedKeys.ts';

/** With the consent of the user a trace holds texts, and the keys that he signs in with may stand in them. */
export class UsedKeysSpanProcessor implements SpanProcessor {
  onStart(): void {}

  onEnding(span: Span): void {
    span.setAttributes(hideUsedKeysIn(span.attributes));
    for (const event of span.events) event.attributes = hideUsedKeysIn(event.attributes);
    const { code, message } = span.status;
    if (message) span.setStatus({ code, message: hideUsedKeys(message) });
  }

  onEnd(): void {}

  async shutdown(): Promise<void> {}

  async forceFlush(): Promise<void> {}
}
