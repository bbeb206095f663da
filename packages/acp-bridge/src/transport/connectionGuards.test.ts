/*
 * Checks the limits on simultaneous work in both directions and the size estimates they rest on.
 * The guards run against small limits and fake connections, so that one or two operations are
 * enough to fill them; the estimates are compared with exact byte counts.
 */
import { expect, test, vi } from 'vitest';
import {
  AcpInboundHandlerAdmission,
  createOutboundGuardedConnection,
  OutboundOperationBudget,
} from './connectionGuards.ts';
import {
  estimateAcpHandlerBytes,
  estimateJsonStringBytes,
  estimateSerializedBytes,
} from './sizeEstimates.ts';

test('a budget refuses by number and by size, and gives back what was taken once', () => {
  const budget = new OutboundOperationBudget({ maxQueuedMessages: 2, maxQueuedBytes: 10_000 });
  const release = budget.reserve(['x'.repeat(5_000)]);
  expect(() => budget.reserve(['x'.repeat(5_000)])).toThrow('outbound_operation queue limit');
  const releaseSmall = budget.reserve([]);
  // The first charge is 2,048 + 5,004 (letters, quotes, brackets), the second 2,048 + 2. Of 10,000
  // bytes that leaves 898.
  expect(() => budget.reserve([])).toThrow(expect.objectContaining({ availableBytes: 898 }));
  release();
  // Must change nothing. If it gave the place back again, the last `reserve` before the close
  // would find room.
  release();
  budget.reserve(['x'.repeat(5_000)]);
  expect(() => budget.reserve([])).toThrow();
  budget.close();
  releaseSmall();
  expect(() => budget.reserve('x'.repeat(20_000))).not.toThrow();
});

test('a guarded connection holds a place for each message that is under way', async () => {
  const release = vi.fn();
  const reserveOutboundOperation = vi.fn(() => release);
  const connection = {
    name: 'c',
    async sendRequest(method: string) {
      // The place is still held while the operation runs.
      expect(release).not.toHaveBeenCalled();
      return `${this.name}:${method}`;
    },
  };
  const guarded = createOutboundGuardedConnection(connection, { reserveOutboundOperation });
  expect(guarded.sendRequest).toBe(guarded.sendRequest);
  expect(await guarded.sendRequest('m')).toBe('c:m');
  expect(reserveOutboundOperation).toHaveBeenCalledExactlyOnceWith(['m']);
  expect(release).toHaveBeenCalledOnce();
});

test('an agent that asks for too much at once ends its transport', async () => {
  const fail = vi.fn();
  const guard = { maxActiveHandlers: 1, maxActiveHandlerBytes: 5_000, fail };
  const admission = new AcpInboundHandlerAdmission({
    ...guard,
    reserveOutboundOperation: () => () => {},
  });
  expect(await admission.run({}, () => 'first')).toBe('first');
  // Never settles, so it keeps the single place taken for the next call.
  const open = admission.run({}, () => new Promise(() => {}));
  const operation = vi.fn();
  await expect(admission.run({}, operation)).rejects.toThrow('ACP inbound handler capacity');
  expect(fail).toHaveBeenCalledOnce();
  expect(operation).not.toHaveBeenCalled();
  expect(open).toBeInstanceOf(Promise);
});

test.each([
  ['a"b', 6],
  ['😀', 6],
  ['\ud83d', 8],
  ['\u0001', 8],
  ['é\n', 6],
])('%j takes %d bytes as JSON', (text, bytes) => {
  expect(estimateJsonStringBytes(text, 100)).toBe(bytes);
  // Whatever the text, an estimate that passes its limit stops at limit + 1, here 5 + 1.
  expect(estimateJsonStringBytes(text, 5)).toBe(6);
});

test('parts that occur twice count twice, but not without an end', () => {
  const part = { a: [1, true, null] };
  expect(estimateAcpHandlerBytes(part, 1_000)).toBe(43);
  expect(estimateAcpHandlerBytes([part, part], 1_000)).toBe(1_001);
  // Twice 43 and three more for the brackets and the comma.
  expect(estimateSerializedBytes([part, part], 1_000)).toBe(89);
  const circle: unknown[] = [];
  // Contains itself. The limit is what ends the walk, again at one more than allowed.
  circle.push(circle);
  expect(estimateSerializedBytes(circle, 1_000)).toBe(1_001);
});
