/*
 * Reports what can be learned from the daemon's own process: its runtime, which known variables
 * are set, and whether Node.js, git and npm are fit for use. The environment is passed in once and
 * serves both the variable list and the program search. The preflight checks run through
 * `safeCheck`, so their promise yields a cell per check even when one throws.
 */
import { mapDomainErrorToErrorKind } from '@tarn-code/acp-bridge/errors/errorKinds';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { ALL_PROVIDERS } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { findExecutable } from '@tarn-code/core/utils/process/findExecutable';

type Environment = Readonly<Record<string, string | undefined>>;

/**
 * `hint` goes with a check that ran and found something amiss, `error` with one that threw.
 */
export interface PreflightCell {
  kind: string;
  status: 'ok' | 'warning' | 'error';
  locality: 'daemon';
  detail?: object;
  hint?: string;
  error?: string;
  /**
   * Absent when the error belongs to no known kind.
   */
  errorKind?: string;
}

/** What the daemon can tell of itself, without an agent. */
export function createDaemonStatusProvider(env: Environment = process.env) {
  return {
    /** Names of variables, and whether they are set. Never a value. */
    getEnvStatus: (workspaceCwd: string, acpChannelLive: boolean) => ({
      v: STATUS_SCHEMA_VERSION,
      workspaceCwd,
      initialized: true,
      acpChannelLive,
      runtime: { node: process.version, platform: process.platform, arch: process.arch },
      variables: VARIABLES.map(name => ({ name, set: Boolean(env[name]) })),
    }),

    getDaemonPreflightCells: (): Promise<PreflightCell[]> =>
      Promise.all([
        safeCheck('node', checkRuntime),
        safeCheck('git', () => checkProgram('git', env)),
        safeCheck('npm', () => checkProgram('npm', env)),
      ]),
  };
}

type CheckResult = Pick<PreflightCell, 'status' | 'detail' | 'hint'>;

/** A check that fails is a cell like the others. */
export async function safeCheck(
  kind: string,
  check: () => CheckResult | Promise<CheckResult>,
): Promise<PreflightCell> {
  try {
    // The `await` has to be inside the `try`, or a rejected check would escape the `catch`. It
    // also lets plain and asynchronous checks be treated alike.
    return { kind, locality: 'daemon', ...(await check()) };
  } catch (error) {
    const errorKind = mapDomainErrorToErrorKind(error);
    return {
      kind,
      locality: 'daemon',
      status: 'error',
      error: getErrorMessage(error),
      ...(errorKind && { errorKind }),
    };
  }
}

function checkRuntime(): CheckResult {
  // For `22.3.1` this gives 22 and 3; the patch number is ignored.
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  const [leastMajor, leastMinor] = LEAST_NODE;
  // The minor number counts only when the major ones are equal: with a least version of 20.19,
  // 20.18 fails, while 20.19 and 22.0 pass.
  const isNewEnough = major > leastMajor || (major === leastMajor && minor >= leastMinor);
  const detail = { version: process.version };
  return isNewEnough
    ? { status: 'ok', detail }
    : { status: 'error', detail, hint: `Needs Node.js ${LEAST_NODE.join('.')} or newer.` };
}

/**
 * A missing program is a warning, not an error as with an old Node.js.
 */
function checkProgram(name: string, env: Environment): CheckResult {
  const path = findExecutable(name, env);
  return path
    ? { status: 'ok', detail: { path } }
    : { status: 'warning', hint: `${name} is not on the search path of the daemon.` };
}

/** As `engines` of the package says. */
const LEAST_NODE = [20, 19] as const;
/**
 * Built once on load. Providers whose `envKey` isn't a string are left out, and the set drops
 * names that providers share with each other or with the fixed list. `getEnvStatus` reports a
 * variable that is present but empty as not set.
 */
const VARIABLES = [
  ...new Set([
    ...ALL_PROVIDERS.flatMap(({ envKey }) => (typeof envKey === 'string' ? [envKey] : [])),
    'OPENAI_API_KEY',
    'ANTHROPIC_API_KEY',
    'HTTPS_PROXY',
    'HTTP_PROXY',
    'NO_PROXY',
    'TARN_HOME',
    'TARN_RUNTIME_DIR',
  ]),
];
