import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

const ORDER: readonly ApprovalMode[] = [
  ApprovalMode.DEFAULT,
  ApprovalMode.AUTO_EDIT,
  ApprovalMode.AUTO,
  ApprovalMode.YOLO,
  ApprovalMode.PLAN,
];

/** Goes on to the next mode that is allowed here. */
export function switchToNextApprovalMode(
  config: Pick<Config, 'getApprovalMode' | 'setApprovalMode'>,
): { mode: ApprovalMode; refusal?: string } {
  const start = ORDER.indexOf(config.getApprovalMode());
  let refusal: string | undefined;
  for (let step = 1; step < ORDER.length; step++) {
    const mode = ORDER[(start + step) % ORDER.length] ?? ApprovalMode.DEFAULT;
    try {
      config.setApprovalMode(mode);
      return { mode, ...(refusal && { refusal }) };
    } catch (error) {
      refusal ??= getErrorMessage(error);
    }
  }
  return { mode: config.getApprovalMode(), ...(refusal && { refusal }) };
}
