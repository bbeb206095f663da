/*
 * Plays one scripted terminal session and checks the trace it leaves behind, over HTTP, over gRPC
 * and in a file. One helper writes the settings, plays the session and waits for the program to
 * exit, so the tests read their output only afterwards. A marker word is planted in everything the
 * session handles and must not turn up in any output. For HTTP and the file, the spans are also
 * drawn as a tree and compared with the expected one.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  startGrpcCollector,
  startOtlpCollector,
} from '@tarn-code/testkit/otlpCollector/startOtlpCollector';
import { expect, onTestFinished, test } from 'vitest';
import { home, letKeyboardRest, openTarn, server, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false });

/** Stands in all that is typed, read, written, run and answered. */
const MARKER = 'pineapple';

async function work(telemetry: object): Promise<void> {
  home.write(`${MARKER}.txt`, `the ${MARKER} file`);
  const file = join(home.project, `${MARKER}.txt`);
  // The hook prints the marker to both streams, so neither stdout nor stderr of a hook may leak
  // into the trace.
  const hook = { type: 'command', command: `echo ${MARKER}; echo ${MARKER} >&2` };
  home.write(join(home.tarnHome, 'settings.json'), {
    telemetry: { enabled: true, ...telemetry },
    hooks: { UserPromptSubmit: [{ hooks: [hook] }], PostToolUse: [{ hooks: [hook] }] },
  });
  const call = (name: string, args: object) => ({ name, arguments: args });
  const read = call('read_file', { file_path: file });
  // Turns "the pineapple file" into "the pineapple pineapples". The old string occurs just once in
  // the text.
  const edit = { file_path: file, old_string: 'file', new_string: `${MARKER}s` };
  const prompt = `look for the ${MARKER}`;
  // The first step is tied to the prompt of the subagent and answers only that. The others serve
  // the main conversation in order: two reads, the edit, the subagent and the closing text.
  server.addSteps(
    { when: { lastMessage: prompt }, text: `No ${MARKER} there.` },
    { toolCalls: [read, call('read_file', { file_path: `${file}.missing` })] },
    { toolCalls: [call('edit', edit)] },
    { toolCalls: [call('agent', { description: prompt, prompt, subagent_type: 'Explore' })] },
    { text: `All ${MARKER}s are done.`, usage: { input: 1_234, output: 56 } },
  );
  const terminal = await openTarn([], { rows: 40 });
  await terminal.type(`Read the ${MARKER}\n`);
  // The edit asks for approval. The key is pressed only once the question is on the screen, and
  // the answer gives the tool.blocked_on_user span its accept decision.
  await terminal.waitForText('❯ 1.');
  await letKeyboardRest();
  await terminal.type('1');
  await terminal.waitForText(`All ${MARKER}s are done.`);
  await terminal.type('/quit\n');
  await terminal.exit();
}

/** In the order in which they end: the file that is missing needs no hook. */
const TREE = [
  'interaction',
  '  hook',
  '  model_request',
  '  tool',
  '    tool.execution',
  '  tool',
  '    tool.execution',
  '    hook',
  '  model_request',
  '  tool',
  '    tool.blocked_on_user',
  '    tool.execution',
  '    hook',
  '  model_request',
  '  tool',
  '    tool.execution',
  '      subagent',
  '        model_request',
  '    hook',
  '  model_request',
];

interface Span {
  name: string;
  spanId: string;
  parentSpanId: string | undefined;
}

/**
 * Rebuilds the nesting from a flat list, where children come before their parents because they end
 * first. Without a parent it starts at the roots: a hook whose parent is the interaction, listed
 * before it, gives "interaction" and then "  hook". Siblings keep the order of the list. A span
 * whose parent is absent is not drawn, nor is a POST or what hangs below it.
 */
function draw(spans: readonly Span[], parent?: string, depth = 0): string[] {
  return spans
    .filter(({ parentSpanId, name }) => parentSpanId === parent && name !== 'POST')
    .flatMap(({ name, spanId }) => [
      `${'  '.repeat(depth)}${name.replace('tarn-code.', '')}`,
      ...draw(spans, spanId, depth + 1),
    ]);
}

test('over HTTP one prompt is one trace, without a word of what was said', async () => {
  const collector = await startOtlpCollector();
  onTestFinished(collector.close);
  await work({ otlpEndpoint: collector.url, otlpProtocol: 'http' });
  const spans = collector.spans();
  expect(draw(spans)).toEqual(TREE);
  const attributesOf = (name: string) =>
    spans.filter(span => span.name === `tarn-code.${name}`).map(({ attributes }) => attributes);
  // Exactly one entry, because only the edit had to wait for the user.
  expect(attributesOf('tool.blocked_on_user')).toEqual([
    expect.objectContaining({ decision: 'accept', source: 'user', duration_ms: expect.anything() }),
  ]);
  expect(attributesOf('model_request').at(-1)).toMatchObject({
    'gen_ai.usage.input_tokens': 1_234,
    'gen_ai.usage.output_tokens': 56,
    'gen_ai.response.finish_reasons': { values: [{ stringValue: 'stop' }] },
  });
  expect(collector.text()).not.toContain(MARKER);
});

test('over gRPC the same arrives', async () => {
  const collector = await startGrpcCollector();
  onTestFinished(collector.close);
  await work({ otlpEndpoint: collector.url });
  const names = collector
    .text()
    .match(/tarn-code\.(?:interaction|tool\.blocked_on_user|subagent)/g);
  // The pattern knows three names, so a size of 3 means that each was found. No match at all gives
  // null, and a set made from null is empty.
  expect(new Set(names).size).toBe(3);
  expect(collector.text()).not.toContain(MARKER);
});

test('and in a file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-traced-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const outfile = join(folder, 'out.json');
  await work({ outfile });
  const text = readFileSync(outfile, 'utf8');
  // The file holds indented JSON documents one after another. Only the brace that closes a
  // document stands at the start of a line, so the split falls behind it. The lookbehind keeps
  // that brace, and just the newline is dropped.
  const documents = text
    .trimEnd()
    .split(/(?<=^\})\n/m)
    .map(each => JSON.parse(each));
  // Documents without a span context or a name are passed over. A root span has no parent context
  // and so gets undefined, which is where the drawing starts.
  const spans = documents
    .filter(({ spanContext, name }) => spanContext && name)
    .map(({ name, spanContext, parentSpanContext }) => ({
      name,
      spanId: spanContext.spanId,
      parentSpanId: parentSpanContext?.spanId,
    }));
  expect(draw(spans)).toEqual(TREE);
  expect(text).not.toContain(MARKER);
});
