import type { Config } from '@tarn-code/core/config/config';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { changeRun } from '@tarn-code/core/workflows/runActions';
import {
  listSavedWorkflows,
  readWorkflowFileSecurely,
  type SavedWorkflow,
} from '@tarn-code/core/workflows/scriptFiles';
import { invalidParams } from '../requestErrors.ts';
import { deleteWorkflowHistory } from '../session/daemon/workflowHistory.ts';

export const WORKFLOW_ACTIONS = [
  ...(['pause', 'resume', 'retry', 'rerun', 'delete-history', 'run-saved'] as const),
];

/** `taskId` is the run, or the name of a saved workflow. */
export async function changeWorkflowTask(
  config: Config,
  taskId: string,
  action: (typeof WORKFLOW_ACTIONS)[number],
): Promise<object> {
  if (action === 'run-saved') return runSavedWorkflow(config, taskId);
  if (action === 'delete-history') {
    return (await deleteWorkflowHistory(config, taskId))
      ? { changed: true, taskId }
      : { changed: false };
  }
  // What was allowed in a trusted folder is not started again in one that no longer is.
  if (!config.isWorkflowsEnabled()) return { changed: false };
  const result = await changeRun(config, taskId, action);
  return result.status === 'done' ? describeRun(config, result.runId) : { changed: false };
}

/** With its script, so that a client can show what it would run. */
export async function readSavedWorkflow(config: Config, name: string): Promise<object | null> {
  // Those of a folder that is not trusted are nothing to offer.
  const workflow = config.isWorkflowsEnabled() ? await findSavedWorkflow(config, name) : undefined;
  if (!workflow) return null;
  return { ...workflow, script: await readWorkflowFileSecurely(workflow.scriptPath, config) };
}

async function findSavedWorkflow(config: Config, name: string): Promise<SavedWorkflow | undefined> {
  return (await listSavedWorkflows(config)).find(saved => saved.name === name);
}

/** In the background of the session: the client follows it there. */
async function runSavedWorkflow(config: Config, name: string): Promise<object> {
  const workflow = await findSavedWorkflow(config, name);
  if (!workflow) return { changed: false };
  if (!(await config.getToolRegistry()?.ensureTool(ToolNames.WORKFLOW))) {
    throw invalidParams('The workflow tool is unavailable; cannot run this saved workflow.');
  }
  const { startWorkflow } = await import('@tarn-code/core/workflows/workflowRunner');
  const { scriptPath } = workflow;
  const { runId } = await startWorkflow(config, {
    scriptPath,
    startMode: 'saved',
    isBackgrounded: true,
  });
  return describeRun(config, runId);
}

function describeRun(config: Config, taskId: string): object {
  const status = config.getWorkflowRunRegistry()?.get(taskId)?.status;
  return { changed: true, ...(status && { status }), taskId };
}
