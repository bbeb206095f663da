/*
 * Runs the built slide converter as a separate Node process on small HTML pages, then checks its
 * exit status, its messages and the XML inside the deck it writes. Before each test a fresh root
 * folder is made with a working folder in it; the pages are written there and the converter is
 * started there, so relative names on the command line resolve against it. The two tests that lay
 * out pages run just where a browser is at hand, while the last one checks the refusals that need
 * none. The converter comes from the build folder, so a build has to come first.
 */
import { spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { extractZipArchive } from '@tarn-code/core/extensions/archive/zip';
import { hasBrowser, installBrowser } from '@tarn-code/testkit/browser/installBrowser';
import { PICTURE } from '@tarn-code/testkit/hostApp/startHostApp';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { afterEach, beforeEach, expect, test } from 'vitest';

const converter = join(projectFolder, 'build/host-app/skills/pptx/scripts/slideConverter.mjs');
let root: string;
let folder: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tarn-slides-test-'));
  // The space in the name makes every run prove that paths are quoted or encoded properly.
  folder = join(root, 'my slides');
  mkdirSync(folder);
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * Blocks until the converter has ended. TMPDIR points at the test's root, so temporary files the
 * converter leaves there show up in a listing of root. The given variables come last and so win
 * over those of the test run. With nothing on stderr, lines is one empty string, not an empty
 * list.
 */
function convert(words: string[], env: Record<string, string>) {
  const result = spawnSync(process.execPath, [converter, ...words], {
    cwd: folder,
    env: { ...process.env, TMPDIR: root, ...env },
    encoding: 'utf8',
  });
  return { ...result, lines: result.stderr.trim().split('\n') };
}

function writePage(name: string, content: string): void {
  // At 96 CSS pixels to the inch, 960 by 540 pixels is a page of 10 by 5.625 inches. The zero
  // margins make the left and top values of a test the exact places to expect on the slide.
  const head =
    '<!DOCTYPE html><meta charset="utf-8"><style>body { margin: 0; width: 960px; height: 540px; font: 24px Arial } * { margin: 0 }</style>';
  writeFileSync(join(folder, name), head + content);
}

test.runIf(hasBrowser)(
  'pages become slides with text, lists, pictures and shapes in their places',
  async () => {
    writeFileSync(join(folder, 'a picture.png'), Buffer.from(PICTURE, 'base64'));
    writePage(
      '1.html',
      `<h1 style="position: absolute; left: 96px; top: 48px">Tom &amp; <i>Ann</i>
      <span style="color: rgb(255, 0, 0)">你好</span></h1>
    <ul style="position: absolute; left: 96px; top: 192px">
      <li>One<br><b>bold</b></li><li>Two<ol><li>Inner</li></ol></li></ul>`,
    );
    writePage(
      '2.html',
      `<style>body { background: url("a picture.png") }</style>
    <img src="a picture.png" alt="A &quot;dot&quot;" style="position: absolute; left: 192px; top: 96px; width: 48px">
    <div id="chart" class="placeholder" style="width: 96px; height: 96px">Not shown</div>`,
    );
    writePage(
      '3.html',
      `<div style="position: absolute; left: 96px; top: 96px; width: 192px; height: 96px;
      background: rgb(255, 0, 0); border-radius: 24px"><p>On <span style="display: block">it</span></p></div>`,
    );
    const TARN_BROWSER = await installBrowser();
    const pages = ['1.html', '2.html', '3.html'];
    const result = convert(['--out', 'out/deck.pptx', '--pictures', 'preview', ...pages], {
      TARN_BROWSER,
    });
    expect(result).toMatchObject({ status: 0, stderr: '' });
    // The picture before the placeholder is positioned absolutely and takes no room in the flow,
    // so the placeholder starts at 0, 0. Its 96 pixels make 1.00 inch.
    expect(result.stdout).toContain('chart at x 0.00", y 0.00", width 1.00", height 1.00"');
    expect(readdirSync(join(folder, 'preview'))).toEqual(['1.png', '2.png', '3.png']);
    // Nothing of the browser stays behind.
    expect(readdirSync(root)).toEqual(['my slides']);

    const content = join(root, 'content');
    await extractZipArchive(join(folder, 'out/deck.pptx'), content);
    const [first, second, third] = pages.map((_, index) =>
      readFileSync(join(content, `ppt/slides/slide${index + 1}.xml`), 'utf8'),
    );
    // Office files measure in units of 914,400 to the inch. The heading at left 96px and top 48px
    // must therefore stand at 914400 and 457200.
    const inch = 914_400;
    expect(first).toContain(`<a:off x="${inch}" y="${inch / 2}"/>`);
    // The order matters as well as the words. The line break in the source between Ann and the
    // span has to shrink to a single space in a run of its own.
    expect(first?.match(/<a:t>[^<]*/g)).toEqual(
      ['Tom &amp; ', 'Ann', ' ', '你好', 'One', 'bold', 'Two', 'Inner'].map(text => `<a:t>${text}`),
    );
    // The lookahead lets no other text start between the colour and the word, so the red must
    // belong to this very run.
    expect(first).toMatch(/<a:srgbClr val="FF0000"\/>(?:(?!<a:t>).)*<a:t>你好/);
    expect(first).toContain('buAutoNum');
    // A line of an entry has no bullet of its own.
    expect(first).toMatch(/One<\/a:t><\/a:r><a:br\/>/);
    for (const paragraph of first?.split('<a:p>').slice(1) ?? []) {
      expect(paragraph.match(/<a:pPr /g)).toHaveLength(1);
    }
    expect(second).toContain('<p:bg>');
    // Only the width of 48px is given in the page. The equal height of 457200 has to come from the
    // proportions of the picture.
    expect(second).toMatch(/<a:off x="1828800" y="914400"\/>\s*<a:ext cx="457200" cy="457200"\/>/);
    expect(second).not.toContain('Not shown');
    expect(third).toMatch(
      /<a:ext cx="1828800" cy="914400"\/><\/a:xfrm><a:prstGeom prst="roundRect">/,
    );
    // The rounding is given in 100,000ths of the shorter side: 24px of 96px is a quarter, hence
    // 25000.
    expect(third).toContain('<a:gd name="adj" fmla="val 25000"/>');
    expect(third).toMatch(/On ?<\/a:t>(?:(?!<a:t>).)*<a:p>/);
  },
);

test.runIf(hasBrowser)(
  'what does not fit is named with figures, and the old file stays',
  async () => {
    const TARN_BROWSER = await installBrowser();
    writeFileSync(join(folder, 'deck.pptx'), 'old');
    writePage('1.html', '<p>Fine</p>');
    writePage(
      '2.html',
      `<p style="position: absolute; bottom: 38.4px; font-size: 14pt">Near the end</p>
    <p style="position: absolute; bottom: 10px; font-size: 12pt">A footer</p>
    <p style="position: absolute; left: -48px">Outside</p>
    <div style="background: linear-gradient(red, blue)">Bare</div>
    <img src="gone.png"><table><tr><td>x</td></tr></table>
    <style>li::before { content: "→" }</style><ul><li>Arrow</li></ul>
    <p style="display: flex">Boxed</p>`,
    );
    writePage(
      '3.html',
      '<p style="position: absolute; top: 100px; width: 1000px; text-align: right">Wide</p>',
    );
    const { status, lines } = convert(['--out', 'deck.pptx', '1.html', '2.html', '3.html'], {
      TARN_BROWSER,
    });
    // The list is compared whole and in order, so a message too many fails as well. The footer of
    // 12pt stands only 10px from the bottom and yet has no line here, unlike the 14pt text at
    // 38.4px, which is 0.40 inch. The wide text ends at 1000px on a page of 960px, and 40 / 96
    // gives 0.42 inch.
    expect(status).toBe(1);
    expect(lines).toEqual([
      '2.html: Text box "Outside" runs 0.50" beyond the left edge',
      '2.html: Text box "Near the end" ends too close to bottom edge (0.40" from bottom, minimum 0.5" required)',
      expect.stringContaining('linear-gradient'),
      expect.stringContaining('Text "Bare" stands in <div>'),
      '2.html: The picture gone.png is missing.',
      expect.stringContaining('<table>'),
      expect.stringContaining('::before of <li>'),
      expect.stringContaining('display of <p> (flex)'),
      '3.html: Text box "Wide" runs 0.42" beyond the right edge',
      expect.stringContaining('deck.pptx was not written'),
    ]);
    expect(readFileSync(join(folder, 'deck.pptx'), 'utf8')).toBe('old');
    expect(
      convert(['--out', 'wide.pptx', '--layout', 'wide', '1.html'], { TARN_BROWSER }).lines[0],
    ).toBe(
      '1.html: HTML dimensions (10.0" × 5.6") don\'t match presentation layout (13.3" × 7.5")',
    );
  },
);

test('a wrong call, and a machine without a browser, say what to do', () => {
  writePage('1.html', '<p>Fine</p>');
  // Node is started by its full path, so an empty PATH does not keep the converter itself from
  // running.
  const none = { PATH: '', TARN_BROWSER: '' };
  for (const words of [
    [],
    ['1.html'],
    ['--out', 'x.pptx'],
    ['--out', 'x.pptx', '--layout', 'a', '1.html'],
  ]) {
    expect(convert(words, none)).toMatchObject({
      status: 2,
      stderr: expect.stringContaining('Usage'),
    });
  }
  expect(convert(['--out', 'x.pptx', 'gone.html'], none).lines[0]).toBe(
    'There is no file gone.html.',
  );
  // In turn: no browser named, a path where nothing exists, and a program that does exist but is
  // Node and not a browser.
  for (const TARN_BROWSER of ['', join(root, 'no-browser'), process.execPath]) {
    const { status, stderr } = convert(['--out', 'x.pptx', '1.html'], { PATH: '', TARN_BROWSER });
    expect({ status, stderr }).toMatchObject({
      status: 3,
      stderr: expect.stringContaining('Install'),
    });
  }
  expect(existsSync(join(folder, 'x.pptx'))).toBe(false);
});
