/*
 * Runs a workflow script, given inline or as a file, and guards it with a question that shows the
 * whole script and its arguments. The invocation remembers the text that was shown or found
 * approved, and execute passes it to the runner along with the path or script. Approvals are kept
 * per session as a set of script and arguments together, which lets the resuming of unchanged work
 * skip the question. A foreground run is awaited with live progress, while a background run
 * returns its ID at once.
 */
import { basename } from 'node:path';
import type { Config } from '../config/config.ts';
import { keepForSession } from '../config/sessionState.ts';
import { resolvePath } from '../utils/paths/paths.ts';
import { sanitizeLine } from '../utils/text/sanitizeText.ts';
import type { WorkflowMeta } from '../workflows/metaLiteral.ts';
import { describeRunProgress, type WorkflowRunEntry } from '../workflows/runEntry.ts';
import { extractAndStripMeta } from '../workflows/scriptCompiler.ts';
import {
  isGeneratedWorkflowScriptPath,
  readWorkflowFileSecurely,
} from '../workflows/scriptFiles.ts';
import {
  MAX_TOKENS_PER_WORKFLOW_ENV,
  resolveConcurrencyLimit,
  resolveMaxAgentsPerRun,
  resolveMaxTokensPerWorkflow,
} from '../workflows/workflowLimits.ts';
import { defineTool } from './base/defineTool.ts';
import { BaseToolInvocation, type OutputCallback } from './base/toolBase.ts';
import { ToolNames } from './base/toolNames.ts';
import { createResult } from './base/toolResults.ts';
import {
  type InfoConfirmationDetails,
  Kind,
  type PermissionDecision,
  ToolConfirmationOutcome,
  type ToolResult,
} from './base/toolTypes.ts';
import { WORKFLOW_DESCRIPTION, WORKFLOW_SCHEMA } from './workflowToolTexts.ts';

export interface WorkflowToolParams {
  script?: string;
  scriptPath?: string;
  args?: unknown;
  resumeFromRunId?: string;
  run_in_background?: boolean;
}

export const WorkflowTool = defineTool<WorkflowToolParams>({
  name: ToolNames.WORKFLOW,
  description: WORKFLOW_DESCRIPTION,
  kind: Kind.Other,
  schema: WORKFLOW_SCHEMA,
  canUpdateOutput: true,
  shouldDefer: true,
  searchHint: 'workflow script orchestrate many agents phases parallel pipeline fan out',
  validate({ script, scriptPath }) {
    // Exactly one of the two must be there: both given and both left out are equally refused.
    const isClear = (script === undefined) !== (scriptPath === undefined);
    return isClear ? null : 'Give either `script` or `scriptPath`.';
  },
  invoke: (params, config) => new WorkflowToolInvocation(params, config),
});

class WorkflowToolInvocation extends BaseToolInvocation<WorkflowToolParams> {
  private readonly config: Config;
  private readonly scriptPath: string | undefined;
  /** Absent until the first question; null when the script has none that can be read. */
  private meta: WorkflowMeta | null | undefined;
  private callId: string | undefined;
  /** What the user was asked about. */
  private shownScript: string | undefined;

  constructor(params: WorkflowToolParams, config: Config) {
    // Resolved against the target folder before super is called, so that the stored params, the
    // permission rules and the runner all see the same absolute path.
    const scriptPath = params.scriptPath && resolvePath(config.getTargetDir(), params.scriptPath);
    // Rules speak of the file itself, and not of a way to it such as `trusted/../other.js`.
    super({ ...params, ...(scriptPath && { scriptPath }) });
    this.config = config;
    this.scriptPath = scriptPath;
  }

  setCallId(callId: string): void {
    this.callId = callId;
  }

  getDescription(): string {
    const { script = '' } = this.params;
    // The meta is read from the inline script alone. A call with scriptPath therefore gets past
    // this step without it and is described by its file name, as this method must answer at once
    // and can not read a file.
    const meta = this.resolveMeta();
    if (meta) return `Run workflow: ${sanitizeLine(meta.name)}`;
    if (!this.scriptPath) return `Run a workflow script (${script.length} chars)`;
    const isGenerated = isGeneratedWorkflowScriptPath(this.scriptPath, this.config);
    const file = sanitizeLine(basename(this.scriptPath));
    return isGenerated ? `Run generated workflow script (${file})` : `Run saved workflow (${file})`;
  }

