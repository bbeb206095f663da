/*
 * Pins down what counts as a header: Windows line ends are accepted, a blank header is dropped,
 * and one that is never closed stays in the prompt as text.
 */
import { expect, test } from 'vitest';
import { parseMarkdownCommand } from './markdownCommand.ts';

test.each([
  ['---\ndescription: x\n---\n', { frontMatter: { description: 'x' }, prompt: '' }],
  [
    '---\r\ndescription: x\r\n---\r\n\r\nDo it. ',
    { frontMatter: { description: 'x' }, prompt: 'Do it.' },
  ],
  ['---\n  \n---\nDo it.', { prompt: 'Do it.' }],
  ['---\nDo it.', { prompt: '---\nDo it.' }],
])('the command file %j', (content, command) => {
  expect(parseMarkdownCommand(content)).toEqual(command);
});
