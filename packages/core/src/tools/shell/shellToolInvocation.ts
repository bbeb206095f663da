/*
 * Runs one shell command for the agent in one of three ways: as a background process with an
 * output file, as a text edit done in this process when the command is a simple `sed` replacement,
 * or as a foreground process with a time limit. Before that, the command is judged for permission,
 * and the question put to the user leaves a note in `shown` that later decides which way is open.
 * While a foreground run is awaited, `running` and `processId` let the interface send keys to it
 * or move it to the background. Both background ways end in the same kind of answer: an id, an
 * output file and advice on stopping.
 */
import { join } from 'node:path';
import type { Config } from '../../config/config.ts';
import { mayRunProjectCode } from '../../config/trustVerdict.ts';
import { truncateCommandOutput } from '../../engine/toolOutput/commandOutput.ts';
import { noteOutputFile } from '../../files/sessionFiles.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { noteCommandOutputs } from '../../permissions/commandOutputs.ts';
import { listReachedPaths } from '../../permissions/linkWarnings.ts';
import { createBackgroundShellPlace } from '../../shell/background/backgroundOutput.ts';
import { readFirstOutput } from '../../shell/background/firstOutput.ts';
import { settleBackgroundShell } from '../../shell/background/settleBackgroundShell.ts';
import { adviseOnWaiting, statusFileGuidance } from '../../shell/background/shellStatusFile.ts';
import { startBackgroundShell } from '../../shell/background/startBackgroundShell.ts';
import { isShellCommandReadOnlyASTInDirectory } from '../../shell/commands/commandSafety.ts';
import { isEnvAssignmentToken, takeLeadingToken } from '../../shell/commands/commandSplitting.ts';
import { unwrapWholeCommand } from '../../shell/commands/commandWrappers.ts';
import { mayReachKeys } from '../../shell/commands/disguisedKeys.ts';
import { isTooLongToJudge } from '../../shell/commands/longLines.ts';
import { normalizeMonitorCommand } from '../../shell/commands/monitorCommand.ts';
import { getShellAbortReasonKind } from '../../shell/execution/abortReason.ts';
import type { ShellExecutionResult } from '../../shell/execution/executionTypes.ts';
import { stopInBackground } from '../../shell/execution/runningProcesses.ts';
import { ShellExecutionService } from '../../shell/execution/shellExecutionService.ts';
import type { ShellPlace } from '../../shell/execution/shellStart.ts';
import { parseSedEditCommand, type SedEditInfo } from '../../shell/sed/sedCommand.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { BaseToolInvocation, type OutputCallback, StructuredToolError } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createResult } from '../base/toolResults.ts';
import {
  type EditConfirmationDetails,
  type ExecConfirmationDetails,
  type PermissionDecision,
  ToolErrorType,
  type ToolLocation,
  type ToolResult,
} from '../base/toolTypes.ts';
import {
  assertStillShown,
  createEditConfirmation,
  describeChange,
  writeChangedText,
} from '../files/fileChange.ts';
import { handlePromotedForeground } from './backgroundPromotion.ts';
import { followFiles } from './commandFiles.ts';
import { describeCommand } from './commandQuestion.ts';
import { watchForCommit } from './commitWatch.ts';
import { ForegroundLimit, getForegroundTimeout, isTimeout } from './foregroundLimit.ts';
import { endsWithAnswer, rests } from './lastAnswer.ts';
import { LiveDisplay } from './liveDisplay.ts';
import { notePullRequest } from './pullRequestWatch.ts';
import {
  makeSedEditDisplay,
  type PreparedSedEdit,
  prepareSedEdit,
  SedCancelledError,
  sedEditCancelledResult,
  waitForSedOperation,
} from './sedEdit.ts';
import { describeFinishedCommand } from './shellResult.ts';

export interface ShellToolParams {
  command: string;
  description?: string;
  directory?: string;
  is_background?: boolean;
  /** Milliseconds. */
  timeout?: number;
}

