// What users do and set up: commands, extensions, signing in, hooks, skills and feedback.
import { cutText } from '../../utils/text/formatters.ts';
import { defineEvent, stamp } from './defineEvent.ts';

/** The terminal sent a key sequence without an end. */
export const KittySequenceOverflowEvent = defineEvent(
  'kitty_sequence_overflow',
  (sequence_length: number, sequence: string) => ({
    sequence_length,
    truncated_sequence: cutText(sequence, 20),
  }),
);
/**
 * The length is the caller's number and is not taken from the cut text: a sequence of 21
 * characters is recorded with sequence_length 21 and 20 characters of text.
 */
export type KittySequenceOverflowEvent = InstanceType<typeof KittySequenceOverflowEvent>;

/**
 * Gives a plain object, so it is told apart by its 'event.name' and not by instanceof. The spread
 * copies every field the caller's object has at run time, even one that the type does not name.
 */
export function makeSlashCommandEvent(fields: { command: string }) {
  return { ...stamp('slash_command'), ...fields };
}
export type SlashCommandEvent = ReturnType<typeof makeSlashCommandEvent>;

export const ModelSlashCommandEvent = defineEvent('model_slash_command', (model_name: string) => ({
  model_name,
}));
export type ModelSlashCommandEvent = InstanceType<typeof ModelSlashCommandEvent>;

export const IdeConnectionEvent = defineEvent('ide_connection', (connection_type: string) => ({
  connection_type,
}));
export type IdeConnectionEvent = InstanceType<typeof IdeConnectionEvent>;

/**
 * All four arguments are plain strings taken by position. The compiler cannot notice two that are
 * swapped, so keep to the order name, version, source, status.
 */
export const ExtensionInstallEvent = defineEvent(
  'extension_install',
  (
    extension_name: string,
    extension_version: string,
    extension_source: string,
    status: string,
  ) => ({ extension_name, extension_version, extension_source, status }),
);
export type ExtensionInstallEvent = InstanceType<typeof ExtensionInstallEvent>;

export const ExtensionUninstallEvent = defineEvent(
  'extension_uninstall',
  (extension_name: string, status: string) => ({ extension_name, status }),
);
export type ExtensionUninstallEvent = InstanceType<typeof ExtensionUninstallEvent>;

/**
 * The new version comes before the previous one among the arguments, but after it in the record.
 * Six strings in a row make this easy to get wrong: ('lint', 'id-1', '2.0', '1.9', 'git',
 * 'success') means an update from 1.9 to 2.0.
 */
export const ExtensionUpdateEvent = defineEvent(
  'extension_update',
  (
    extension_name: string,
    extension_id: string,
    extension_version: string,
    extension_previous_version: string,
    extension_source: string,
    status: string,
  ) => ({
    extension_name,
    extension_id,
    extension_previous_version,
    extension_version,
    extension_source,
    status,
  }),
);
export type ExtensionUpdateEvent = InstanceType<typeof ExtensionUpdateEvent>;

/**
 * The scope is recorded as given. This record and the one for disabling have the same fields and
 * differ only in their event name.
 */
export const ExtensionEnableEvent = defineEvent(
  'extension_enable',
  (extension_name: string, setting_scope: string) => ({ extension_name, setting_scope }),
);
export type ExtensionEnableEvent = InstanceType<typeof ExtensionEnableEvent>;

export const ExtensionDisableEvent = defineEvent(
  'extension_disable',
  (extension_name: string, setting_scope: string) => ({ extension_name, setting_scope }),
);
export type ExtensionDisableEvent = InstanceType<typeof ExtensionDisableEvent>;

/**
 * error_message is always a key of the record and holds undefined when the caller gave none.
 */
export const AuthEvent = defineEvent(
  'auth',
  (
    auth_type: string,
    /** "manual" when the user set up a provider. */
    action_type: string,
    /** "success", "error" or another reason for not being signed in. */
    status: string,
    /** As shown to the user. */
    error_message?: string,
  ) => ({ auth_type, action_type, status, error_message }),
);
export type AuthEvent = InstanceType<typeof AuthEvent>;

/** Input and output are exported as they are: only to be given while prompt logging is on. */
export const HookCallEvent = defineEvent(
  'hook_call',
  (
    hook_event_name: string,
    hook_type: string,
    hook_name: string,
    hook_input: unknown,
    duration_ms: number,
    success: boolean,
    hook_output?: unknown,
    exit_code?: number,
    stdout?: string,
    stderr?: string,
    error?: string,
  ) => ({
    hook_event_name,
    hook_type,
    hook_name,
    hook_input,
    hook_output,
    exit_code,
    stdout,
    stderr,
    duration_ms,
    success,
    error,
  }),
);
/**
 * The arguments are ordered with the required ones first, so duration_ms and success come before
 * hook_output, while the record lists them after the output. hook_input and hook_output are
 * unknown to the compiler, which accepts anything in their places. Both are kept by reference: an
 * object changed later changes in the record too.
 */
export type HookCallEvent = InstanceType<typeof HookCallEvent>;

/**
 * A launch without a prompt gets an empty prompt_id, so the field is a string in every record.
 * PromptSuggestionEvent fills the same gap with 'user_intent' instead.
 */
export const SkillLaunchEvent = defineEvent(
  'skill_launch',
  (skill_name: string, success: boolean, prompt_id?: string) => ({
    skill_name,
    success,
    prompt_id: prompt_id ?? '',
  }),
);
export type SkillLaunchEvent = InstanceType<typeof SkillLaunchEvent>;
