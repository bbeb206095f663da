import { SERVICE_HOST_VARIABLES } from '../models/serviceHosts.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** "1" switches it on. */
export const PRIVATE_CONVERSATIONS_RUNTIME_ENV = 'TARN_CODE_PRIVATE_CONVERSATIONS_RUNTIME';
export const PRIVATE_CONVERSATIONS_RUNTIME_ENABLE = '1';
/** The key to the service that judges tool calls for the daemon. */
export const EXTERNAL_TOOL_GUARD_TOKEN_ENV = 'TARN_SERVE_TOOL_GUARD_TOKEN';
export const ACP_REPEATED_TOOL_FAILURE_GUARD_ENV = 'TARN_CODE_ACP_REPEATED_TOOL_FAILURE_GUARD';
/** Both hand what happened to a settings file on to a relaunched process. */
export const SETTINGS_CORRUPTED_PATH_ENV = 'TARN_CODE_SETTINGS_CORRUPTED_PATH';
export const SETTINGS_WAS_RECOVERED_ENV = 'TARN_CODE_SETTINGS_WAS_RECOVERED';

/** Variables that change which code a started program loads. */
export function isLoaderEnvKey(key: string): boolean {
  const name = key.toUpperCase();
  return LOADER_KEYS.has(name) || name.startsWith('LD_') || name.startsWith('DYLD_');
}

const LOADER_KEYS: ReadonlySet<string> = new Set([
  'NODE_OPTIONS',
  'NODE_PATH',
  'PYTHONPATH',
  'PYTHONSTARTUP',
  'PERL5OPT',
  'RUBYOPT',
  'JAVA_TOOL_OPTIONS',
  'BASH_ENV',
  'ENV',
]);

/** Marks that the system sets on processes it has started itself. A file must not forge them. */
export function isPrivateProvenanceEnvKey(key: string): boolean {
  return PROVENANCE_KEYS.has(key.toUpperCase());
}

const PROVENANCE_KEYS: ReadonlySet<string> = new Set([
  PRIVATE_CONVERSATIONS_RUNTIME_ENV,
  'TARN_CODE_SERVE',
  'TARN_CODE_DESKTOP',
  'TARN_CODE_CLI',
  SETTINGS_CORRUPTED_PATH_ENV,
  SETTINGS_WAS_RECOVERED_ENV,
  'TARN_CHANNEL_DAEMON_WORKER',
  'TARN_DAEMON_URL',
  'TARN_DAEMON_WORKSPACE',
  'TARN_DAEMON_TOKEN',
]);

/**
 * What no file of a project may set: the programs that the user's tools start, the repository and
 * configuration that git uses, and where this system keeps its state and sends credentials.
 */
export function isHardcodedProjectEnvExclusion(key: string): boolean {
  const name = key.toUpperCase();
  return (
    PROJECT_EXCLUSIONS.has(name) ||
    PROJECT_EXCLUSION_PATTERN.test(name) ||
    // How the code of strangers is run is the user's choice, and not theirs.
    name.startsWith('TARN_REVIEW_') ||
    READER_PATTERN.test(name) ||
    TELEMETRY_PATTERN.test(name)
  );
}

/** Of the variables of this system, a project may set only those that concern its own sessions. */
export function mayProjectSetEnvKey(key: string): boolean {
  const name = key.toUpperCase();
  if (isHardcodedProjectEnvExclusion(name)) return false;
  return !name.startsWith('TARN_') || PROJECT_OWN_PATTERN.test(name);
}

/** The keys are those of a provider that the project brings along. */
const PROJECT_OWN_PATTERN =
  /^TARN_(?:MODEL|CUSTOM_API_KEY_\w+|CODE_(?:API_TIMEOUT_MS|LANG|MEMORY_LOCAL|MEMORY_PROJECT_SCOPE)|STREAM_(?:IDLE_TIMEOUT|MAX_LIFETIME)_MS)$/;

const PROJECT_EXCLUSION_PATTERN = /^(?:GIT_CONFIG_(?:KEY|VALUE)_\d+|GIT_TRACE\w*|SSH_\w+)$/;

/**
 * Options, settings and libraries of programs such as `tar t`, `npm ls` and `less`, which run unasked
 * because they only read. By these they start others, write files or send what they know.
 */
