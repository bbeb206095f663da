/*
 * Handles the workflow command: it lists runs, shows one, changes one, or saves one as a command.
 * The first word decides: `save` and the names in ACTIONS are matched first, and what remains is
 * taken as a run id. Saving and changing work in each mode, while listing and showing become a
 * dialog in an interactive session. Results of the core functions are turned into messages here,
 * and two of the describing functions are exported so that other code can use the same words.
 */
import type { Config } from '@tarn-code/core/config/config';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRunStart } from '@tarn-code/core/workflows/interruptedRuns';
import {
  type ActionResult,
  changeRun,
  listRuns,
  type RunAction,
  saveRun,
} from '@tarn-code/core/workflows/runActions';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction, SlashCommandResult } from '../model/slashCommand.ts';
import { describeRunTree, rowLine } from './workflowRows.ts';

export const workflows: CommandAction = async (
  { services: { config }, executionMode, ui },
  args,
) => {
  if (!config) return failWith(t('The session is still starting.'));
  if (!config.isWorkflowsEnabled()) {
    return failWith(t('Workflows are switched off, or this folder is not trusted.'));
  }
  // Splitting an empty string gives one empty word, so `first` is '' when nothing was typed.
  // "resume  abc" gives `first` "resume" and `rest` ["abc"].
  const [first = '', ...rest] = args.trim().split(/\s+/);
  if (first === 'save') {
    const result = await save(config, rest);
    // The name is a command from now on.
    await ui.reloadCommands();
    return result;
  }
  // Besides testing the word, the search gives it the type RunAction, which a plain comparison
  // with the list would not.
  const action = ACTIONS.find(name => name === first);
  if (action) {
    // An undefined answer from callAgain falls through to the ordinary change, as it does for
    // pause, cancel and delete.
    const again = executionMode === 'non_interactive' && (await callAgain(config, action, rest[0]));
    return again || (await change(config, action, rest[0] ?? ''));
  }
  if (executionMode === 'interactive') {
    // An empty `first` spreads to nothing, so the dialog gets no `runId` key at all instead of an
    // empty one.
    return { type: 'dialog', dialog: 'workflows', parameters: { ...(first && { runId: first }) } };
  }
  const runs = await listRuns(config);
  // Taken once, so that all rows are measured against the same moment.
  const now = Date.now();
  if (!first) {
    return inform(
      runs.map(run => rowLine(run, now)).join('\n') || t('There are no workflows yet.'),
    );
  }
  const run = runs.find(({ runId }) => runId === first);
  return run ? inform(describeRunTree(run, now)) : failWith(describeUnknown(first));
};

const ACTIONS: readonly RunAction[] = ['pause', 'resume', 'cancel', 'retry', 'delete'];

/** A run without a user ends with its command, so that one waits for the workflow. */
async function callAgain(
  config: Config,
  action: RunAction,
  runId = '',
): Promise<SlashCommandResult | undefined> {
  if (action !== 'resume' && action !== 'retry') return undefined;
  // Without a recorded start or a script path there is nothing to call the tool with, and the
  // caller goes on to changeRun.
  const { scriptPath, args } = (await readRunStart(config, runId)) ?? {};
  if (!scriptPath) return undefined;
  // Only undefined arguments are left out. Values such as null, 0 or false were given to the run
  // and are passed on again.
  const toolArgs = { scriptPath, ...(args !== undefined && { args }), resumeFromRunId: runId };
  return { type: 'tool', toolName: ToolNames.WORKFLOW, toolArgs };
}

async function change(
  config: Config,
  action: RunAction,
  runId: string,
): Promise<SlashCommandResult> {
  try {
    const result = await changeRun(config, runId, action);
    return result.status === 'done'
      ? inform(describeDone(action, runId, result))
      : failWith(describeRefusal(result, runId));
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
}

/** Both for the command and for the dialog. */
export function describeDone(
  action: RunAction,
  runId: string,
  result: Extract<ActionResult, { status: 'done' }>,
): string {
  // Comes before the switch because a run that goes on under another id needs both ids told,
  // whatever the action was. If "a" was resumed and the result names "b", the text is "a goes on
  // as b."
  if (result.runId !== runId) {
    return t('{{id}} goes on as {{next}}.', { id: runId, next: result.runId });
  }
  switch (action) {
    case 'pause':
      return t('{{id}} pauses as soon as its agents have finished.', { id: runId });
    case 'cancel':
      return t('{{id}} is cancelled. It can be resumed.', { id: runId });
    case 'delete':
      return t('{{id}} is deleted.', { id: runId });
    // Reached by resume and retry when the run keeps its id.
    default:
      return t('{{id}} goes on.', { id: runId });
  }
}

/**
 * Only `busy` is worth another try at once and has its own sentence; the other refusals share one
 * that leaves the cause open.
 */
export function describeRefusal({ status }: ActionResult, runId: string): string {
  return status === 'busy'
    ? t('{{id}} is being changed already. Try again in a moment.', { id: runId })
    : t('That is not possible with {{id}} now, or there is no such workflow.', { id: runId });
}

/**
 * The words are taken by position: "save r1 nightly project" saves run r1 as nightly in the
 * project. Any other third word, or none, means the user scope.
 */
async function save(
  config: Config,
  [runId = '', name = '', scope]: readonly string[],
): Promise<SlashCommandResult> {
  try {
    const choice = { name, scope: scope === 'project' ? scope : 'user' } as const;
    const result = await saveRun(config, runId, choice);
    // The order matters: a missing result means an unknown run, and only after the `error` form is
    // ruled out can `status` be read.
    if (!result) return failWith(describeUnknown(runId));
    if ('error' in result) return failWith(result.error);
    return result.status === 'saved'
      ? inform(t('Saved. It runs again as /{{name}}: {{path}}', { name, path: result.path }))
      : failWith(t('There is one with this name already: {{path}}', { path: result.path }));
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
}

function describeUnknown(runId: string): string {
  return t('There is no workflow "{{id}}".', { id: runId });
}
