/*
 * Two independent startup checks. One reads the DNS setting, falls back to a default and writes
 * its complaint to stderr itself; the other weighs approval mode against sandboxing and returns
 * its text, so showing it is left to the caller.
 */
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';

export type DnsResolutionOrder = 'ipv4first' | 'verbatim';

export function validateDnsResolutionOrder(order: string | undefined): DnsResolutionOrder {
  if (order === undefined || order === 'ipv4first') return 'ipv4first';
  if (order === 'verbatim') return order;
  writeStderrLine(
    `Invalid value for dnsResolutionOrder in settings: "${order}". Using default "ipv4first".`,
  );
  return 'ipv4first';
}

export const HEADLESS_YOLO_NO_SANDBOX_WARNING =
  "Warning: running headless with --yolo / approval-mode=yolo and no sandbox. All tool calls (shell, write, edit) auto-execute at this process's privilege level. Enable a sandbox via --sandbox / TARN_SANDBOX, or set TARN_CODE_SUPPRESS_YOLO_WARNING=1 to silence this notice.";

/** The warning for a run that nobody watches and nothing holds back, or nothing. */
export function getHeadlessYoloSafetyWarning(
  session: { getApprovalMode(): string | undefined; getSandbox(): unknown },
  env: NodeJS.ProcessEnv = process.env,
): string | undefined {
  // The match is exact: `1` and `true` silence the warning, while `TRUE` or `yes` leave it on.
  const isSilenced = ['1', 'true'].includes(env['TARN_CODE_SUPPRESS_YOLO_WARNING'] ?? '');
  const isRisky = session.getApprovalMode() === ApprovalMode.YOLO && !session.getSandbox();
  // A non-empty SANDBOX variable rules the warning out even when the session itself reports no
  // sandbox.
  return isRisky && !env['SANDBOX'] && !isSilenced ? HEADLESS_YOLO_NO_SANDBOX_WARNING : undefined;
}
