import { afterEach, expect, test, vi } from 'vitest';
import type { PromptControllerOptions, PromptList } from './promptHost.ts';

const { platform } = process;
// Without this, later tests would keep the Windows platform and the modules loaded under it.
afterEach(() => {
  Object.defineProperty(process, 'platform', { value: platform });
  vi.resetModules();
});

test('on Windows Tab changes the approval mode while no list is open', async () => {
  Object.defineProperty(process, 'platform', { value: 'win32' });
  vi.resetModules();
  const { PromptController } = await import('./promptController.ts');
  const { TextBufferStore } = await import('../textBuffer/useTextBuffer.ts');
  const host = {
    submit: vi.fn(),
    cancel: () => false,
    hasQueue: () => false,
    releaseQueue: vi.fn(),
    takeSuggestion: () => undefined,
    takeQueueForEditing: () => '',
    changeApprovalMode: vi.fn(),
    openRewind: vi.fn(),
    leaveDownwards: vi.fn(),
    showError: vi.fn(),
    editExternally: async (text: string) => text,
  };
  const list: PromptList = {
    isOpen: () => true,
    takesReturn: () => true,
    select: vi.fn(),
    close: vi.fn(),
    accept: vi.fn(() => false),
    acceptWhenFound: () => false,
  };
  const options: PromptControllerOptions = {
    buffer: new TextBufferStore({ viewportWidth: 80, viewportHeight: 9 }),
    targetDir: '.',
    host,
    list,
    vim: { handleInput: () => false, startInserting: () => {} },
  };
  const controller = new PromptController(options);
  const tab = { name: 'tab', ctrl: false, meta: false, shift: false, paste: false, sequence: '\t' };
  controller.handleKey(tab);
  expect(list.accept).toHaveBeenCalledTimes(1);
  expect(host.changeApprovalMode).not.toHaveBeenCalled();
  // The controller reads its options at each key, so the same instance now sees a closed list. Tab
  // then passes the list and the missing suggestion and reaches the approval mode.
  controller.options = { ...options, list: { ...list, isOpen: () => false } };
  controller.handleKey(tab);
  expect(host.changeApprovalMode).toHaveBeenCalledTimes(1);
});
