import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { InterfaceSession } from './interfaceSession.ts';

/** Asks once for each summary whether to go on from it, when the user has nothing else in mind. */
export async function offerLastSummary(
  { starting: { config, args }, start, history, prompts, requests }: InterfaceSession,
  hasTyped: () => boolean,
): Promise<void> {
  const folder = config.getTargetDir();
  // Most projects have none, and nothing more is loaded for them.
  if (!existsSync(join(folder, '.tarn', 'PROJECT_SUMMARY.md'))) return;
  if (args.promptInteractive?.trim() || config.getResumedSessionData()) return;
  const [{ findProjectSummary }, { getWelcomeBackState, saveWelcomeBackRestartChoice }] =
    await Promise.all([
      import('../../slashCommands/shared/projectSummary.ts'),
      import('../components/header/welcomeBackState.ts'),
    ]);
  const summary = await findProjectSummary(folder);
  if (!summary) return;
  const state = await getWelcomeBackState();
  if (state?.summaryFingerprint === summary.fingerprint) return;
  // Other questions are more urgent, and this one comes back at the next start.
  const isBusy =
    start.state.get().credentialsProblem !== undefined ||
    config.mcpServersPendingApproval.size > 0 ||
    prompts.state.get().isWorking ||
    hasTyped() ||
    history.items.get().some(({ type }) => type === 'user');
  if (isBusy) return;
  // Also for who answers by typing something else.
  await saveWelcomeBackRestartChoice(summary.fingerprint);
  requests.send({
    type: 'open_dialog',
    isUnasked: true,
    request: { dialog: 'welcome-back', parameters: { summary } },
  });
}
