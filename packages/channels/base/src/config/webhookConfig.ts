/*
 * Checks the `webhooks` part of a channel entry and builds its sources, each with a secret and
 * named targets. parseWebhookConfig walks down from sources to targets, and each level extends the
 * path, so a message can point at "webhooks.sources.ci.targets.main.chatId". The environment is
 * passed down as a parameter, and secrets are resolved during parsing, so the result holds the
 * secret itself and not a reference.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { assertNotInternalSecret, resolveEnvVars } from './envReferences.ts';
import { failField, type RawEntry } from './fields.ts';

export interface WebhookConfig {
  sources: Readonly<Record<string, WebhookSource>>;
}

export interface WebhookSource {
  secret: string;
  targets: Readonly<Record<string, WebhookTarget>>;
}

export interface WebhookTarget {
  chatId: string;
  senderId: string;
  threadId?: string;
  isGroup?: boolean;
}

/** Fails at the first fault. */
export function parseWebhookConfig(
  channel: string,
  raw: RawEntry,
  env: NodeJS.ProcessEnv = process.env,
): WebhookConfig | undefined {
  const { webhooks } = raw;
  if (webhooks === undefined || webhooks === null) return undefined;
  // Once `webhooks` is given, `sources` must be an object too, though it may be empty.
  const { sources } = expectRecord(channel, 'webhooks', webhooks);
  const given = expectRecord(channel, 'webhooks.sources', sources);
  return {
    sources: collect(given, (name, source) =>
      parseWebhookSource(channel, `webhooks.sources.${name}`, source, env),
    ),
  };
}

function parseWebhookSource(
  channel: string,
  path: string,
  raw: unknown,
  env: NodeJS.ProcessEnv,
): WebhookSource {
  const source = expectRecord(channel, path, raw);
  const given = expectRecord(channel, `${path}.targets`, source['targets']);
  const targets = collect(given, (name, target) =>
    parseWebhookTarget(channel, `${path}.targets.${name}`, target),
  );
  // The targets are parsed above, so a fault in them is reported before one in the secret.
  return { secret: readSecret(channel, path, source, env), targets };
}

function readSecret(
  channel: string,
  path: string,
  { secret, secretEnv }: RawEntry,
  env: NodeJS.ProcessEnv,
): string {
  const hasSecret = secret !== undefined && secret !== null;
  const hasVariable = secretEnv !== undefined && secretEnv !== null;
  // Equal means both are given or neither is. Null counts as not given, but an empty text counts
  // as given and fails further down.
  if (hasSecret === hasVariable) {
    return failField(channel, path, 'must define exactly one of "secret" or "secretEnv".');
  }
  if (hasVariable) return resolveWebhookSecretEnv(channel, path, secretEnv, env);
  if (typeof secret !== 'string') return failField(channel, `${path}.secret`, 'must be a string.');
  // Here "$NAME" is read from the environment and "$$abc" stands for the literal "$abc". Any other
  // text is the secret as written.
  const resolved = resolveEnvVars(secret, env);
  return resolved || failField(channel, path, 'webhook secret must be non-empty.');
}

function resolveWebhookSecretEnv(
  channel: string,
  path: string,
  secretEnv: unknown,
  env: NodeJS.ProcessEnv,
): string {
  const field = `${path}.secretEnv`;
  if (typeof secretEnv !== 'string') return failField(channel, field, 'must be a string.');
  // "HOOK_KEY" and "$HOOK_KEY" name the same variable. Only one dollar is removed, so "$$HOOK_KEY"
  // fails the pattern below.
  const name = secretEnv.replace(/^\$/, '');
  if (!/^[A-Za-z_]\w*$/.test(name)) {
    return failField(
      channel,
      field,
      'must be an environment variable name or $-prefixed reference.',
    );
  }
  // Must come before the lookup, so that a variable the program keeps for itself is refused
  // whether or not it is set.
  assertNotInternalSecret(name);
  const value = env[name];
  if (value === undefined) {
    return failField(channel, field, 'references an unset environment variable.');
  }
  // An empty variable is refused like an unset one, so a source can't end up with an empty secret.
  return value || failField(channel, field, 'references an empty environment variable.');
}

function parseWebhookTarget(channel: string, path: string, raw: unknown): WebhookTarget {
  const target = expectRecord(channel, path, raw);
  const read = (field: string) => {
    const value = target[field];
    return typeof value === 'string'
      ? value
      : failField(channel, `${path}.${field}`, 'must be a string.');
  };
  const { isGroup } = target;
  // Null fails here, unlike in the optional fields of the channel entry.
  if (isGroup !== undefined && typeof isGroup !== 'boolean') {
    return failField(channel, `${path}.isGroup`, 'must be true or false.');
  }
  // threadId and isGroup become keys only when they are given; a threadId of null is read as given
  // and fails as no string.
  return {
    chatId: read('chatId'),
    senderId: read('senderId'),
    ...(target['threadId'] !== undefined && { threadId: read('threadId') }),
    ...(isGroup !== undefined && { isGroup }),
  };
}

function expectRecord(channel: string, path: string, value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : failField(channel, path, 'must be an object.');
}

/** The names come from outside, and "constructor" must be none that is always there. */
function collect<Value>(
  given: Record<string, unknown>,
  parse: (name: string, value: unknown) => Value,
): Record<string, Value> {
  const found: Record<string, Value> = Object.create(null);
  // The first value that parse rejects ends the loop with its error, so no partial result is
  // returned.
  for (const [name, value] of Object.entries(given)) found[name] = parse(name, value);
  return found;
}