export class ShellToolInvocation extends BaseToolInvocation<ShellToolParams> {
  /** The running process: where the interface sends typed keys. */
  processId: number | undefined;
  private readonly config: Config;
  private readonly directory: string;
  private promptId = '';
  /**
   * Passed on when foreground output is cut to size. Until a caller sets it, it is infinite and
   * adds no limit of its own.
   */
  private textRoom = Number.POSITIVE_INFINITY;
  /**
   * Set only while `execute` is on the foreground or edit way. `moveToBackground` takes its
   * absence as a sign that nothing can be moved.
   */
  private running: ForegroundLimit | undefined;
  /** What the user was asked about: the change of this text, or the command itself. */
  private shown: { kind: 'edit'; text: string } | { kind: 'command' } | undefined;

  constructor(config: Config, params: ShellToolParams) {
    super(params);
    this.config = config;
    // Resolved once, so that the permission checks, the edit and the process all work with the
    // same folder even when the parameter is relative.
    this.directory = resolvePath(config.getTargetDir(), params.directory ?? '');
  }

  setPromptId(promptId: string): void {
    this.promptId = promptId;
  }

  setTextRoom(chars: number): void {
    this.textRoom = chars;
  }

  getDescription(): string {
    const { command, description, directory, is_background: isBackground, timeout } = this.params;
    // `npm test` in `web` with a timeout of 5000 reads `npm test [in web] [timeout: 5000ms]`. A
    // background command shows no timeout, because that limit is used only on the foreground way.
    // Line breaks in the description become spaces, so they add no lines to the text.
    const parts = [
      command,
      directory && `[in ${directory}]`,
      isBackground ? '[background]' : timeout && `[timeout: ${timeout}ms]`,
      description && `(${description.replace(/\r?\n/g, ' ')})`,
    ];
    return parts.filter(Boolean).join(' ');
  }

  override toolLocations(): ToolLocation[] {
    // Only a command that can be done as an edit names its file here; any other command reports no
    // location.
    const edit = this.getSedEditInfo();
    return edit ? [{ path: resolvePath(this.directory, edit.filePath) }] : [];
  }

  reachedPaths(): string[] {
    return listReachedPaths(this.params.command, this.directory);
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    const { command } = this.params;
    // This comes before any parsing, so a very long line costs no analysis and goes to the user.
    if (isTooLongToJudge(command)) return 'ask';
    // The checks below look at the command inside a wrapper, since that is what would really run.
    const inner = unwrapWholeCommand(command);
    const runsOn =
      this.params.is_background || normalizeMonitorCommand(command).strippedTrailingAmp;
    // Its output goes into a file as it is, and any command may read that.
    if (runsOn && mayReachKeys(inner, this.directory)) return 'ask';
    try {
      const isReadOnly = await isShellCommandReadOnlyASTInDirectory(inner, this.directory);
      // Two things must hold for `allow`: the command only reads, and none of what it reads is
      // closed by a rule. The second look is made only when the first succeeds, and an error in
      // either one ends in `ask`.
      return isReadOnly && (await this.findClosedReads()).length === 0 ? 'allow' : 'ask';
    } catch (error) {
      log.warn('AST read-only check failed, falling back to ask:', error);
      return 'ask';
    }
  }

  override async getConfirmationDetails(
    signal: AbortSignal,
  ): Promise<EditConfirmationDetails | ExecConfirmationDetails> {
    const info = this.getSedEditInfo();
    // Stays undefined both when the command is no simple edit and when preparing it failed in a
    // way that leaves it to the shell. The user is then asked about the command instead of a
    // change.
    const edit = info && (await this.prepareOrLeaveToShell(info, signal));
    if (!edit) {
      // With this note `execute` skips the edit way, so what runs is the command that the user
      // read, even if an edit could be prepared by then.
      this.shown = { kind: 'command' };
      const { command, is_background: isBackground } = this.params;
      return describeCommand({
        command,
        directory: this.directory,
        isBackground: isBackground || normalizeMonitorCommand(command).strippedTrailingAmp,
        projectRoot: this.config.getProjectRoot(),
        isTrusted: mayRunProjectCode(this.config.isTrustedFolder()),
        readFolderTrust: this.config.readFolderTrust,
        closedReads: await this.findClosedReads(),
      });
    }
    const { filePath, originalContent, newContent } = edit;
    // The old text is kept so that `executeSedEdit` can compare it with the file as it is at the
    // time of the run.
    this.shown = { kind: 'edit', text: originalContent };
    return {
      ...createEditConfirmation(this.config, 'Confirm Edit', filePath, originalContent, newContent),
      // There is no command that would write just any text.
      hideModify: true,
      skipIdeDiff: true,
    };
  }

