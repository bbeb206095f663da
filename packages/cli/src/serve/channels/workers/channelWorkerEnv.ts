import { EXTERNAL_TOOL_GUARD_TOKEN_ENV } from '@tarn-code/core/runtime/envKeys';

export interface WorkerEnvOptions {
  /** All that the operator has given the daemon. The tokens of the bots may stand there. */
  baseEnv: NodeJS.ProcessEnv;
  daemonUrl: string;
  daemonToken: string | undefined;
  workspaceCwd: string;
  /** New for each process. */
  promptAuthorization: string;
  /** Certificates that the process has to know, beside those of the system. */
  caCertPath?: string | undefined;
}

export function createWorkerEnv(options: WorkerEnvOptions): NodeJS.ProcessEnv {
  const env = { ...options.baseEnv };
  for (const name of ['TARN_SERVER_TOKEN', 'TARN_DAEMON_TOKEN', EXTERNAL_TOOL_GUARD_TOKEN_ENV]) {
    delete env[name];
  }
  return {
    ...env,
    TARN_CODE_NO_RELAUNCH: 'true',
    TARN_CODE_SERVE: '1',
    TARN_CHANNEL_DAEMON_WORKER: options.promptAuthorization,
    TARN_DAEMON_URL: options.daemonUrl,
    TARN_DAEMON_WORKSPACE: options.workspaceCwd,
    ...(options.daemonToken !== undefined && { TARN_DAEMON_TOKEN: options.daemonToken }),
    ...(options.caCertPath !== undefined && { NODE_EXTRA_CA_CERTS: options.caCertPath }),
  };
}
