import { expect, test } from 'vitest';
import { TrustedUserAnswers } from '../permissions/trustedUserAnswers.ts';
import { AskUserQuestionTool } from './askUserQuestionTool.ts';

const option = (label: string) => ({ label, description: `About ${label}` });
const question = (text: string) => ({
  question: text,
  header: 'Short',
  options: [option('a'), option('b')],
});
const answered = new TrustedUserAnswers();
const tool = new AskUserQuestionTool({ getTrustedUserAnswers: () => answered });

test.each([
  [[]],
  [Array.from({ length: 5 }, () => question('Which?'))],
  [[{ ...question('Which?'), header: '' }]],
  [[{ ...question('Which?'), options: [option('a')] }]],
  [[{ ...question('Which?'), options: [option('a'), { label: 'b' }] }]],
])('no valid questions: %j', questions => {
  expect(() => tool.build({ questions })).toThrow();
});

test('the answers come with the approval, by the places of the questions', async () => {
  const questions = ['First?', 'Second?', 'Third?'].map(question);
  const invocation = tool.build({ questions });
  invocation.setCallId?.('call-1');
  const { signal } = new AbortController();
  const details = await invocation.getConfirmationDetails(signal);
  const answers = { '0': ['a', 'b'], '1': 'my own\nwords', '02': 'x', '3': 'y' };
  await details.onConfirm('proceed_once', { answers });

  const { llmContent } = await invocation.execute(signal);
  expect(llmContent).toBe('First? a, b\nSecond? my own words\nThird? not answered');
  expect(answered.get('call-1')).toEqual({
    answers: [
      { question: 'First?', answer: 'a, b' },
      { question: 'Second?', answer: 'my own\nwords' },
    ],
  });
});

test('answers are kept within limits, the oldest go first', () => {
  const store = new TrustedUserAnswers();
  for (let call = 1; call <= 9; call++) {
    store.record(`${call}`, [{ question: 'q'.repeat(500), answer: 'a' }]);
  }
  expect([store.get('1'), store.get('2')]).toEqual([
    undefined,
    { answers: [{ question: 'q'.repeat(200), answer: 'a' }] },
  ]);
  store.record('long', [{ question: 'q', answer: 'a'.repeat(8000) }]);
  expect(store.get('long')).toEqual({ omitted: true });
  for (const call of ['a', 'b', 'c', 'd', 'e']) {
    store.record(call, [{ question: 'q', answer: 'a'.repeat(7000) }]);
  }
  expect([store.get('a'), store.get('b')]).toEqual([undefined, expect.anything()]);
  store.clear();
  expect(store.get('e')).toBeUndefined();
});