  /** To resume a run is no other work than the user has approved, as long as nothing has changed. */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    if (this.params.resumeFromRunId === undefined) return 'ask';
    // A file that can not be read leads to the question and not to an error here.
    const script = await this.readScript().catch(() => undefined);
    if (script === undefined || !approvedWork(this.config).has(this.describeWork(script))) {
      return 'ask';
    }
    // With no question put, this is the only place that tells execute which text the approval
    // stands for. The file could change between this check and the start.
    this.shownScript = script;
    return 'allow';
  }

  private async readScript(): Promise<string> {
    return this.scriptPath
      ? readWorkflowFileSecurely(this.scriptPath, this.config)
      : (this.params.script ?? '');
  }

  private describeWork(script: string): string {
    // The JSON array keeps script and arguments apart, so that no two different pairs run together
    // into one key. "return 1;" without arguments gives ["return 1;",null]. The order of keys in
    // an object counts too: {a, b} and {b, a} are different work, and the second is asked about
    // again.
    return JSON.stringify([script, this.params.args]);
  }

  override async getConfirmationDetails(): Promise<InfoConfirmationDetails> {
    // Read once: the same text is shown, kept for execute and entered as approved. A second read
    // could pick up a file that was changed while the question stood.
    const script = await this.readScript();
    this.shownScript = script;
    const { args } = this.params;
    // Compares with undefined, so that arguments such as null, 0 or false are shown too.
    const data = args === undefined ? '' : `\n\n// args\n${JSON.stringify(args, null, 2)}`;
    const meta = readMetaForConfirmation(script);
    const phases = meta?.phases?.map(({ title }) => sanitizeLine(title)).join(' → ');
    const limits = `at most ${resolveMaxAgentsPerRun()} agents, ${resolveConcurrencyLimit()} at once`;
    // Parts that are missing, such as the phases of a script without meta, are filtered out below
    // and leave no empty separator.
    const parts = [this.getDescription(), meta?.description, phases, limits];
    return {
      type: 'info',
      title: 'Run this workflow?',
      script: script + data,
      prompt: parts.filter(Boolean).join(' · '),
      // The next script is another one, which the user has not read.
      hideAlwaysAllow: true,
      ...(!this.config.isWorkflowUsageWarningSkipped() && {
        warnings: [buildUsageBanner(resolveMaxTokensPerWorkflow()).replace('> ', '').trim()],
      }),
      // Whatever is not Cancel counts as approval. The key is built from the text that was
      // displayed, even if the file has changed by the time of the answer.
      onConfirm: async outcome => {
        const isApproved = outcome !== ToolConfirmationOutcome.Cancel;
        if (isApproved) approvedWork(this.config).add(this.describeWork(script));
      },
    };
  }

  async execute(signal: AbortSignal, updateOutput?: OutputCallback): Promise<ToolResult> {
    const {
      script,
      args,
      resumeFromRunId,
      run_in_background: isBackgrounded = false,
    } = this.params;
    // Most sessions never run one.
    const { startWorkflow } = await import('../workflows/workflowRunner.ts');
    // The approved text goes along with the path or the script. It is undefined when neither the
    // question nor the check for a resumed run has set it.
    const run = await startWorkflow(this.config, {
      script,
      scriptPath: this.scriptPath,
      args,
      resumeFromRunId,
      isBackgrounded,
      toolUseId: this.callId,
      approvedScript: this.shownScript,
    });
    const { entry } = run;
    // Returns before the abort listener below is attached, so the signal of this call does not
    // cancel a background run from here.
    if (isBackgrounded) {
      return createResult(buildBackgroundStartText(entry));
    }
    const registry = this.config.getWorkflowRunRegistry();
    const cancel = () => registry?.cancel(run.runId);
    signal.addEventListener('abort', cancel, { once: true });
    // A signal that was aborted while the run was starting fires no further event, so the listener
    // alone would miss it and the run would go on.
    if (signal.aborted) cancel();
    const stopShowing = updateOutput && showProgress(entry, updateOutput);
    await run.completion;
    // The timer has to be stopped once the run is over, or it would keep polling the entry.
    stopShowing?.();
    signal.removeEventListener('abort', cancel);
    const { describeRun, formatResult } = await import('../workflows/runNotifications.ts');
    const text = describeRun(entry);
    // Any other status is returned as an error with the same text, and the display then shows that
    // text in place of the result.
    const isGood = entry.status === 'completed';
    return {
      llmContent: text,
      returnDisplay: isGood ? formatResult(entry) : text,
      ...(!isGood && { error: { message: text } }),
    };
  }

  private resolveMeta(): WorkflowMeta | null {
    // Null is a stored answer as well, so a script without readable meta is parsed just once.
    if (this.meta === undefined) this.meta = readMetaForConfirmation(this.params.script ?? '');
    return this.meta;
  }
}

/** Scripts with their arguments that the user has let run in this session. */
const approvedWork = keepForSession(() => new Set<string>());

/** What is wrong with the script is said when it is started. */
function readMetaForConfirmation(script: string): WorkflowMeta | null {
  try {
    return extractAndStripMeta(script).meta;
  } catch {
    return null;
  }
}

function buildBackgroundStartText({
  runId,
  status,
  scriptPath,
  journalPath,
}: WorkflowRunEntry): string {
  return [
    'Workflow started in background.',
    `Run ID: ${runId}`,
    `Status: ${status}`,
    ...(scriptPath ? [`Script file: ${sanitizeLine(scriptPath)}`] : []),
    ...(journalPath ? [`Journal: ${sanitizeLine(journalPath)}`] : []),
    `You will be notified when it settles. Use /workflows ${runId} for the live phase tree.`,
  ].join('\n');
}

/** Agents tell of many changes in a moment. */
function showProgress(entry: WorkflowRunEntry, update: OutputCallback): () => void {
  let shown = '';
  const show = () => {
    const next = describeRunProgress(entry);
    // The entry is polled and not listened to, so many changes within one interval become a single
    // update, and an unchanged text causes none.
    if (next !== shown) update(next);
    shown = next;
  };
  // Shows the first state at once, without waiting for the first tick.
  show();
  const timer = setInterval(show, PROGRESS_MS);
  return () => clearInterval(timer);
}

const PROGRESS_MS = 200;

/**
 * Null means that no cap is set. The text is in quote form, with "> " in front and blank lines
 * behind; the confirmation strips both before it uses the text as a warning.
 */
function buildUsageBanner(total: number | null): string {
  const name = MAX_TOKENS_PER_WORKFLOW_ENV;
  const suppress = 'Suppress this notice with `skipWorkflowUsageWarning: true` in settings.';
  return total === null
    ? `> Workflows have no per-run token cap. Set \`${name}=<n>\` (env) for a soft cap. ${suppress}\n\n`
    : `> Workflow token cap is ${total} (per \`${name}\`). ${suppress}\n\n`;
}
