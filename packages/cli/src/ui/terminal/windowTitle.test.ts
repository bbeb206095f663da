/*
 * Checks the exact bytes of window titles, general sequences and links. Titles take their
 * environment as an argument, whereas `osc` and `hyperlink` get theirs through stubbed variables.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { hyperlink, osc } from './osc.ts';
import { writeTerminalTitle } from './windowTitle.ts';

afterEach(() => vi.unstubAllEnvs());

/**
 * Seven letters plus 73 blanks, the fixed title length outside a multiplexer.
 */
const PADDED = 'project'.padEnd(80);

// An empty title is not padded, and a multiplexer gets code 2 alone, without blanks.
test.each([
  ['project', {}, `\x1b]0;${PADDED}\x07\x1b]2;${PADDED}\x07`],
  ['project', { TMUX: '/tmp/tmux' }, '\x1b]2;project\x07'],
  ['', {}, '\x1b]0;\x07\x1b]2;\x07'],
  ['', { STY: '1' }, '\x1b]2;\x07'],
])('the title "%s" in %j', (title, env, written) => {
  const write = vi.fn();
  writeTerminalTitle(write, title, { env, platform: 'linux' });
  expect(write.mock.calls.join('')).toBe(written);
});

test('a sequence ends as its terminal expects', () => {
  vi.stubEnv('STY', undefined);
  vi.stubEnv('TERM_PROGRAM', 'kitty');
  expect(osc(9, 'a\x07\x1b]b')).toBe('\x1b]9;a]b\x1b\\');
  // The toolkit understands links that end with BEL only.
  expect(hyperlink('docs', 'https://ja.example/漢字')).toContain(
    ';https://ja.example/%E6%BC%A2%E5%AD%97\x07',
  );
  expect(hyperlink('docs', 'https://a.example/x')).toBe(
    '\x1b]8;;https://a.example/x\x07docs\x1b]8;;\x07',
  );
  vi.stubEnv('TERM_PROGRAM', 'other');
  vi.stubEnv('TERM', 'xterm');
  // Emptied too, so that a run inside kitty still counts as another terminal.
  vi.stubEnv('KITTY_WINDOW_ID', '');
  expect(osc(9, 'a')).toBe('\x1b]9;a\x07');
});

// A refused address leaves the bare text; even https fails when it holds a blank.
test.each(['file:///etc/passwd', 'javascript:alert(1)', 'x-app:run', 'https://a b'])(
  'the address %s is no link',
  url => {
    expect(hyperlink('text', url)).toBe('text');
  },
);