  private async findClosedReads(): Promise<Array<string | undefined>> {
    const manager = this.config.getPermissionManager();
    // Without a permission manager the list is empty, which callers read as nothing being closed.
    return (await manager?.findClosedReads(this.params.command, this.directory, this.config)) ?? [];
  }

  private async noteOutputs(): Promise<void> {
    const { command } = this.params;
    // A line too long to judge is not noted at all, as its outputs could not be told with any
    // confidence.
    if (isTooLongToJudge(command)) return;
    await noteCommandOutputs(
      this.config,
      command,
      this.directory,
      async () =>
        !mayReachKeys(command, this.directory) && (await this.findClosedReads()).length === 0,
    );
  }

  /** Nothing when the line does more than replace text in one file. */
  getSedEditInfo(): SedEditInfo | undefined {
    const { command, is_background: isBackground } = this.params;
    // Most commands need not be read for it, and some are as long as a book.
    if (isBackground || !command.includes('sed')) return undefined;
    // In `A=1 sed -i s/x/y/ f` the first token is `A=1`, and an edit in this process would not
    // apply that variable, so the shell gets the command. The test is repeated after unwrapping,
    // because the assignment may stand inside the wrapper.
    if (startsWithAssignment(command)) return undefined;
    const inner = unwrapWholeCommand(command);
    return startsWithAssignment(inner) ? undefined : parseSedEditCommand(inner);
  }

  async execute(signal: AbortSignal, updateOutput?: OutputCallback): Promise<ToolResult> {
    const { command, is_background: isBackground } = this.params;
    // With the `&` the shell would end at once, and the end of the program would stay unknown.
    const { spawnCommand, strippedTrailingAmp } = normalizeMonitorCommand(command);
    // `npm start &` goes to the background only in a session that has a registry; otherwise it
    // runs in the foreground with its `&` in place. An explicit `is_background` takes the
    // background way regardless, and `startInBackground` then throws if there is no registry.
    const mayRunInBackground = this.config.getBackgroundShellRegistry() !== undefined;
    if (isBackground || (strippedTrailingAmp && mayRunInBackground)) {
      // A call that was already aborted ends here, before any process or output file exists.
      signal.throwIfAborted();
      return this.startInBackground(strippedTrailingAmp ? spawnCommand : command, signal);
    }

    const configured = this.config.getShellDefaultTimeoutMs();
    // One limit covers both the edit and the shell run that may follow it, so falling back from
    // one to the other brings no second allowance of time.
    const limit = new ForegroundLimit(
      signal,
      getForegroundTimeout(this.params.timeout, configured),
    );
    this.running = limit;
    try {
      // When no question was asked, `shown` is undefined and the edit way is still tried. It is
      // closed only after the user was shown the command itself.
      const info = this.shown?.kind === 'command' ? undefined : this.getSedEditInfo();
      const edited = info && (await this.executeSedEdit(info, limit));
      // An undefined result means that the edit was left to the shell, so the command runs as it
      // was written.
      return edited ?? (await this.runInForeground(limit, updateOutput));
    } finally {
      // After this `moveToBackground` returns false and the interface has no process to send keys
      // to, whether the run succeeded, failed or threw.
      this.running = undefined;
      this.processId = undefined;
      limit.release();
    }
  }

  /** The command runs on, and the model gets its answer at once. False when nothing can be moved. */
  moveToBackground(): boolean {
    // Between the start of `execute` and the moment the process has a number there is nothing to
    // move, and neither is there during an edit done in this process.
    const canMove = this.processId !== undefined && this.config.getBackgroundShellRegistry();
    if (!this.running || !canMove) return false;
    this.running.moveToBackground();
    return true;
  }

