/*
 * Plays a tool call whose proposal changes while the user is still being asked. The fake
 * connection keeps each permission request open until the test answers it, so the order of the
 * answers is in the test's hands. Both proposals have the same call id and differ in their text
 * and their `onConfirm`, which shows whose answer was counted.
 */
import { Config } from '@tarn-code/core/config/config';
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import { TestTool } from '@tarn-code/core/tools/base/testTools';
import { expect, test, vi } from 'vitest';
import { AcpClient } from '../acpClient.ts';
import { CallApprovals } from './callApprovals.ts';
import { PermissionQueue } from './permissionRequests.ts';

test('a changed proposal is asked about anew, and an answer to the first one counts for nothing', async () => {
  const open: Array<{ text: string; answer: (optionId: string) => void }> = [];
  const client = new AcpClient({
    notify: async () => {},
    request: (_method: string, params: unknown) =>
      new Promise(resolve => {
        open.push({
          text: JSON.stringify(params),
          // Resolves the pending request in the form of the protocol, as if the user had picked
          // that option.
          answer: optionId => resolve({ outcome: { outcome: 'selected', optionId } }),
        });
      }),
  } as unknown as ConstructorParameters<typeof AcpClient>[0]);
  const approvals = new CallApprovals({
    config: new Config({ sessionId: 's' }),
    client,
    queue: new PermissionQueue(client),
    context: { sessionId: 's', sendUpdate: async () => {} },
    findRequester: () => undefined,
    findPersistencePolicy: () => ({ allowProjectPersistence: true, allowUserPersistence: true }),
    notify: () => {},
  });
  const tool = new TestTool('fetch');
  const waiting = (prompt: string, onConfirm: () => Promise<void>): ToolCall => ({
    status: 'awaiting_approval',
    request: { callId: 'c', name: 'fetch', args: {}, isClientInitiated: false, prompt_id: 'p' },
    tool,
    invocation: tool.build({}),
    confirmationDetails: { type: 'info', title: '', prompt, onConfirm },
  });
  const [first, second] = [vi.fn(async () => {}), vi.fn(async () => {})];
  const { signal } = new AbortController();
  const proposed = waiting('the first text', first);
  approvals.take([proposed], signal);
  // The same call reported twice must not ask twice, hence the single open request below.
  approvals.take([proposed], signal);
  await vi.waitFor(() => expect(open).toHaveLength(1));

  approvals.take([waiting('the second text', second)], signal);
  await vi.waitFor(() => expect(open).toHaveLength(2));
  expect(open[1]?.text).toContain('the second text');
  // The outdated question is answered first, and with consent, so it would have every chance to
  // run the first proposal if it still counted.
  open[0]?.answer('proceed_once');
  open[1]?.answer('cancel');
  await vi.waitFor(() => expect(second).toHaveBeenCalledWith('cancel', undefined));
  // Checked only after the second answer has arrived, since before that the silence would prove
  // little.
  expect(first).not.toHaveBeenCalled();
});
