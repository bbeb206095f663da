import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import { ToolConfirmationOutcome } from './base/toolTypes.ts';
import { WorkflowTool } from './workflowTool.ts';

test('a run that the user has approved is resumed unasked, unless something has changed', async () => {
  const tool = new WorkflowTool(new Config({ targetDir: tmpdir() }));
  const script = 'return 1;';
  const judge = (params: Record<string, unknown>) => tool.build(params).getDefaultPermission();
  const resumed = { script, resumeFromRunId: 'wf_1a' };
  const { signal } = new AbortController();
  const answer = async (outcome: ToolConfirmationOutcome) =>
    (await tool.build({ script }).getConfirmationDetails(signal)).onConfirm(outcome);

  await answer(ToolConfirmationOutcome.Cancel);
  expect(await judge(resumed)).toBe('ask');
  await answer(ToolConfirmationOutcome.ProceedOnce);
  expect(await judge(resumed)).toBe('allow');
  expect(await judge({ script })).toBe('ask');
  expect(await judge({ ...resumed, script: 'return 2;' })).toBe('ask');
  expect(await judge({ ...resumed, args: { a: 1 } })).toBe('ask');
});
