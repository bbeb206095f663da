/*
 * Checks when a workflow call may run without a question: because the user approved the same work
 * before, or because a skill's rule covers the script's path. The approval is given and looked up
 * on separate invocations that share one config.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import { buildPermissionCheckContext } from '../permissions/permissionFlow.ts';
import { PermissionManager } from '../permissions/permissionManager.ts';
import { applySkillAllowedTools } from '../permissions/skillRules.ts';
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

  // Cancel has to be tried first, since an approval stays for the rest of the test and would hide
  // a wrongly kept one.
  await answer(ToolConfirmationOutcome.Cancel);
  expect(await judge(resumed)).toBe('ask');
  await answer(ToolConfirmationOutcome.ProceedOnce);
  expect(await judge(resumed)).toBe('allow');
  // The same approved script still asks when it is a new run.
  expect(await judge({ script })).toBe('ask');
  expect(await judge({ ...resumed, script: 'return 2;' })).toBe('ask');
  expect(await judge({ ...resumed, args: { a: 1 } })).toBe('ask');
});

test.each([
  ['review/a.js', 'allow'],
  ['other/a.js', 'default'],
  ['review/../other/a.js', 'default'],
  ['../x/generated-workflows/review/a.js', 'default'],
])('what a skill may run unasked is no other script: %s', async (path, decision) => {
  const config = new Config({ targetDir: tmpdir() });
  const manager = new PermissionManager(config);
  const projectDir = join(tmpdir(), 'store');
  // Single quotes keep the placeholder as literal text, to be filled in from projectDir.
  const rule = 'Workflow(scriptPath=${TARN_CODE_PROJECT_DIR}/generated-workflows/review/*)';
  applySkillAllowedTools(manager, [rule], { trustGated: false, projectDir });
  // Relative to the target folder. The second path climbs out of review and resolves to
  // store/generated-workflows/other/a.js, which the rule must not match.
  const scriptPath = `store/generated-workflows/${path}`;
  const { params } = new WorkflowTool(config).build({ scriptPath });
  // Takes the params of the built invocation, where the path is already resolved.
  const call = buildPermissionCheckContext('Workflow', { ...params }, tmpdir());
  expect(await manager.evaluate(call)).toBe(decision);
});
