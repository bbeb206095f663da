/**
 * Asks the model one question through the generator of a real session, which is set up by the
 * environment, and prints what comes, one JSON record a line: `node ask.mjs <question>`.
 */
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import type { FinishReason } from '@tarn-code/core/engine/contentGenerator/contentGenerator';
import { attemptModelCall } from '@tarn-code/core/engine/retry/retryLoop';
import { openVisibleStream } from '@tarn-code/core/engine/retry/visibleStream';

export type AskReport =
  | { part: Part }
  | { finishReason: FinishReason }
  /** The program waits before it tries again. */
  | { retry: { message: string; delayMs: number } }
  | { error: Record<string, unknown> };

try {
  await ask(process.argv[2] ?? 'Hello');
} catch (error) {
  // An error's own fields don't hold its name and message.
  const { name, message } = error instanceof Error ? error : new Error(String(error));
  print({ error: { ...Object(error), name, message } });
}

async function ask(question: string): Promise<void> {
  const config = await loadCliConfig(loadSettings(), {});
  await config.refreshAuth('openai', true);
  const generator = config.getContentGenerator();
  if (!generator) throw new Error('Signing in gave no generator.');
  const model = config.getModel();
  const request = { model, contents: question };
  const attempts = attemptModelCall(
    () => openVisibleStream(() => generator.generateContentStream(request, 'ask')),
    { config, model },
  );
  let attempt = await attempts.next();
  for (; !attempt.done; attempt = await attempts.next()) {
    const { message, delayMs } = attempt.value;
    print({ retry: { message, delayMs } });
  }
  for await (const { candidates } of attempt.value) {
    const { content, finishReason } = candidates?.[0] ?? {};
    for (const part of content?.parts ?? []) print({ part });
    if (finishReason) print({ finishReason });
  }
}

function print(report: AskReport): void {
  process.stdout.write(`${JSON.stringify(report)}\n`);
}
