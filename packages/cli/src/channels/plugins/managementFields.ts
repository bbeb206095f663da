/** The forms by which clients set up a channel. */
import type { ChannelPlugin, ManagementField } from '@tarn-code/channel-base/channelPlugin';
import { SESSION_SCOPES, type SessionScope } from '@tarn-code/channel-base/routing/routingKeys';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

/** Fails with the first fault of a plugin's form. */
export function assertManagementDescriptor({
  management,
  defaultSessionScope = 'user',
}: ChannelPlugin): void {
  // A plugin without a form is valid, and its scope isn't looked at.
  if (management === undefined) return;
  if (!SESSION_SCOPES.includes(defaultSessionScope)) {
    throw new Error('Channel defaultSessionScope is invalid.');
  }
  const { fields, validateConfig } = management;
  // An `async` function has the constructor `AsyncFunction`, so it is refused here.
  const isSynchronous =
    typeof validateConfig === 'function' && validateConfig.constructor.name === 'Function';
  if (validateConfig !== undefined && !isSynchronous) {
    throw new Error(
      'Channel management metadata must declare validateConfig as a synchronous function.',
    );
  }
  if (!Array.isArray(fields)) {
    throw new Error('Channel management metadata must declare a fields array.');
  }
  // Must run before the search below, which takes `key` out of each entry and would fail on one
  // that is null.
  assertManagementFields(fields, '');
  const scope = fields.find(({ key }) => key === 'sessionScope');
  if (!scope) return;
  if (scope.kind !== 'enum') throw new Error('Channel field "sessionScope" must be an enum.');
  // The default has to be among the choices: a plugin that names no default scope must offer
  // `user`.
  if (!scope.options?.some(({ value }: { value: string }) => value === defaultSessionScope)) {
    throw new Error('Channel field "sessionScope" must include the channel defaultSessionScope.');
  }
}

/**
 * Calls itself for the fields inside a record. Errors name the whole path: a `token` within `auth`
 * is `auth.token`, and a first field there without a key is `auth.0`. Keys must be unique within
 * one level only, as each call has its own set.
 */
function assertManagementFields(fields: readonly unknown[], parentPath: string): void {
  const seen = new Set<string>();
  for (const [index, field] of fields.entries()) {
    const key = isRecord(field) ? field['key'] : undefined;
    const path = parentPath + (typeof key === 'string' && key ? key : String(index));
    if (!isRecord(field) || typeof key !== 'string' || !key) {
      throw new Error(`Channel field "${path}" must declare a non-empty string key.`);
    }
    if (seen.has(key)) throw new Error(`Channel field "${path}" is declared more than once.`);
    seen.add(key);
    const { kind, options, fields: inner } = field;
    if (typeof kind !== 'string' || !FIELD_KINDS.includes(kind)) {
      throw new Error(
        `Channel field "${path}" must have one of the kinds ${FIELD_KINDS.join(', ')}.`,
      );
    }
    const hasOptions = Array.isArray(options) && options.length > 0;
    if (kind === 'enum' && !hasOptions) {
      throw new Error(`Channel field "${path}" must declare its options.`);
    }
    // Inner fields are checked for records alone; other kinds are done here.
    if (kind !== 'record') continue;
    if (!Array.isArray(inner)) throw new Error(`Channel field "${path}" must declare its fields.`);
    assertManagementFields(inner, `${path}.`);
  }
}

/** The fields of a platform, and those that every channel has. */
export function managementFieldsWithSharedControls(
  declared: readonly ManagementField[],
  defaultScope: SessionScope,
): ManagementField[] {
  // Copies the field instead of changing it, since the declaration belongs to the plugin, which
  // the registry keeps for later calls.
  const own = declared.map(field =>
    field.key === 'sessionScope' && field.default === undefined
      ? { ...field, default: defaultScope }
      : field,
  );
  const scope: ManagementField = {
    key: 'sessionScope',
    label: 'Session Scope',
    kind: 'enum',
    required: true,
    default: defaultScope,
    description: 'Controls how conversations share persistent agent sessions',
    options: SESSION_SCOPES.map(value => ({ value })),
  };
  const shared = [...ACCESS_FIELDS, scope, ...CONVERSATION_FIELDS];
  // A field of the plugin wins over the shared one with its key, and its place is kept. A plugin
  // with `token` and `dmPolicy` gives `token`, `dmPolicy`, `senderPolicy`, `groupPolicy`,
  // `sessionScope`, `multiSession`, `instructions`.
  return [...own, ...shared.filter(({ key }) => !own.some(field => field.key === key))];
}

/**
 * Checked when plugins are loaded. A new kind has to be added here too, or the registry drops the
 * form of each plugin that uses it.
 */
const FIELD_KINDS = ['string', 'secret', 'boolean', 'enum', 'record'];

/**
 * By default direct messages are open and groups are disabled, unless the plugin declares a field
 * with the same key.
 */
const ACCESS_FIELDS: readonly ManagementField[] = [
  {
    key: 'senderPolicy',
    label: 'Who May Write',
    kind: 'enum',
    default: 'pairing',
    description: 'Strangers get a code, are ignored, or are answered like everybody',
    options: ['pairing', 'allowlist', 'open'].map(value => ({ value })),
  },
  {
    key: 'dmPolicy',
    label: 'Direct Messages',
    kind: 'enum',
    default: 'open',
    options: ['open', 'disabled'].map(value => ({ value })),
  },
  {
    key: 'groupPolicy',
    label: 'Groups',
    kind: 'enum',
    default: 'disabled',
    options: ['disabled', 'allowlist', 'pairing', 'open'].map(value => ({ value })),
  },
];

/**
 * These have no default, so a form shows them as not set.
 */
const CONVERSATION_FIELDS: readonly ManagementField[] = [
  {
    key: 'multiSession',
    label: 'Named Sessions',
    kind: 'boolean',
    description: 'Retain an owner-scoped catalog of named tasks in daemon-managed mode',
  },
  {
    key: 'instructions',
    label: 'Instructions',
    kind: 'string',
    multiline: true,
    description:
      'Guidance injected into each channel session context; some channels replace their own default guidance when this is set',
  },
];
