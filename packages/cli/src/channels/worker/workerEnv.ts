import { EXTERNAL_TOOL_GUARD_TOKEN_ENV } from '@tarn-code/core/runtime/envKeys';

export interface DaemonWorkerEnv {
  daemonUrl: string;
  daemonToken: string | undefined;
  /** Proves to the daemon that a prompt comes from its own worker. */
  promptAuthorization: string;
  workspace: string;
}

/** Nothing that runs later finds the secrets of the daemon, also when one of them is missing. */
export function readDaemonWorkerEnv(env: NodeJS.ProcessEnv = process.env): DaemonWorkerEnv {
  const require = (name: string) => {
    const value = env[name];
    if (value) return value;
    throw new Error(`${name} is missing: only tarn serve starts this command.`);
  };
  try {
    return {
      daemonToken: env['TARN_DAEMON_TOKEN'],
      daemonUrl: require('TARN_DAEMON_URL'),
      promptAuthorization: require('TARN_CHANNEL_DAEMON_WORKER'),
      workspace: require('TARN_DAEMON_WORKSPACE'),
    };
  } finally {
    for (const name of DAEMON_VARIABLES) delete env[name];
  }
}

const DAEMON_VARIABLES = [
  'TARN_CHANNEL_DAEMON_WORKER',
  'TARN_DAEMON_TOKEN',
  'TARN_DAEMON_URL',
  'TARN_DAEMON_WORKSPACE',
  'TARN_SERVER_TOKEN',
  EXTERNAL_TOOL_GUARD_TOKEN_ENV,
];
