import type { Config } from '@tarn-code/core/config/config';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { OutputConfig } from './assistantMessage.ts';
import type { BaseJsonOutputAdapter } from './baseJsonOutputAdapter.ts';

/** The writer for the format of the session. Only the one that is needed is loaded. */
export async function createOutputAdapter(
  config: OutputConfig & Pick<Config, 'getOutputFormat' | 'getIncludePartialMessages'>,
): Promise<BaseJsonOutputAdapter> {
  switch (config.getOutputFormat()) {
    case 'json': {
      const { JsonOutputAdapter } = await import('./jsonOutputAdapter.ts');
      return new JsonOutputAdapter(config);
    }
    case 'stream-json': {
      const { StreamJsonOutputAdapter } = await import('./streamJsonOutputAdapter.ts');
      return new StreamJsonOutputAdapter(config, {
        includePartialMessages: config.getIncludePartialMessages(),
      });
    }
    case 'text': {
      const { TextOutputAdapter } = await import('./textOutputAdapter.ts');
      return new TextOutputAdapter(config);
    }
  }
}

/** Whoever reads the output learns that the rest of the conversation is not saved. */
export function reportChatRecordingFailureToAdapter(
  adapter: Pick<BaseJsonOutputAdapter, 'emitSystemMessage'>,
  { sessionId, error }: { sessionId: string; error: unknown },
): void {
  adapter.emitSystemMessage('recording_failure', {
    session_id: sessionId,
    error: getErrorMessage(error),
  });
}

/** A library that prints would break whoever reads the protocol. */
export function keepStdoutForProtocol(): void {
  const toStderr = console.error.bind(console);
  Object.assign(console, { log: toStderr, info: toStderr, debug: toStderr, dir: toStderr });
}
