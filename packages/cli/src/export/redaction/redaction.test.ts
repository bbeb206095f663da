import { homedir } from 'node:os';
import { describe, expect, test, vi } from 'vitest';
import { containsUnredactedHomePath, redactHomePathStructures } from './homePaths.ts';
import { isSafeDisplayUrl, safePath } from './links.ts';
import { normalizeNavigableUrl } from './navigableUrl.ts';
import { transformRichMarkdownTasks } from './richMarkdown.ts';

vi.mock('node:os', async original => ({
  ...(await original<typeof import('node:os')>()),
  homedir: () => '/srv/ann',
}));

test.for([
  ['https://u:p@a.org/x?q=1#f', 'https://a.org/x'],
  ['https://a.org/x', 'https://a.org/x'],
  ['ftp://a.org', undefined],
  ['#top', '#top'],
  ['/docs?x=1', '/docs'],
  ['https:/a.org', undefined],
  ['ht\ntps:/a.org', undefined],
] as const)('the link %s leads to %s', ([link, expected]) => {
  expect(normalizeNavigableUrl(link)).toBe(expected);
  expect(isSafeDisplayUrl(link)).toBe(expected === link && link.startsWith('https'));
});

test.for([
  ['/home/ann', '[home]'],
  ['/home/ann/a/b/c.ts', 'c.ts'],
  ['file:///C:/Users/ann', '[home]'],
  ['C:\\', '[path]'],
  ['/', '[path]'],
  ['a/../..', '[path]'],
  ['src/home/index.ts', '[home]'],
] as const)('of the path %s stays %s', ([path, expected]) => {
  expect(safePath(path)).toBe(expected);
});

describe('texts that tell a home folder', () => {
  test.for([
    ['100% of /home/ann/x is 95 % done', '100% of [home]/x is 95 % done'],
    ['width: 50%; C:\\Users\\ann\\x', 'width: 50%; [home]\\x'],
    ['see %2Fhome%2Fann%2Fx now', 'see [home]/x now'],
    ['see %ff%fe now', 'see [encoded text omitted] now'],
    ['file:///home/ann/x', 'file://[home]/x'],
    ['https://a.org/?f=/Users/ann/x', '[link omitted: home folder]'],
    ['in /srv/ann/work and /root/x', 'in [home]/work and [home]/x'],
    ['src/home/index.ts', 'src/home/index.ts'],
    ['/mnt/c/Users/ann/x and /var/home/ann/y', '[home]/x and [home]/y'],
    ['gcc -I/home/ann/include -L/srv/ann/lib', 'gcc -I[home]/include -L[home]/lib'],
    ['/backup/srv/ann/x', '/backup[home]/x'],
    ['https://example.org/home/news', 'https://example.org/home/news'],
    ['/srv/annette', '/srv/annette'],
  ] as const)('%s', ([text, expected]) => {
    expect(homedir()).toBe('/srv/ann');
    const { text: redacted } = redactHomePathStructures(text);
    expect(redacted).toBe(expected);
    expect(containsUnredactedHomePath(redacted, true)).toBe(false);
  });

  test.each(['\\', '%2f', 'file:', '/home/', '://a:'])('a text full of %s costs no time', piece => {
    const start = performance.now();
    redactHomePathStructures(piece.repeat(80_000));
    // A row of slashes took many seconds, in which the interface stood still.
    expect(performance.now() - start).toBeLessThan(2_000);
  });

  test('whatever is redacted passes the last look', () => {
    const pieces = [
      '/home/',
      '/Users/ann',
      'C:\\Users\\',
      'ann',
      '%2F',
      'home',
      '%',
      '%zz',
      '/',
      '\\',
      ' ',
      'https://',
      'a.org',
      '?',
      '(',
      ')',
      '🦀',
      '\ud83e',
      'file://',
      '/srv/ann',
      '[home]',
      '%25',
      'data:image/png;base64,',
      '%e4',
      '"',
      "'",
      ',',
      '#',
      '\n',
      'Users',
      '/root',
      ':',
    ];
    let seed = 7;
    const next = (limit: number) => {
      seed = (seed * 48_271) % 2_147_483_647;
      return seed % limit;
    };
    for (let round = 0; round < 30_000; round++) {
      const text = Array.from({ length: 1 + next(9) }, () => pieces[next(pieces.length)]).join('');
      const { text: redacted } = redactHomePathStructures(text);
      if (containsUnredactedHomePath(redacted, true)) expect([text, redacted]).toEqual('safe');
    }
  });
});

test('only some diagrams stay diagrams, the others show their source', () => {
  const text = '> ```mermaid\n> a\n> ```\n\n~~~vega title\nb\n~~~\n\n```ts\nc\n```';
  const kept = transformRichMarkdownTasks(text, language => language === 'mermaid', vi.fn());
  expect(kept).toBe(text.replace('~~~vega title', '~~~text title [source fallback: vega]'));
  const none = transformRichMarkdownTasks(text, () => false, vi.fn());
  expect(none).toContain('> ```text [source fallback: mermaid]\n> a');
  const onComplexity = vi.fn();
  const deep = `${'> '.repeat(30)}\`\`\`mermaid`;
  expect(transformRichMarkdownTasks(deep, () => true, onComplexity)).toContain('too complex');
  expect(onComplexity).toHaveBeenCalledOnce();
});
