/**
 * An agent whose host judges its tool calls: `node guardedAgent.mjs <command>...`. It runs the commands
 * one after the other, asks its parent process before each, and prints one line of JSON for each.
 */
import { createRemoteToolGuard } from '@tarn-code/cli/acpAgent/session/daemon/externalToolGuard';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import { executeToolCalls } from '@tarn-code/core/engine/scheduler/testCalls';
import { runWithInvocationContext } from '@tarn-code/core/runtime/asyncContexts';

export interface GuardedCallReport {
  status: string;
  text: string;
}

const config = await loadCliConfig(
  loadSettings(),
  { approvalMode: 'yolo' },
  {
    parameters: {
      toolInvocationGuard: createRemoteToolGuard(
        call =>
          new Promise(resolve => {
            process.once('message', resolve);
            process.send?.(call);
          }),
      ),
    },
  },
);
await config.initialize();
const { signal } = new AbortController();
for (const [index, command] of process.argv.slice(2).entries()) {
  const request = {
    callId: `${index}`,
    name: 'run_shell_command',
    args: { command },
    isClientInitiated: false,
    prompt_id: 'guarded########1',
  };
  const [call] = await runWithInvocationContext({ sessionId: '1', promptId: 'prompt-1' }, () =>
    executeToolCalls(config, [request], signal),
  );
  const report: GuardedCallReport = {
    status: call?.status ?? '',
    text: JSON.stringify(call?.response.responseParts),
  };
  process.stdout.write(`${JSON.stringify(report)}\n`);
}
await config.shutdown();
process.disconnect?.();
