/*
 * Decides whether workflows may run: folder trust is asked first, then the disabling variable, the
 * enabling one and last the setting.
 */
import { mayRunProjectCode } from '../config/trustVerdict.ts';

interface WorkflowChoice {
  isTrustedFolder(): boolean | undefined;
  workflowsEnabled: boolean;
}

/** The variables overrule the settings; trust overrules all. */
export function areWorkflowsEnabled(
  config: WorkflowChoice,
  env: Readonly<Record<string, string | undefined>> = process.env,
): boolean {
  if (!mayRunProjectCode(config.isTrustedFolder())) return false;
  // With both variables at '1' the answer is false, since this one is looked at first.
  if (env['TARN_CODE_DISABLE_WORKFLOWS'] === '1') return false;
  return env['TARN_CODE_ENABLE_WORKFLOWS'] === '1' || config.workflowsEnabled;
}
