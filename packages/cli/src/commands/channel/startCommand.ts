/*
 * Runs the chosen channels in this process until a signal ends them. startChannels turns down a
 * second service, reads the settings, and prepares an environment for the agent without the
 * channels' secrets. run then writes the service record, starts the host, waits for the abort,
 * stops the host and removes the record. Errors of either step end in failChannelCommand, unless
 * the user had already asked for the end.
 */
import { once } from 'node:events';
import { startAgentChild } from '@tarn-code/acp-bridge/process/agentChild';
import { AcpBridge } from '@tarn-code/channel-base/bridge/acp/acpBridge';
import { listReferencedVariables } from '@tarn-code/channel-base/config/envReferences';
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { exitAfterCleanup, registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import {
  type ParsedChannel,
  parseConfiguredChannels,
  readChannelEntries,
  selectChannelNames,
  selectFirstModel,
} from '../../channels/configuredChannels.ts';
import { ChannelHost } from '../../channels/host/channelHost.ts';
import {
  readServiceRecord,
  removeServiceRecord,
  writeServiceRecord,
} from '../../channels/serviceRecord/serviceRecord.ts';
import { startProcessTelemetry } from '../../config/processTelemetry.ts';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import { failChannelCommand } from './failCommand.ts';

/** `tarn channel start`: stays in the foreground until it is told to end. */
export async function startChannels(names: readonly string[]): Promise<void> {
  try {
    // The reason has been printed and the exit code set by then, so nothing is left to do.
    if (refuseSecondService()) return;
    // What the files of this folder add to it is not for the agent: it reads them, too.
    const env = { ...process.env };
    const workspaceCwd = process.cwd();
    const settings = loadSettings(workspaceCwd);
    tellIgnoredChannels(settings);
    const entries = readChannelEntries(settings);
    const selected = selectChannelNames(entries, names);
    const channels = await parseConfiguredChannels(entries, selected, workspaceCwd);
    // These are warnings only; the start goes on.
    for (const channel of channels) warnOfOpenDoor(channel);
    // The agent runs commands for people who must not learn the tokens of their channels.
    for (const name of listReferencedVariables([...entries.values()])) delete env[name];
    await run(channels, workspaceCwd, env);
  } catch (error) {
    failChannelCommand(error);
  }
}

async function run(
  channels: readonly ParsedChannel[],
  workspaceCwd: string,
  env: NodeJS.ProcessEnv,
): Promise<void> {
  // Written before the host starts, so a second start is refused even while the channels are still
  // connecting.
  const record = writeServiceRecord(channels.map(({ name }) => name));
  const life = new AbortController();
  const unregister = registerSignalHandler(() => {
    // The second signal ends the process at once.
    if (life.signal.aborted) return false;
    // Only wakes up the code below. The orderly end happens there: the host stops, the record
    // goes, and the process exits.
    life.abort();
    return true;
  });
  try {
    await startProcessTelemetry('channels');
    // The agent process takes one model for all the channels here. Without one, no --model
    // argument is passed.
    const model = selectFirstModel(channels);
    const host = await ChannelHost.start({
      channels,
      workspaceCwd,
      print: writeStdoutLine,
      signal: life.signal,
      // Each call starts a new agent child. It must get the stripped env and not process.env,
      // which still holds the tokens.
      startBridge: () =>
        AcpBridge.start(client =>
          startAgentChild({
            entryScript: process.argv[1] ?? '',
            args: model ? ['--model', model] : [],
            cwd: workspaceCwd,
            env,
            ...client,
          }),
        ),
    });
    // An abort that came during the start fires no second event, so waiting for it then would
    // never end.
    if (!life.signal.aborted) await once(life.signal, 'abort');
    await host.stop();
  } catch (error) {
    // He has ended it before it was there.
    if (!life.signal.aborted) throw error;
  } finally {
    unregister();
    // Removed only after the host has stopped or failed, so that another service can't start
    // beside one that is still ending.
    removeServiceRecord(record);
  }
  // Also reached when a signal broke off the start, which counts as a success. A real failure is
  // thrown past this line and keeps its exit code of 1.
  await exitAfterCleanup(0);
}

/**
 * True when a service is already recorded. Its owner decides the advice, since "tarn channel stop"
 * doesn't end channels that tarn serve runs.
 */
function refuseSecondService(): boolean {
  const record = readServiceRecord();
  if (!record) return false;
  const { owner, pid, startedAt } = record;
  const lines =
    owner === 'serve'
      ? [
          `Error: Channel service is managed by tarn serve (PID ${pid}, started ${startedAt}).`,
          'Stop the tarn serve process to stop managed channels.',
        ]
      : [
          `Error: Channel service is already running (PID ${pid}, started ${startedAt}).`,
          'Use "tarn channel stop" to stop it first.',
        ];
  for (const line of lines) writeStderrLine(line);
  process.exitCode = 1;
  return true;
}

function tellIgnoredChannels({ isTrusted, workspace }: LoadedSettings): void {
  // Silent when the folder is trusted, or when its settings name no channels that could be missed.
  if (isTrusted || Object.keys(workspace.originalSettings.channels ?? {}).length === 0) return;
  writeStderrLine(
    'The channels in the settings of this project do not count, since its folder is not trusted.',
  );
}

function warnOfOpenDoor({ name, config: { senderPolicy, approvalMode } }: ParsedChannel): void {
  const isUnattended = approvalMode === ApprovalMode.AUTO || approvalMode === ApprovalMode.YOLO;
  // Both must hold: a mode that approves by itself is not warned of while the sender policy is
  // anything but "open", and an open channel isn't while its approval mode is another.
  if (!isUnattended || senderPolicy !== 'open') return;
  writeStderrLine(
    `Warning: everybody who finds the bot of "${name}" can run commands on this machine (senderPolicy "open" with approvalMode "${approvalMode}").`,
  );
}
