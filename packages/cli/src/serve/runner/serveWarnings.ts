/*
 * Writes notices to stderr and changes nothing about how the daemon runs. One function judges the
 * command line and the parsed options, the other reads the user's settings file and hands two
 * values from it to a shared check. The conditions do not exclude each other, so one start can
 * print several lines.
 */
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { getUserSettingsPath } from '../../config/settings/settingsPaths.ts';
import { readJsonObject } from '../../config/trust/trustPolicySnapshot.ts';
import { getHeadlessYoloSafetyWarning } from '../../diagnostics/startupNotices.ts';
import { isSandboxRunning } from '../../sandbox/sandboxState.ts';
import { isLoopbackBind } from '../gates/listenerIdentity.ts';
import type { ServeOptions } from './serveOptions.ts';

/** What an operator should know of the options that he has chosen. */
export function writeServeWarnings(
  argv: readonly string[],
  { hostname, token, mcpClientBudget, mcpBudgetMode = 'warn' }: ServeOptions,
): void {
  if (token === undefined && isLoopbackBind(hostname) && isSandboxRunning()) {
    writeStderrLineSafe(
      'tarn serve: a session runs in a sandbox, and its programs may be able to work outside by this daemon. Start it with TARN_SERVER_TOKEN.',
    );
  }
  // Looks at argv because the parsed token does not tell where it came from. Matches `--token` and
  // `--token=abc`, but not `--token-file`.
  if (argv.some(argument => /^--token(?:=|$)/.test(argument))) {
    writeStderrLineSafe(
      'tarn serve: --token is visible in the process command line; prefer the TARN_SERVER_TOKEN env var for any non-trivial deployment.',
    );
  }
  if (mcpClientBudget !== undefined) {
    // Rounded up to whole servers: a budget of 10 gives 7.5, shown as 8.
    const threshold = Math.ceil(mcpClientBudget * MCP_BUDGET_WARNING_FRACTION);
    // A mode without an entry here adds nothing to the line.
    const effects: Record<string, string> = {
      enforce: ' (servers past the cap will be refused at discovery)',
      warn: ` (warnings at >=${threshold}, no refusal)`,
    };
    writeStderrLineSafe(
      `tarn serve: --mcp-client-budget=${mcpClientBudget} mode=${mcpBudgetMode}${effects[mcpBudgetMode] ?? ''}`,
    );
  }
}

/** Nobody watches the sessions of a daemon. */
export async function emitHeadlessYoloWarning(): Promise<void> {
  // The path is that of the user's own file, so approval and sandbox values from workspace
  // settings do not count here.
  const { value } = await readJsonObject(getUserSettingsPath(), MAX_SETTINGS_BYTES, false);
  const tools = readMember(value, 'tools');
  const warning = getHeadlessYoloSafetyWarning({
    getApprovalMode: () => readText(tools, 'approvalMode'),
    getSandbox: () => readMember(tools, 'sandbox'),
  });
  if (warning) writeStderrLineSafe(warning);
}

const MCP_BUDGET_WARNING_FRACTION = 0.75;
const MAX_SETTINGS_BYTES = 4 * 1024 * 1024;
