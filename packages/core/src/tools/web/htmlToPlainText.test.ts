/*
 * Checks that the fallback converter keeps only visible words, and that a million repeats of an
 * awkward piece stay cheap.
 */
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { convertHtmlToPlainText } from './htmlToPlainText.ts';

test('only the words stay', () => {
  // The style element is never closed, so nothing after it counts; `</Script >` does close,
  // despite its blank.
  const html =
    '<h1 class="a">One</h1>\n\n <SCRIPT>track("<b>")</Script ><p>two  <b>three</b></p> <style>p{}';
  expect(convertHtmlToPlainText(html)).toBe('One\ntwo three');
});

test.each(['<', '<script ', '<script>', '</script ', '\u00a0', '<a>\f'])(
  'millions of %j keep nobody waiting',
  piece => {
    const startedAt = getCpuTime();
    convertHtmlToPlainText(`<p>${piece.repeat(1_000_000)}`);
    convertHtmlToPlainText(`<script>${piece.repeat(1_000_000)}`);
    expect(getCpuTime() - startedAt).toBeLessThan(5_000);
  },
);
