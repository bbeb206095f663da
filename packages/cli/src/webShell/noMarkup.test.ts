/*
 * Reads the sources below its own folder, tests excepted, and fails with the names of those that
 * mention a way to write markup.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

test('no part of the page can turn text into markup', () => {
  const folder = fileURLToPath(new URL('.', import.meta.url));
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(
    name => /\.tsx?$/.test(name) && !/\.test\.tsx?$/.test(name),
  );
  const faulty = files.filter(name => MARKUP.test(readFileSync(join(folder, name), 'utf8')));
  // The count keeps a search that finds no files from passing.
  expect([files.length > 50, faulty]).toEqual([true, []]);
});

/**
 * Without the g flag, the pattern keeps no position from one file to the next.
 */
const MARKUP =
  /innerHTML|outerHTML|insertAdjacentHTML|dangerouslySet|srcdoc|document\.write|createContextualFragment/i;
