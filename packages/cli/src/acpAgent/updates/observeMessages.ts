import type { Stream } from '@agentclientprotocol/sdk';
import { observeAcpToolResultWire } from '@tarn-code/core/sessions/updates/boundaryObservation';

/** Lets whoever looks for a lost result see each message as it leaves. */
export function observeMessages({ readable, writable }: Stream): Stream {
  const writer = writable.getWriter();
  return {
    readable,
    writable: new WritableStream({
      write(message) {
        observeAcpToolResultWire(message);
        return writer.write(message);
      },
      close: () => writer.close(),
      abort: reason => writer.abort(reason),
    }),
  };
}
