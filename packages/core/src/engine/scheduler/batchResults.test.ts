/*
 * Takes tool results through the steps after a call: saving and shortening one long output,
 * fitting a whole batch into its budget, correcting what counts as read, and recording. A real
 * `Config` works in a temporary folder made anew for each test, so the tests can read the saved
 * files back or block their place. The batch test runs the real read tool first, because that
 * fills the cache which is corrected afterwards.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { Storage } from '../../config/storage/storage.ts';
import { makeRequest } from '../../tools/base/testTools.ts';
import { ReadFileTool } from '../../tools/files/readFileTool.ts';
import type { Part } from '../content/contentTypes.ts';
import {
  applyBatchOutputBudget,
  maybePersistLargeToolResult,
  noteCutReads,
  recordToolResults,
} from './batchResults.ts';
import { convertToFunctionResponse, createErrorResponse } from './toolResponses.ts';

let folder: string;
let config: Config;

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'tarn-results-'));
  // A tool without a limit of its own is cut only above this threshold plus the headroom of 2,000,
  // so at 2,101 characters or more.
  config = new Config({ targetDir: folder, truncateToolOutputThreshold: 100 });
  const storage = new Storage(folder);
  // Saved outputs land inside the test folder and go away with it.
  storage.getProjectTempDir = () => path.join(folder, 'temporary');
  config.storage = storage;
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Its data is longer than the limit of 2,100, so it would be cut if images counted as text.
 */
const image: Part = { inlineData: { mimeType: 'image/png', data: 'A'.repeat(5_000) } };
/**
 * 5,019 characters, ending in the very tag that closes a stub, to show that such a tag in an
 * output does not end the stub early.
 */
const long = `${'line\n'.repeat(1_000)}</persisted-output>`;
const save = (content: string | Part[], name = 'look') =>
  maybePersistLargeToolResult(config, '../../x', { name }, content);

test('a long text is saved whole, the model gets its beginning, and images stay', async () => {
  const { content, persistedOutputFiles } = await save([{ text: long }, image]);
  const [file = ''] = persistedOutputFiles ?? [];
  expect(readFileSync(file, 'utf8')).toBe(`${long}\n`);
  const [stub, kept] = content as Part[];
  // `toBe` asks for the same object: the image is passed on, after the stub, and not rebuilt.
  expect(kept).toBe(image);
  expect(stub?.text?.match(/<\/persisted-output>/g)).toHaveLength(1);
  expect(stub?.text).toContain(`Full output saved to: ${file}\n`);
  // What stands in for an output is not saved again.
  expect(await save(stub?.text ?? '')).toEqual({ content: stub?.text });
});

test('a tool says how much of its output is kept, and which end', async () => {
  // The tool's own limit holds without headroom. The text has 5,000 characters of lines and 17 of
  // answer, hence 5,017 in the file, while the model gets the end.
  const tool = { name: 'agent', maxOutputChars: 50, truncateKeep: 'tail' } as const;
  const { content, persistedOutputFiles } = await maybePersistLargeToolResult(
    config,
    'id',
    tool,
    `${'line\n'.repeat(1_000)}The answer is 42.`,
  );
  expect(content).toMatch(/characters left out \.\.\.\]\nline\n[\s\S]{0,45}The answer is 42\.$/);
  expect(readFileSync(persistedOutputFiles![0]!, 'utf8')).toHaveLength(5_017);
  // No length exceeds infinity, so such a tool leaves the function before anything is saved.
  const unlimited = { name: 'plan', maxOutputChars: Number.POSITIVE_INFINITY };
  expect(await maybePersistLargeToolResult(config, 'id', unlimited, long)).toEqual({
    content: long,
  });
});

test('images count as no text, and a file that was read is not saved', async () => {
  expect(await save([image])).toEqual({ content: [image] });
  expect(await save(long, 'read_file')).toEqual({ content: long });
});

test('an output that can not be saved is still shortened, and says so', async () => {
  // A plain file stands where the folder for saved outputs would have to be, so saving fails.
  writeFileSync(path.join(folder, 'temporary'), 'in the way');
  const { content, persistedOutputFiles } = await save(long);
  expect(persistedOutputFiles).toEqual([]);
  expect(content).toMatch(/^Output too large \(5 KB\)\. It could not be saved/);
});

test('files that a batch shows only in part do not count as read whole', async () => {
  const tool = new ReadFileTool(config);
  const names = ['long.txt', 'short.txt'];
  const calls = await Promise.all(
    names.map(async (name, index) => {
      // 5,000 characters against 10: under the batch budget of 1,000 only the first file is cut.
      writeFileSync(path.join(folder, name), 'line\n'.repeat(index === 0 ? 1_000 : 2));
      const request = makeRequest('read_file', { file_path: name });
      const invocation = tool.build(request.args);
      const { llmContent } = await invocation.execute(new AbortController().signal);
      const responseParts = convertToFunctionResponse(request.name, request.callId, llmContent);
      const response = { callId: request.callId, responseParts, resultDisplay: '' };
      return { status: 'success' as const, request, tool, invocation, response, durationMs: 1 };
    }),
  );
  config.toolOutputBatchBudget = 1_000;
  // The calls hold what was read and the second list holds what the model gets; the difference
  // marks a read as cut.
  await noteCutReads(config, calls, applyBatchOutputBudget(config, calls));
  const wasReadWhole = names.map(name => {
    const check = config.getFileReadCache().check(statSync(path.join(folder, name)));
    return 'entry' in check && check.entry.wasReadWhole;
  });
  expect(wasReadWhole).toEqual([false, true]);
});

test('the transcript keeps whose goal a call served; a recorder that fails stops nothing', () => {
  const goalContext = { goalId: 'g', turnId: 't' };
  const calls = [makeRequest('get_goal', {}, { goalContext }), makeRequest('look')].map(
    request => ({
      status: 'error' as const,
      request,
      response: createErrorResponse(request, 'no', undefined, 'failed'),
      durationMs: 1,
    }),
  );
  const recorded: unknown[] = [];
  recordToolResults(
    {
      recordToolResult(_parts, { callId, status }, provenance) {
        recorded.push([callId, status, provenance]);
        // Thrown after the push, so both calls appear in the list only if the loop goes on after
        // the first failure.
        throw new Error('disk full');
      },
    },
    calls,
  );
  expect(recorded).toEqual([
    [calls[0]?.request.callId, 'error', { goalContext, provenance: 'goal_runtime' }],
    [calls[1]?.request.callId, 'error', undefined],
  ]);
});
