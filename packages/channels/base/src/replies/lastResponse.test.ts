import { expect, test } from 'vitest';
import { LastResponse } from './lastResponse.ts';

const NOTE = 'I began a new one.\n\n';

// "|" stands for work between two responses, "?" for a question of the agent.
test.each([
  ['one response', 'The cause is X.', 'The cause is X.', 'The cause is X.'],
  [
    'remarks on the way',
    'Let me look.|\n\nIt is X.\n\nMend it.',
    'Let me look.\n\nIt is X.\n\nMend it.',
    'It is X.\n\nMend it.',
  ],
  ['nothing at the end', 'It is X.|\n\n', 'It is X.', 'It is X.'],
  ['a note of the channel', 'Hm.|\n\nHello.', `${NOTE}Hm.\n\nHello.`, `${NOTE}Hello.`],
  ['a question in between', 'May I?|?Mended.', 'Mended.', 'Mended.'],
  ['silence after a question', 'It is X.?', 'Done.', 'It is X.\n\nDone.'],
  ['a turn without a word', '', 'Done.', 'Done.'],
])('%s', (_case, said, text, answer) => {
  const responses = new LastResponse();
  for (const part of said.split(/(?=\?)/)) {
    if (part.startsWith('?')) responses.endPart('s');
    const texts = part.replace('?', '').split('|').filter(Boolean);
    for (const [index, each] of texts.entries()) responses.add('s', each, index > 0);
  }
  expect(responses.take('s', text)).toBe(answer);
  expect(responses.take('s', 'Next.')).toBe('Next.');
});
