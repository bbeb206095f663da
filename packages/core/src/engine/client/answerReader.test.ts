/*
 * Feeds `AnswerReader` one part per response, as a stream would, and checks how thoughts are
 * split, shown and finished.
 */
import { expect, test } from 'vitest';
import type { Part } from '../content/contentTypes.ts';
import { AnswerReader } from './answerReader.ts';

const options = { promptId: 'p', kind: 'prompt' } as const;

function readAll(parts: Part[]) {
  const reader = new AnswerReader(options, () => new Map());
  const pieces = parts.flatMap(part =>
    reader.read({ candidates: [{ content: { role: 'model', parts: [part] } }] }),
  );
  // `endThought` has to follow the last read: it releases a thought that is still held back or
  // open.
  return { reader, pieces: [...pieces, ...reader.endThought()] };
}

// `**Pla` is held back until `n** first ` closes the subject; `look` then follows with an empty
// subject. `**never closed` appears only at the end.
test.each([
  [['**Pla', 'n** first ', 'look'], 'Plan', 'first look'],
  [['*', '*Plan**', ' go'], 'Plan', 'go'],
  [['No head', 'ing here'], '', 'No heading here'],
  [['**never closed'], '', '**never closed'],
])('a thought in pieces %j', (texts, subject, description) => {
  const { pieces, reader } = readAll(texts.map(text => ({ text, thought: true })));
  const thoughts = pieces.flatMap(piece => (piece.type === 'thought' ? piece.value : []));
  expect(thoughts.map(thought => thought.subject).join('')).toBe(subject);
  expect(
    thoughts
      .map(thought => thought.description)
      .join('')
      .trim(),
  ).toBe(description);
  expect(reader.finishedThoughts).toHaveLength(1);
});

test('a thought ends where the answer begins', () => {
  const { reader, pieces } = readAll([
    { text: 'Hm', thought: true },
    { text: 'Yes.' },
    { text: 'Hm', thought: true },
  ]);
  // Ending a thought that was already shown adds no second piece.
  expect(pieces.map(piece => piece.type)).toEqual(['thought', 'content', 'thought']);
  expect(reader.finishedThoughts).toHaveLength(2);
});
