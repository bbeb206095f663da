/*
 * Lets the model start another full session through the spawner held by the config. A call is
 * validated, shown to the user with its whole prompt, and then handed to the spawner together with
 * the folder and approval mode of this session. The outcome is one line with a link to the new
 * session, the same for model and user. Without a spawner the call fails with a message and
 * nothing is started. The call id must be set before `execute` if the new session is to carry it.
 */
import type { Config } from '../../config/config.ts';
import { waitForAbortable } from '../../utils/async/waitForAbortable.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure } from '../base/toolResults.ts';
import {
  Kind,
  type PermissionDecision,
  type ToolCallConfirmationDetails,
  type ToolResult,
} from '../base/toolTypes.ts';
import { subSessionName } from './subSessionName.ts';

interface CreateSubSessionParams {
  prompt: string;
  name?: string;
  wait?: boolean;
}

const MAX_SUB_SESSION_PROMPT_CHARS = 100_000;
const MAX_SHOWN_PROMPT = 400;

const DESCRIPTION = `Starts another full session beside this one and gives it a prompt. It has its own conversation, which the user can open and go on with; agents are for work whose result only you need.

- It knows nothing of this conversation: write the prompt so that it can be understood alone.
- It runs in the same folder, with no more rights than this session.
- When it has ended, you are told by a notification. Don't ask for it again and again.`;

const SCHEMA = {
  type: 'object',
  properties: {
    prompt: {
      type: 'string',
      minLength: 1,
      maxLength: MAX_SUB_SESSION_PROMPT_CHARS,
      description: 'What the new session shall do.',
    },
    name: { type: 'string', description: 'A short name by which the user finds the session.' },
    wait: {
      type: 'boolean',
      description: 'Wait until its first turn has ended (default false).',
    },
  },
  required: ['prompt'],
  additionalProperties: false,
};

export const CreateSubSessionTool = defineTool<CreateSubSessionParams>({
  name: ToolNames.CREATE_SUB_SESSION,
  description: DESCRIPTION,
  kind: Kind.Other,
  schema: SCHEMA,
  /** The schema counts characters, and some of them are longer than others. */
  validate({ prompt }) {
    // A prompt of nothing but blanks has a length of at least 1 and so passes the schema.
    if (!prompt.trim()) return 'The new session needs a prompt.';
    // `length` counts UTF-16 units: 60,000 emoji of two units each are within the schema's limit
    // but make 120,000 here and are refused.
    if (prompt.length <= MAX_SUB_SESSION_PROMPT_CHARS) return null;
    return `The prompt is longer than ${MAX_SUB_SESSION_PROMPT_CHARS} characters.`;
  },
  invoke: (params, config) => new CreateSubSessionInvocation(params, config),
});

class CreateSubSessionInvocation extends BaseToolInvocation<CreateSubSessionParams> {
  private readonly config: Config;
  /**
   * While this is undefined, the spawn request has no `toolUseId` key at all.
   */
  private callId: string | undefined;

  constructor(params: CreateSubSessionParams, config: Config) {
    super(params);
    this.config = config;
  }

  setCallId(callId: string): void {
    this.callId = callId;
  }

  /** Some clients show no more of it, and a name may say something else than the prompt. */
  getDescription(): string {
    // Runs of blanks and line breaks shrink to one space before the cut, so they don't use up the
    // 400 characters.
    const prompt = cutText(this.params.prompt.replace(/\s+/g, ' '), MAX_SHOWN_PROMPT);
    // A name of blanks counts as none. `subSessionName` puts the 🧵 in front itself, so only the
    // other branch writes it.
    return this.params.name?.trim()
      ? `${subSessionName(this.params.name)}: ${prompt}`
      : `🧵 ${prompt}`;
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    return 'ask';
  }

  /** It works by itself from then on, so the user reads what it will be told. */
  override async getConfirmationDetails(): Promise<ToolCallConfirmationDetails> {
    return {
      type: 'info',
      title: 'Start another session with this prompt?',
      prompt: this.params.prompt,
      onConfirm: async () => {},
    };
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const spawner = this.config.getSubSessionSpawner();
    if (!spawner) {
      return createFailure(DAEMON_ONLY);
    }
    // `spawn` is called before the waiting begins, so without this check a call that is already
    // cancelled would still start a session.
    signal.throwIfAborted();
    const { prompt, wait = false } = this.params;
    // A session that is on its way when the call is cancelled may still come to be.
    const { sessionId, stopReason } = await waitForAbortable(
      spawner.spawn({
        prompt,
        wait,
        name: subSessionName(this.getLabel()),
        cwd: this.config.getTargetDir(),
        approvalMode: this.config.getApprovalMode(),
        ...(this.callId !== undefined && { toolUseId: this.callId }),
      }),
      signal,
    );
    // Without `wait` the line says "started" and leaves out a stop reason, even if the spawner
    // gives one.
    const state = wait ? 'completed' : 'started';
    const reason = wait && stopReason ? ` (stopReason: ${stopReason})` : '';
    // Clients find the new session by this line.
    const line = `[🧵 ${sessionId.slice(0, 8)}](tarn-session://${sessionId}) ${state}${reason}`;
    return { llmContent: line, returnDisplay: line };
  }

  /**
   * Gives the raw label, which `subSessionName` then cleans and shortens to 80. The 200 leave room
   * for control characters and blanks that drop out on the way.
   */
  private getLabel(): string {
    const { name, prompt } = this.params;
    return name?.trim() || cutText(prompt, 200);
  }
}

const DAEMON_ONLY =
  'create_sub_session is only available when running under `tarn serve` (daemon mode). There is no session bridge in this environment, so a sub-session cannot be spawned.';
