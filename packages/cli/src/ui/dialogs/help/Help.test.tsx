/*
 * Draws the help into in-memory streams and steers it with raw key bytes, as a terminal would.
 * Each write of the renderer replaces `frame`, and the steps wait for text in it, since drawing
 * follows the keys later. The steps build on each other: every Tab starts from the page that the
 * one before has opened.
 */
import { PassThrough } from 'node:stream';
import { stripVTControlCharacters } from 'node:util';
import { expect, test, vi } from 'vitest';
import type { SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import { KeypressProvider } from '../../input/KeypressProvider.tsx';
import { render } from '../../renderer/inkToolkit.ts';
import { Help } from './Help.tsx';

test('the help fits its height, scrolls, turns its pages and closes', async () => {
  const commands = Array.from({ length: 9 }, (_, index): SlashCommand => {
    return { name: `c${index}`, description: `Does ${index}`, kind: 'built-in' };
  });
  const onClose = vi.fn();
  const stdin = Object.assign(new PassThrough(), { ref() {}, unref() {}, isTTY: false });
  const stdout = Object.assign(new PassThrough(), { columns: 60, rows: 30 });
  let frame = '';
  // With `debug` Ink writes every drawing as a whole, so the last write is the whole picture.
  // Writes of nothing but control codes are skipped, or they would empty it.
  stdout.on('data', data => {
    const text = stripVTControlCharacters(String(data));
    if (text.trim()) frame = text.trimEnd();
  });
  const view = render(
    <KeypressProvider>
      <Help commands={commands} width={60} height={9} onClose={onClose} />
    </KeypressProvider>,
    // Only streams of a terminal have the rest of these types.
    { stdin: stdin as never, stdout: stdout as never, debug: true, exitOnCtrlC: false },
  );
  const press = (keys: string) => stdin.write(keys);

  await vi.waitFor(() => expect(frame).toContain('Add files or folders as context'));
  expect(frame.split('\n')).toHaveLength(9);
  press('\t');
  await vi.waitFor(() => expect(frame).toContain('Built-in commands (9)'));
  expect(frame).not.toContain('/c8');
  // Six Page Downs in one write also check that keys arriving together add up.
  press('\x1b[6~'.repeat(6));
  await vi.waitFor(() => expect(frame).toContain('Does 8'));
  press('\t');
  await vi.waitFor(() => expect(frame).toContain('There are no commands of your own yet.'));
  press('q');
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  view.unmount();
});