  private async runInForeground(
    limit: ForegroundLimit,
    updateOutput?: OutputCallback,
  ): Promise<ToolResult> {
    const { command } = this.params;
    // The commit watch and the following of files begin before the process starts; the functions
    // they return are called once it has ended or its output is known.
    const noteCommit = this.watchForCommit(command);
    const noteFiles = await followFiles(this.config, command, this.directory);
    await this.noteOutputs();
    const live = new LiveDisplay(limit, updateOutput);
    try {
      const handle = await ShellExecutionService.execute({
        ...this.getPlace(),
        command,
        signal: limit.signal,
        // An editor shows output, but has no keys for a program.
        mayUseTerminal: this.config.isInteractive() && !this.config.getExperimentalZedIntegration(),
        onOutput: event => live.take(event),
      });
      // From here on the command can be moved to the background and can receive typed keys.
      this.processId = handle.pid;
      const result = await handle.result;
      const registry = this.config.getBackgroundShellRegistry();
      // A promoted run resolves its result while the process is still going. The output file, the
      // id and the advice then replace the usual report, and the commit is noted only when the
      // process really ends, through `onEnd`.
      if (result.isPromoted && registry) {
        const place = handlePromotedForeground({
          handle,
          registry,
          command,
          output: result.output,
          directory: this.directory,
          startTime: limit.startedAt,
          outputFolder: this.getOutputFolder(),
          onEnd: () => void noteCommit(),
        });
        noteOutputFile(this.config, place.outputPath);
        const advice = this.adviseOnEnd(handle.pid, place.outputPath);
        return describePromoted(result, place.shellId, place.outputPath, advice);
      }
      await noteCommit();
      await notePullRequest(this.config, command, this.directory, result);
      // Binary output is never put before the model as text, so there is nothing to cut and no
      // output file to report. `noteFiles` below still gets the raw output in that case.
      const { content: shownOutput, outputFile } = live.isBinary
        ? { content: '' }
        : await truncateCommandOutput(this.config, result, this.textRoom, this.promptId);
      await noteFiles(live.isBinary ? result.output : shownOutput);
      // An abort can come from the user or from the time limit. `isTimedOut` is true only when the
      // run was aborted and the reason of the signal is a timeout, so a cancelled command is not
      // reported as one that took too long.
      const finished = describeFinishedCommand({
        command,
        result,
        shownOutput,
        totalBytes: live.totalBytes,
        isBinary: live.isBinary,
        isTimedOut: result.aborted && isTimeout(limit.signal),
        ...(result.aborted && { wantedInput: limit.wantedInput }),
        timeoutMs: limit.timeoutMs,
        elapsedMs: limit.elapsedMs,
      });
      return { ...finished, ...(outputFile && { persistedOutputFiles: [outputFile] }) };
    } finally {
      // Runs on the promoted way and after an error too, so the display does not go on updating
      // once the answer is given.
      live.stop();
    }
  }

  private watchForCommit(command: string): () => Promise<void> {
    const { commit: writesNote } = this.config.getGitCoAuthor();
    return watchForCommit(command, this.directory, { writesNote });
  }

