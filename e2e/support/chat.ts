/**
 * Asks the model one prompt after the other in one chat and prints each answer as a front end shows
 * it: `node chat.mjs [options] <prompt>...`. The settings are those of the environment.
 */

import { parseArgs } from 'node:util';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import type { ChatCompressor } from '@tarn-code/core/engine/chat/chatCompressor';
import { LlmChat } from '@tarn-code/core/engine/chat/llmChat';
import type { ChatEvent } from '@tarn-code/core/engine/client/turnEvents';
import { CompressionStatus } from '@tarn-code/core/engine/compression/compressionStatus';
import { getFunctionCalls, getResponseText } from '@tarn-code/core/engine/content/content';
import type { FunctionCall } from '@tarn-code/core/engine/content/contentTypes';
import { uiTelemetryService } from '@tarn-code/core/telemetry/usage/uiTelemetry';
import { parseAndFormatApiError } from '@tarn-code/core/utils/errors/apiErrorText';

/** What `--report` prints for each prompt, one line of JSON each. */
export interface AnswerReport {
  shown: string;
  calls: FunctionCall[];
  /** Everything but the pieces of the answer. */
  notices: Array<Exclude<ChatEvent, { type: 'chunk' }>>;
  error?: string;
}

const { values: options, positionals: prompts } = parseArgs({
  allowPositionals: true,
  options: {
    report: { type: 'boolean' },
    /** Aborts the first prompt as soon as this text is shown. */
    'abort-at': { type: 'string' },
    /** What stands in for the summary of the older history. */
    compressor: { type: 'string' },
  },
});

const config = await loadCliConfig(loadSettings(), {});
await config.refreshAuth('openai', true);
const chat = new LlmChat(config, {}, [], undefined, uiTelemetryService, {
  compressor: options.compressor ? createCompressor(options.compressor) : undefined,
});
for (const [index, prompt] of prompts.entries()) {
  const report = await ask(prompt, index === 0 ? options['abort-at'] : undefined);
  if (options.report) process.stdout.write(`${JSON.stringify(report)}\n`);
  else {
    process.stdout.write(report.shown);
    if (report.error) process.stderr.write(`${report.error}\n`);
  }
}
await config.shutdown();

async function ask(message: string, abortAt: string | undefined): Promise<AnswerReport> {
  const abort = new AbortController();
  const report: AnswerReport = { shown: '', calls: [], notices: [] };
  const request = { message, config: { abortSignal: abort.signal } };
  try {
    for await (const event of chat.sendMessageStream(config.getModel(), request, 'chat########1')) {
      if (event.type === 'chunk') {
        report.shown += getResponseText(event.value) ?? '';
        report.calls.push(...(getFunctionCalls(event.value) ?? []));
        if (abortAt && report.shown.includes(abortAt)) abort.abort();
        continue;
      }
      report.notices.push(event);
      const isDropped = event.type === 'retry' && !event.isContinuation;
      if (isDropped || event.type === 'model_fallback') {
        report.shown = '';
        report.calls = [];
      }
    }
  } catch (error) {
    report.error = parseAndFormatApiError(error, config.getAuthType());
  }
  return report;
}

/** Keeps the last turn of the user only. */
function createCompressor(summary: string): ChatCompressor {
  const compress: ChatCompressor['compressFast'] = it => {
    const originalTokenCount = it.estimatePromptTokens();
    it.setHistory([
      { role: 'user', parts: [{ text: summary }] },
      { role: 'model', parts: [{ text: 'I see.' }] },
      ...it.getHistoryTailShallow(1),
    ]);
    it.setLastPromptTokenCount(100, { isEstimated: true });
    const compressionStatus = CompressionStatus.COMPRESSED;
    return { originalTokenCount, newTokenCount: 100, compressionStatus };
  };
  return { compress: async it => compress(it), compressFast: compress };
}
