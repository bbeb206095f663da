// Processes that report what a session does, and end as sessions end.
import { once } from 'node:events';
import { Config } from '@tarn-code/core/config/config';
import { exitAfterCleanup, runExitCleanup } from '@tarn-code/core/runtime/exitCleanup';
import {
  ApiErrorEvent,
  ApiResponseEvent,
  UserPromptEvent,
} from '@tarn-code/core/telemetry/events/conversationEvents';
import { StartSessionEvent } from '@tarn-code/core/telemetry/events/startSessionEvent';
import { ToolCallEvent } from '@tarn-code/core/telemetry/events/toolEvents';
import * as log from '@tarn-code/core/telemetry/loggers';
import { logApiError, logApiResponse } from '@tarn-code/core/telemetry/modelRequestLoggers';
import { queryTokenUsage } from '@tarn-code/core/telemetry/usage/tokenUsage';
import { uiTelemetryService } from '@tarn-code/core/telemetry/usage/uiTelemetry';

/**
 * Plays one of three parts, chosen by the first argument, with one config that sends usage to the
 * endpoint given as the second. The parts feed made-up events to the telemetry loggers through the
 * small report functions below. The two session parts end through the exit clean-up, while the
 * measuring part prints a processor time. Any other first argument logs nothing.
 */
const [task, usageEndpoint] = process.argv.slice(2);
const config = new Config({ sessionId: 'session-1', telemetrySettings: { usageEndpoint } });

switch (task) {
  case 'session':
    await reportSession();
    break;
  case 'last-answer':
    reportAnswer(10);
    await exitAfterCleanup(0);
    break;
  case 'many-calls':
    reportManyCalls();
    break;
}

/** Goes on when it is told that the first events did not arrive. */
async function reportSession(): Promise<void> {
  log.logStartSession(config, new StartSessionEvent(config));
  log.logUserPrompt(config, new UserPromptEvent(6, 'p1', 'openai', 'MARKER', 'm1'));
  reportAnswer(100);
  reportAnswer(10, 'explore');
  reportToolCall('read_file');
  // Nothing below runs before the first data on the input, so whoever started the process decides
  // when the later events are logged.
  await once(process.stdin, 'data');

  reportToolCall('write_file');
  const failure = { durationMs: 5, promptId: 'p1', errorMessage: 'overloaded', errorType: 'E' };
  logApiError(config, new ApiErrorEvent({ model: 'm1', ...failure }), 'session-1');
  reportAnswer(200);
  // Metrics and usage are read after the clean-up has finished, and printed before the process
  // ends.
  await runExitCleanup();
  const metrics = uiTelemetryService.getMetrics();
  const usage = await queryTokenUsage({ period: 'day' });
  process.stdout.write(JSON.stringify({ metrics, usage }));
  await exitAfterCleanup(0);
}

/**
 * The answer counts 5 tokens each time and the caller picks those of the prompt: the session part
 * logs 100, 10 and 200, which makes 310 prompt tokens and 15 answer tokens, 10 and 5 of them under
 * the subagent.
 */
function reportAnswer(tokens: number, subagent?: string): void {
  const usage = { promptTokenCount: tokens, candidatesTokenCount: 5 };
  logApiResponse(
    config,
    new ApiResponseEvent('r', 'm1', 50, 'p1', 'openai', usage, undefined, subagent),
    'session-1',
  );
}

function reportToolCall(name: string): void {
  const call = new ToolCallEvent({
    call_id: 'c1',
    prompt_id: 'p1',
    function_name: name,
    function_args: { content: 'MARKER' },
    duration_ms: 3,
    status: 'success',
  });
  log.logToolCall(config, call);
}

/** The quickest of several rounds: the others may have waited for a busy machine. */
function reportManyCalls(): void {
  const times = Array.from({ length: 5 }, () => {
    // Not the time on the clock: others may use the processor, too.
    const start = process.cpuUsage();
    // The remainder keeps the names between tool-0 and tool-19, so a round logs 500 calls for each
    // of 20 names.
    for (let call = 0; call < 10_000; call++) reportToolCall(`tool-${call % 20}`);
    const { user, system } = process.cpuUsage(start);
    // The processor time comes in microseconds: 250,000 of the user and 50,000 of the system give
    // 300 milliseconds.
    return (user + system) / 1_000;
  });
  process.stdout.write(String(Math.min(...times)));
}