  private async startInBackground(command: string, signal: AbortSignal): Promise<ToolResult> {
    const registry = this.config.getBackgroundShellRegistry();
    if (!registry) {
      throw new StructuredToolError(
        'This session has no background commands. Run the command in the foreground.',
        ToolErrorType.EXECUTION_FAILED,
      );
    }
    const noteCommit = this.watchForCommit(command);
    // Outputs are noted and the output file is registered before the process starts, so both are
    // known by the time it can write anything.
    await this.noteOutputs();
    const { shellId, outputPath } = createBackgroundShellPlace(this.getOutputFolder());
    noteOutputFile(this.config, outputPath);
    const { pid, ended } = startBackgroundShell(command, this.getPlace(), outputPath);
    // These two flags decide who tells of the end. If the process ends before the answer is made,
    // the answer says so; if it ends later, a message does.
    let hasEnded = false;
    let isAnswered = false;
    const entry = registry.register({
      shellId,
      command,
      cwd: this.directory,
      status: 'running',
      startTime: Date.now(),
      pid,
      outputPath,
      // Once the process has ended this does nothing, because the system may have given its number
      // to another process. Without a number there is nothing to stop either.
      stop: () => (hasEnded || pid === undefined ? undefined : stopInBackground(pid)),
    });
    void ended.then(exit => {
      // The flag must be set before the shell is settled: `entry` then already counts as notified
      // when its end is recorded, and no second message follows.
      hasEnded = true;
      void noteCommit();
      // An end that the answer tells is no news later.
      if (!isAnswered) entry.notified = true;
      settleBackgroundShell(registry, shellId, exit);
    });
    const output = await readFirstOutput(outputPath, () => hasEnded, signal);
    // There is no `await` between this line and the test of `hasEnded`, so the end cannot slip in
    // between and be told twice or not at all.
    isAnswered = true;
    const soFar = output ? `\n\nOutput so far:\n${output}` : '';
    if (hasEnded) {
      const { status, error } = entry;
      // A recorded error says more than the bare status and is preferred. With status `failed` and
      // no error, the text ends in `has already ended: failed`.
      const what = `The command ran in the background and has already ended: ${error ?? status}`;
      const llmContent = `${what}. Its id is ${shellId}.\noutput file: ${outputPath}${soFar}`;
      const returnDisplay = `${what} (${shellId}).`;
      // Only a failed command becomes a tool error; any other early end is an ordinary result with
      // the output so far.
      if (status !== 'failed') return { llmContent, returnDisplay };
      const failure = { message: llmContent, type: ToolErrorType.EXECUTION_FAILED };
      return { llmContent, returnDisplay, error: failure };
    }
    // An abort for another reason than `cancel` does not stop the command. It falls through, and
    // the answer says that it runs in the background.
    if (signal.aborted && getShellAbortReasonKind(signal.reason) === 'cancel') {
      // The user has read that it is cancelled, so it must not go on.
      registry.cancel(shellId, Date.now(), { notify: false });
      const cancelled = 'The command was cancelled by the user.';
      return { llmContent: `${cancelled}${soFar}`, returnDisplay: cancelled };
    }
    const what = 'The command runs in the background';
    const advice = this.adviseOnEnd(pid, outputPath);
    const described = describeBackground(what, shellId, outputPath, advice);
    return { ...described, llmContent: `${described.llmContent}${soFar}` };
  }

  /** How to stop the command, and what stops it by itself. */
  private adviseOnEnd(pid: number | undefined, outputPath: string): string {
    const { config } = this;
    const canStop = config.getToolRegistry()?.getAllToolNames().includes(ToolNames.TASK_STOP);
    // A negative number addresses the whole process group, so process 4321 gives `kill -- -4321`
    // and its children end too; `/t` does the same for the process tree on Windows. The model is
    // told of this only when the tool for stopping tasks is not registered.
    const kill = process.platform === 'win32' ? `taskkill /t /f /pid ${pid}` : `kill -- -${pid}`;
    const way = canStop ? `${ToolNames.TASK_STOP} with this id` : kill;
    const advice = [`To stop it with all that it started: ${way}`];
    // What is said depends on how the session goes on. If it ends with the last answer, no message
    // is promised and the model learns that the command ends too. Otherwise the promise of a
    // message is put before the line on stopping.
    if (endsWithAnswer(config)) {
      advice.push(
        'This session ends with your last answer, and the command with it.',
        adviseOnWaiting(outputPath) ?? '',
      );
    } else if (rests(config)) {
      advice.unshift('You get a message when it ends, while you work or with the next prompt.');
      advice.push(adviseOnWaiting(outputPath) ?? '');
    } else advice.unshift("You get a message when it ends; don't look for it.");
    return advice.join('\n');
  }