const READER_PATTERN = new RegExp(
  `^(?:${[
    'XDG_\\w+|ZDOTDIR|INPUTRC|IFS|CDPATH|GCONV_PATH|TERMINFO\\w*|BC_ENV_ARGS|AWK(?:LIB)?PATH',
    '(?:TAR|GREP)_OPTIONS|ZIPOPT|UNZIP(?:OPT)?|XZ_(?:OPT|DEFAULTS)|GZIP|LESS|LESSKEY\\w*|MANOPT|\\w+PAGER',
    '(?:NPM_CONFIG|PIP|YARN|SYSTEMD)_\\w+|CURL_HOME|WGETRC|GH_CONFIG_DIR|GNUPGHOME',
    'OPENSSL_(?:CONF|ENGINES|MODULES)|PYTHON(?:HOME|USERBASE|BREAKPOINT)|PERL(?:5\\w+|LIB)|RUBYLIB',
    '(?:JDK|_)_?JAVA_OPTIONS|GO(?:ENV|ROOT|TOOLCHAIN)',
  ].join('|')})$`,
);

/** Through whom the user's telemetry goes, whom it trusts, and what it holds. */
const TELEMETRY_PATTERN = /^(?:OTEL|GRPC|NO_GRPC|TARN_TELEMETRY)_/;

const PROJECT_EXCLUSIONS: ReadonlySet<string> = new Set([
  'PATH',
  'HOME',
  'SHELL',
  'BROWSER',
  'EDITOR',
  'VISUAL',
  'PAGER',
  // What shells, pagers and searches run besides the command itself.
  'SHELLOPTS',
  'BASHOPTS',
  'PS4',
  'PROMPT_COMMAND',
  'LESSOPEN',
  'LESSCLOSE',
  'RIPGREP_CONFIG_PATH',
  'NODE_TLS_REJECT_UNAUTHORIZED',
  // Whoever stands in between reads what is sent, and the user's keys with it.
  'HTTP_PROXY',
  'HTTPS_PROXY',
  'ALL_PROXY',
  'NO_PROXY',
  'NODE_USE_ENV_PROXY',
  'NODE_EXTRA_CA_CERTS',
  'SSL_CERT_FILE',
  'SSL_CERT_DIR',
  'WEB_SEARCH_BASE_URL',
  'TARN_HOME',
  'TARN_RUNTIME_DIR',
  'TARN_SANDBOX',
  'TARN_SANDBOX_IMAGE',
  'TARN_SANDBOX_MOUNTS',
  'SANDBOX',
  // Where the container of the sandbox is started, with the user's keys in it.
  'DOCKER_CERT_PATH',
  'DOCKER_CONFIG',
  'DOCKER_CONTEXT',
  'DOCKER_HOST',
  'DOCKER_TLS_VERIFY',
  'CONTAINER_CONNECTION',
  'CONTAINER_HOST',
  'CONTAINER_SSHKEY',
  'CONTAINERS_CONF',
  'CONTAINERS_CONF_OVERRIDE',
  'CONTAINERS_REGISTRIES_CONF',
  'CONTAINERS_STORAGE_CONF',
  // Where a new version of this program comes from.
  'TARN_UPDATE_BASE_URL',
  'TARN_CODE_MANAGED_NPM_ROOT',
  'TARN_CODE_MANAGED_NPM_PIN',
  'TARN_CODE_MEMORY_TEAM_SYNC',
  // The companion of an editor, which starts a program and says whether the project is trusted.
  'TARN_CODE_IDE_SERVER_STDIO_COMMAND',
  'TARN_CODE_IDE_SERVER_STDIO_ARGS',
  'TARN_CODE_IDE_SERVER_PORT',
  'TARN_CODE_IDE_WORKSPACE_PATH',
  'TERM_PROGRAM',
  ...SERVICE_HOST_VARIABLES,
  // Programs that git starts.
  'GIT_ASKPASS',
  'GIT_EDITOR',
  'GIT_EXEC_PATH',
  'GIT_EXTERNAL_DIFF',
  'GIT_PAGER',
  'GIT_PROXY_COMMAND',
  'GIT_SEQUENCE_EDITOR',
  'GIT_SSH',
  'GIT_SSH_COMMAND',
  'GIT_SSH_VARIANT',
  // The repository it works on.
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_CEILING_DIRECTORIES',
  'GIT_COMMON_DIR',
  'GIT_DIR',
  'GIT_DISCOVERY_ACROSS_FILESYSTEM',
  'GIT_GRAFT_FILE',
  'GIT_INDEX_FILE',
  'GIT_NAMESPACE',
  'GIT_OBJECT_DIRECTORY',
  'GIT_REPLACE_REF_BASE',
  'GIT_SHALLOW_FILE',
  'GIT_WORK_TREE',
  // Its configuration, and what it accepts from the network.
  'GIT_ALLOW_PROTOCOL',
  'GIT_ATTR_SOURCE',
  'GIT_CONFIG',
  'GIT_CONFIG_COUNT',
  'GIT_CONFIG_GLOBAL',
  'GIT_CONFIG_NOSYSTEM',
  'GIT_CONFIG_PARAMETERS',
  'GIT_CONFIG_SYSTEM',
  'GIT_PROTOCOL_FROM_USER',
  'GIT_SSL_CAINFO',
  'GIT_SSL_CAPATH',
  'GIT_SSL_NO_VERIFY',
  'GIT_TEMPLATE_DIR',
]);

