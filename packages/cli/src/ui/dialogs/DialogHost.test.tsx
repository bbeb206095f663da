/*
 * Gives the help dialog a session whose commands throw, and checks that the fallback shows the
 * message and still closes on Escape.
 */
import { expect, test, vi } from 'vitest';
import type { InterfaceSession } from '../conversation/interfaceSession.ts';
import { showView } from '../testView.tsx';
import { DialogHost } from './DialogHost.tsx';

test('a dialog that fails leaves the interface alone, and can be closed', async () => {
  // React reports on the console what a boundary has caught.
  const report = vi.spyOn(console, 'error').mockImplementation(() => {});
  const onClose = vi.fn();
  const session = {
    get commands(): never {
      throw new Error('No commands\x1b[2J here.');
    },
  } as unknown as InterfaceSession;
  const view = showView(
    <DialogHost request={{ dialog: 'help' }} {...{ session, onClose }} width={60} height={8} />,
  );
  // The escape character must arrive as visible text, or the message could clear the terminal.
  await view.see('No commands\\u001b[2J here.');
  view.type('\x1b');
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  report.mockRestore();
});
