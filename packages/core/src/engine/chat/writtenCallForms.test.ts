/*
 * Checks which texts `recoverWrittenCalls` turns into calls and which it leaves alone. `recover`
 * reduces a result to names, arguments and remaining text, because the ids contain the current
 * time and can't be compared. The first table holds accepted forms, the second texts that must
 * come back unchanged.
 */
import { expect, test } from 'vitest';
import { recoverWrittenCalls } from './writtenCallForms.ts';

/**
 * `Read` in the last accepted case isn't in this set: it has to be matched to `read_file`.
 */
const OFFERED = new Set(['read_file', 'glob']);
const JSON_CALL = '{"name": "read_file", "arguments": {"file_path": "a.txt"}}';
const READ = ['read_file', { file_path: 'a.txt' }];

function recover(text: string) {
  const { functionCallParts, remainingText } = recoverWrittenCalls(text, OFFERED);
  const calls = functionCallParts.map(({ functionCall: it }) => [it?.name, it?.args]);
  return [calls, remainingText];
}

// The second text lacks its last `</tool_call>` and still gives two calls, since the end of the
// text may stand in for the final mark.
test.each<[string, unknown[], string]>([
  [`I look.\n<tool_call>\n${JSON_CALL}\n</tool_call>`, [READ], 'I look.'],
  [`<tool_call>${JSON_CALL}</tool_call><tool_call>${JSON_CALL}`, [READ, READ], ''],
  [
    '<tool_call>\n<function=glob>\n<parameter=pattern>\n*.ts\n</parameter>\n</function>\n</tool_call>',
    [['glob', { pattern: '*.ts' }]],
    '',
  ],
  [
    '<function=glob><parameter=pattern>*.ts</parameter></function>',
    [['glob', { pattern: '*.ts' }]],
    '',
  ],
  ['<function=glob>{"pattern": "*.ts"}</function>', [['glob', { pattern: '*.ts' }]], ''],
  [`[TOOL_CALLS] [${JSON_CALL}]`, [READ], ''],
  ['[TOOL_CALLS]glob[ARGS]{"pattern": "*.ts"}', [['glob', { pattern: '*.ts' }]], ''],
  [`First the file:\n\`\`\`json\n${JSON_CALL}\n\`\`\`\n`, [READ], 'First the file:'],
  [JSON_CALL.replace('arguments', 'parameters'), [READ], ''],
  ['```\n{"tool": "Read", "args": {"file_path": "a.txt"}}\n```', [READ], ''],
])('%j holds calls', (text, calls, rest) => {
  expect(recover(text)).toEqual([calls, rest]);
});

// The twenty sentences make about 620 of 701 characters, more than the 0.8 that `MAX_PROSE_SHARE`
// allows. The sliced call ends within `a.tx`, so its JSON doesn't parse.
test.each([
  `\`\`\`json\n${JSON_CALL}\n\`\`\`\nThis is what a call looks like.`,
  `\`\`\`\n<tool_call>${JSON_CALL}</tool_call>\n\`\`\`\nis how it is written.`,
  `A call is written as \`<tool_call>${JSON_CALL}</tool_call>\` in an answer.`,
  `${'This is how a call is written. '.repeat(20)}<tool_call>${JSON_CALL}</tool_call>`,
  `\`\`\`json\n${JSON_CALL}\n\`\`\`\nis a call, and this an empty list: []`,
  '<tool_call>{"name": "unknown", "arguments": {}}</tool_call>',
  '{"name": "tarn", "version": "1.0.0"}',
  `<tool_call>${JSON_CALL.slice(0, -4)}`,
  '<function=glob><parameter=pattern>*.t',
])('%j holds none', text => {
  expect(recover(text)).toEqual([[], text]);
});
