/*
 * Gives the shape of a hook and declares one list of hooks for each event, beside three switches
 * that concern hooks as a whole. The types exist for the compiler only; at run time an event is a
 * setting whose entries are marked as records.
 */
import { flag, list, section } from '../settingDefinition.ts';

/** Hooks that take part in an event when the matcher accepts what it is about. */
export interface HookDefinitionSetting {
  matcher?: string;
  /** Run the hooks one after another. */
  sequential?: boolean;
  /**
   * These share the matcher and the order of running, while kind and time-out belong to each hook.
   */
  hooks: HookSetting[];
}

/**
 * `type` tells the three kinds apart: once it is tested, the compiler allows the fields of that
 * kind, such as `async` for commands or `once` for HTTP.
 */
export type HookSetting = HookSettingFields &
  (
    | {
        type: 'command';
        command: string;
        shell?: string;
        env?: Record<string, string>;
        async?: boolean;
      }
    | {
        type: 'http';
        url: string;
        headers?: Record<string, string>;
        /** The variables that header values may name. */
        allowedEnvVars?: string[];
        /** Once in a session. */
        once?: boolean;
      }
    | { type: 'prompt'; prompt: string }
  );

interface HookSettingFields {
  name?: string;
  description?: string;
  /** Milliseconds. */
  timeout?: number;
  /** Shown while the hook runs. */
  statusMessage?: string;
}

/**
 * The workspace mark stands on the three switches and not on the section, from where `keysMarked`
 * would pass it down to the events and shut out the hooks of a project.
 */
export const hookSettings = section('Hooks', 'Your own checks at fixed points of the work.', {
  // A repository could switch off the user's guards with these three.
  disableAll: flag('Disable hooks', 'Run no hook at all.', { workspaceRestricted: true }),
  allowedHttpUrls: list('Hook addresses', 'Addresses that HTTP hooks may call.', {
    workspaceRestricted: true,
  }),
  allowPrivateNetwork: flag('Private network', 'Let HTTP hooks call the private network.', {
    workspaceRestricted: true,
  }),

  PreToolUse: event('Before a tool runs.'),
  PostToolUse: event('After a tool has run.'),
  PostToolUseFailure: event('After a tool has failed.'),
  PostToolBatch: event('After the last tool call of a batch.'),
  Notification: event('When the agent notifies you.'),
  UserPromptSubmit: event('Before a prompt goes to the model.'),
  UserPromptExpansion: event('When a command of yours, a skill or a server has made a prompt.'),
  SessionStart: event('When a session starts or is resumed.'),
  Stop: event('When the model has finished its answer.'),
  MessageDisplay: event('While an answer is shown.'),
  SubagentStart: event('When a subagent starts.'),
  SubagentStop: event('When a subagent has finished.'),
  PreCompact: event('Before a conversation is compacted.'),
  PostCompact: event('After a conversation was compacted.'),
  SessionEnd: event('When a session ends.'),
  SessionDelete: event('When a session is deleted.'),
  PermissionRequest: event('Before you are asked for permission.'),
  PermissionDenied: event('When the auto mode has refused a call.'),
  StopFailure: event('When a turn ends with an error.'),
  TodoCreated: event('When the model adds a todo item.'),
  TodoCompleted: event('When the model completes a todo item.'),
  InstructionsLoaded: event('When a context file is loaded.'),
});

/**
 * A function declaration, because the section above calls it while the module loads. The union
 * strategy makes the hooks of several scopes add up, so that one scope does not replace those of
 * another.
 */
function event(description: string) {
  return list<HookDefinitionSetting>('Hooks', description, {
    mergeStrategy: 'union',
    entries: 'records',
  });
}
