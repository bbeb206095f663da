import { registerCleanup } from '../runtime/exitCleanup.ts';
import { endCommandsAtExit } from '../shell/execution/runningProcesses.ts';
import { debugLogger } from './computedValues.ts';
import type { Config } from './config.ts';
import { isDerivedConfig } from './derivedConfig.ts';
import { initializeOnce, startWorkspace } from './startSteps.ts';

/** Carries a message to a tool server that lives in the program which drives the session. */
export type SendSdkMcpMessage = (server: string, message: unknown) => Promise<unknown>;

export interface InitializeOptions {
  /** Ends the start between two of its steps. */
  signal?: AbortSignal;
  sendSdkMcpMessage?: SendSdkMcpMessage;
  /** Told after each step, for a profile of the start. */
  onStep?: (step: string) => void;
}

/** Starts the session's services, once. Who calls while that goes on waits for the same outcome. */
export async function initialize(config: Config, options: InitializeOptions = {}): Promise<void> {
  if (isDerivedConfig(config)) throw new Error('Derived Configs cannot be initialized');
  if (config.initialized) return joinInitialization(config, options);
  if (config.shutdownRequested) throw new Error('Config is shutting down');
  options.signal?.throwIfAborted();

  config.initialized = true;
  endCommandsAtExit();
  config.unregisterExitCleanup = registerCleanup(() => config.shutdown());
  config.initializationPromise = initializeOnce(config, options);
  try {
    await config.initializationPromise;
    config.initializationSucceeded = true;
    for (const action of config.startListeners.splice(0)) action();
  } finally {
    config.initializationSettled = true;
  }
}

/** Completes the start of a session whose host has only now settled on a folder. */
export async function activateProvisionalWorkspace(config: Config): Promise<void> {
  if (!config.provisionalWorkspace || config.provisionalWorkspaceActivated) return;
  // A failed run is kept: its services are half made, and the host throws the session away.
  config.provisionalWorkspaceActivation ??= startWorkspace(config);
  return config.provisionalWorkspaceActivation;
}

async function joinInitialization(config: Config, { signal }: InitializeOptions): Promise<void> {
  if (config.initializationSettled) throw new Error('Config was already initialized');
  signal?.throwIfAborted();
  debugLogger.debug(
    'Config.initialize() called while initialization is in flight; joining the existing run',
  );
  await config.initializationPromise;
}