  private async executeSedEdit(
    info: SedEditInfo,
    limit: ForegroundLimit,
  ): Promise<ToolResult | undefined> {
    let edit: PreparedSedEdit | undefined;
    try {
      edit = await this.prepareOrLeaveToShell(info, limit.signal);
    } catch (error) {
      // Only a cancelled or timed-out wait becomes an ordinary result here. Other errors that get
      // this far go on to the caller.
      if (!(error instanceof SedCancelledError)) throw error;
      return sedEditCancelledResult(limit.signal, limit.timeoutMs);
    }
    const shownText = this.shown?.kind === 'edit' ? this.shown.text : undefined;
    // Without a prepared edit the path comes from the parsed command, so the check that follows
    // can still name the file.
    const filePath = edit?.filePath ?? resolvePath(this.directory, info.filePath);
    // An approved edit is no approval of whatever the real command would do now.
    assertStillShown(filePath, shownText, edit?.originalContent ?? null);
    // Reached only if the check above did not throw. A user who approved a change is therefore
    // never given a shell run in its place unnoticed.
    if (!edit) return undefined;

    const { originalContent, newContent, meta } = edit;
    // A pattern that matches nothing leaves the file unwritten, and the model is told so instead
    // of being shown a change.
    if (newContent === originalContent) {
      return createResult(`The pattern was not found in ${filePath}, so nothing was changed.`);
    }
    // Once this has begun on the disk it is waited for: a file is never left half changed.
    const change = { currentContent: originalContent, newContent };
    await writeChangedText(this.config, filePath, change, meta, false, limit.signal);
    // The answer names just the first changed place: with the path `/a/f.ts` and a first entry of
    // 12 it begins `Changed /a/f.ts:12`.
    const { changedLines, excerpt } = describeChange(filePath, originalContent, newContent);
    return {
      llmContent: `Changed ${[filePath, ...changedLines.slice(0, 1)].join(':')}. The text there is now:\n${excerpt}`,
      returnDisplay: makeSedEditDisplay(edit),
    };
  }

  /** Nothing when only the real `sed` does it right. */
  private async prepareOrLeaveToShell(
    info: SedEditInfo,
    signal: AbortSignal,
  ): Promise<PreparedSedEdit | undefined> {
    try {
      // Handed over as a function, so `waitForSedOperation` has the signal in hand before the work
      // begins.
      const prepare = () => prepareSedEdit(this.config, this.directory, info);
      return await waitForSedOperation(prepare, signal);
    } catch (error) {
      // These two kinds carry a meaning for the caller: the wait was cancelled, or the edit must
      // be refused with a message. Any other error only says that this process cannot do the edit,
      // and the shell may try.
      if (error instanceof SedCancelledError || error instanceof StructuredToolError) throw error;
      log.debug('A sed command is left to the shell:', error);
      return undefined;
    }
  }

  /**
   * Foreground and background runs both take their folder, settings and session from here, so they
   * start under the same conditions. `editor` must stay after the spread, or a configured editor
   * would win.
   */
  private getPlace(): ShellPlace {
    return {
      directory: this.directory,
      // No user could type into an editor: with `true`, `git commit` says at once that it lacks a message.
      settings: { ...this.config.getShellExecutionConfig(), editor: 'true' },
      session: {
        id: this.config.getSessionId(),
        projectDir: this.config.getStorage().getProjectDir(),
        promptId: this.promptId,
      },
    };
  }

  /**
   * Background runs and runs promoted later keep their output files in this one folder, below the
   * temporary directory of the project.
   */
  private getOutputFolder(): string {
    return join(this.config.getStorage().getProjectTempDir(), 'tool-results');
  }
}

function startsWithAssignment(line: string): boolean {
  // A line without a leading token counts as having no assignment.
  return isEnvAssignmentToken(takeLeadingToken(line)?.token ?? '');
}

function describePromoted(
  { output }: ShellExecutionResult,
  shellId: string,
  outputPath: string,
  advice: string,
): ToolResult {
  const moved = 'The user moved the command to the background, where it goes on running';
  const described = describeBackground(moved, shellId, outputPath, advice);
  // Output of blanks alone is left out. Otherwise only the end is trimmed, so the indentation of
  // the first line survives.
  const soFar = output.trim() ? `\n\nOutput until then:\n${output.trimEnd()}` : '';
  return { ...described, llmContent: `${described.llmContent}${soFar}` };
}

/**
 * Callers append the output so far to the text, which is why the return type promises that
 * `llmContent` is a string.
 */
function describeBackground(
  what: string,
  shellId: string,
  outputPath: string,
  advice: string,
): ToolResult & { llmContent: string } {
  return {
    llmContent: `${what}. Its id is ${shellId}.\noutput file: ${outputPath}\n${statusFileGuidance(outputPath)}\n${advice}`,
    returnDisplay: `${what} (${shellId}).`,
  };
}

/**
 * Standing below the class does no harm, since methods read it only when they are called, after
 * the module has been evaluated.
 */
const log = createDebugLogger('SHELL');