/** Secrets of this system. Text that may name variables, in settings or hooks, never gets them. */
export function isInternalSecretEnvVar(key: string): boolean {
  return INTERNAL_SECRETS.has(key.toUpperCase());
}

const INTERNAL_SECRETS: ReadonlySet<string> = new Set([
  'TARN_SERVER_TOKEN',
  'TARN_DAEMON_TOKEN',
  EXTERNAL_TOOL_GUARD_TOKEN_ENV,
  'TARN_CODE_MESSAGING_TOKEN',
]);

/**
 * What was given to this program and not to what it starts, such as a provider's key in the settings. The value
 * counts, too: the user may have exported a variable of that name.
 */
export function keepFromChildren(name: string, value: string): void {
  ownVariables.add(toEntry(name, value));
}

/** Sessions of one process may have another value for the same name, and each of them counts. */
const ownVariables = new Set<string>();
const closedVariables = new Set<string>();

function toEntry(name: string, value: string | undefined): string {
  return `${name}=${value}`;
}

/**
 * What commands print reaches the model, and this stands in a file that a rule closes to it. Hooks and tool servers
 * still get it: the user has set them up for that.
 */
export function keepFromCommands(name: string, value: string): void {
  closedVariables.add(toEntry(name, value));
}

export function leaveOutClosedVariables(env: Environment): NodeJS.ProcessEnv {
  const isOpen = ([name, value]: [string, string | undefined]) =>
    !closedVariables.has(toEntry(name, value));
  return Object.fromEntries(Object.entries(env).filter(isOpen));
}

/**
 * The environment for shells, hooks, servers and uploads. The daemon's secrets stay here, and no
 * override brings one back; what the user has exported goes along. An override without a value removes
 * a variable.
 */
export function scrubChildEnvironment(
  env: Environment,
  overrides: Environment = {},
  platform: NodeJS.Platform = process.platform,
): NodeJS.ProcessEnv {
  const result: NodeJS.ProcessEnv = { ...env };
  for (const [name, value] of Object.entries(result)) {
    if (ownVariables.has(toEntry(name, value))) delete result[name];
  }
  for (const [name, value] of Object.entries(overrides)) {
    // Windows would take the older of two names that differ only in case.
    if (platform === 'win32') removeIgnoringCase(result, name);
    if (value === undefined) delete result[name];
    else result[name] = value;
  }
  for (const name of Object.keys(result)) {
    if (NOT_FOR_CHILDREN.has(name.toUpperCase())) delete result[name];
  }
  return result;
}

const NOT_FOR_CHILDREN: ReadonlySet<string> = new Set([
  'TARN_SERVER_TOKEN',
  'TARN_DAEMON_TOKEN',
  EXTERNAL_TOOL_GUARD_TOKEN_ENV,
  'TARN_DAEMON_URL',
  'TARN_DAEMON_WORKSPACE',
  'TARN_CHANNEL_DAEMON_WORKER',
]);

function removeIgnoringCase(env: NodeJS.ProcessEnv, name: string): void {
  for (const key of Object.keys(env)) {
    if (key.toUpperCase() === name.toUpperCase()) delete env[key];
  }
}

export function isSafeModeEnv(env: Environment = process.env): boolean {
  const value = env['TARN_CODE_SAFE_MODE']?.trim().toLowerCase();
  return value === '1' || value === 'true';
}

/** Names the host of an editor session that does not name itself. */
export function resolveAcpChannelFallback(
  env: Environment = process.env,
): 'desktop' | 'daemon' | 'ACP' {
  if (env['TARN_CODE_DESKTOP'] === '1') return 'desktop';
  return env['TARN_CODE_SERVE'] === '1' ? 'daemon' : 'ACP';
}

/** Reads a limit or rate: plain digits for a number above zero, else the fallback. */
export function parsePositiveIntegerEnv(value: string | undefined, fallback: number): number {
  const text = value?.trim() ?? '';
  const number = /^[0-9]+$/.test(text) ? Number(text) : 0;
  return number > 0 && Number.isSafeInteger(number) ? number : fallback;
}
