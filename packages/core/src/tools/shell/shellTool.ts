/*
 * Defines the shell tool as the model sees it and turns its arguments into an invocation that can
 * be judged and run. `build` first repairs what models tend to get wrong and passes the result to
 * the base class; the overrides below then refuse commands that cannot or should not run, and
 * create the invocation with its final command line. The descriptions are put together from the
 * shell in use, so that the model writes commands in the right syntax.
 */
import { statSync } from 'node:fs';
import { win32 } from 'node:path';
import type { Config } from '../../config/config.ts';
import { takeOffFence } from '../../shell/commands/commandFence.ts';
import { detectSelfKillCommand, SELF_KILL } from '../../shell/commands/selfKill.ts';
import {
  getShellConfiguration,
  type ShellConfiguration,
} from '../../shell/execution/shellConfiguration.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { BaseDeclarativeTool, type ToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { Kind } from '../base/toolTypes.ts';
import { addCoAuthor } from './coAuthor.ts';
import { startsWithLongSleep } from './foregroundHints.ts';
import { getForegroundTimeout, MAX_TIMEOUT_MS } from './foregroundLimit.ts';
import { ShellToolInvocation, type ShellToolParams } from './shellToolInvocation.ts';

/** Runs command lines in the user's shell. */
export class ShellTool extends BaseDeclarativeTool<ShellToolParams> {
  private readonly config: Config;

  constructor(config: Config) {
    // Name, description and schema are worked out once, here. A default timeout that changes later
    // does not alter the text the model has been given.
    super({
      name: ToolNames.SHELL,
      description: getToolDescription(),
      kind: Kind.Execute,
      schema: getSchema(getForegroundTimeout(undefined, config.getShellDefaultTimeoutMs())),
      isOutputMarkdown: false,
      canUpdateOutput: true,
    });
    this.config = config;
  }

  override build(args: Record<string, unknown>): ToolInvocation<ShellToolParams> {
    const { command, timeout } = args;
    // A limit below a second makes no sense: the model has written seconds.
    const isInSeconds = typeof timeout === 'number' && timeout < 1_000;
    // This works on unchecked arguments, hence the type tests; a value of the wrong type is passed
    // on as it is. The later entries replace the raw ones, and spreading `false` adds nothing. A
    // timeout of 30 becomes 30,000, while 1,000 stays as it is and 0 remains 0.
    return super.build({
      ...args,
      ...(typeof command === 'string' && { command: takeOffFence(command) }),
      ...(isInSeconds && { timeout: timeout * 1_000 }),
    });
  }

  protected override validateToolParamValues(params: ShellToolParams): string | null {
    const { command, is_background: isBackground } = params;
    if (!command.trim()) return 'The command is empty.';
    if (detectSelfKillCommand(command)) return SELF_KILL;
    if (!isBackground && startsWithLongSleep(command)) {
      return 'This command would keep you waiting for a long sleep. Run it with is_background: true, or wait for the thing itself instead of for a time.';
    }
    const folder = this.getFolder(params);
    // With `throwIfNoEntry: false` a missing path gives `undefined` instead of an exception, so a
    // missing folder and a path to a file are both refused with the same message.
    if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) {
      return `The folder ${folder} does not exist.`;
    }
    return null;
  }

  /** Its own words for the command must not speak for it. */
  override toAutoClassifierInput({ description, ...params }: ShellToolParams): unknown {
    return super.toAutoClassifierInput(params);
  }

  /**
   * Both the check and the co-author step ask here, so they look at the same folder. A relative
   * `directory` starts from the target folder, and a missing one means that folder itself.
   */
  private getFolder({ directory }: ShellToolParams): string {
    return resolvePath(this.config.getTargetDir(), directory ?? '');
  }

  protected createInvocation(params: ShellToolParams): ShellToolInvocation {
    // Before rules, hooks and the user judge the line, so that all of them see what runs.
    const isBash = getShellConfiguration().shell === 'bash';
    // The line is only rewritten for bash; other shells get it unchanged. The new command goes
    // into a copy, so `params` keeps the one that was passed in.
    const command = isBash
      ? addCoAuthor(params.command, this.config.getGitCoAuthor(), this.getFolder(params))
      : params.command;
    return new ShellToolInvocation(this.config, { ...params, command });
  }
}

export function getShellDisplayName({ shell, executable }: ShellConfiguration): string {
  if (shell === 'bash') return 'bash';
  if (shell === 'cmd') return 'cmd.exe';
  // `win32.basename` splits at backslashes on every platform, so `C:\Tools\PWSH.EXE` gives
  // `pwsh.exe` after lowering the case.
  const isCore = win32.basename(executable).toLowerCase() === 'pwsh.exe';
  return isCore ? 'pwsh.exe' : 'powershell.exe';
}

/** What the model is to write as a command depends on the shell that gets it. */
export function getCommandDescription(configuration = getShellConfiguration()): string {
  // For bash with the prefix `-c` this gives: Exact bash command to execute as `bash -c
  // <command>`.
  const { shell, argsPrefix } = configuration;
  const wrapper = [getShellDisplayName(configuration), ...argsPrefix, '<command>'].join(' ');
  return `${COMMAND_DESCRIPTIONS[shell]}\`${wrapper}\``;
}

/**
 * The `Record` type demands a text for each kind of shell, so a new kind does not compile until it
 * has one here.
 */
const COMMAND_DESCRIPTIONS: Readonly<Record<ShellConfiguration['shell'], string>> = {
  cmd: 'Exact cmd.exe command to execute as ',
  powershell: 'Exact PowerShell command to execute as ',
  bash: 'Exact bash command to execute as ',
};

function getToolDescription(): string {
  return `Runs a command in the user's shell (${getShellDisplayName(getShellConfiguration())}) and gives its output. Use it for programs: builds, tests, git, package managers.

- Each command starts in a new shell: a changed folder or variable does not last. Use \`directory\` instead of \`cd\`.
- Nobody can type into a running command. Pass flags such as \`--yes\`.
- Set \`is_background\` for programs that do not end by themselves, such as servers and watchers, and never put \`&\` behind them.
- Of long output you get the beginning, the end and what looks like a failure, and the name of a file with all of it.`;
}

/**
 * A usual timeout of 0 stands for no limit, which is why `||` turns it into "never" in the
 * description.
 */
function getSchema(usualTimeoutMs: number): Record<string, unknown> {
  return {
    type: 'object',
    properties: {
      command: { type: 'string', description: getCommandDescription() },
      description: {
        type: 'string',
        description: 'What the command does, in a few words for the user.',
      },
      directory: {
        type: 'string',
        description: "The folder to run in. Without it, the session's working folder.",
      },
      is_background: {
        type: 'boolean',
        description: 'Run the command in the background. You get its first output and go on.',
      },
      timeout: {
        type: 'integer',
        minimum: 0,
        description: `After how many milliseconds the command is stopped: ${usualTimeoutMs || 'never'} if left out, at most ${MAX_TIMEOUT_MS}. Background commands have no limit.`,
      },
    },
    required: ['command'],
    additionalProperties: false,
  };
}
