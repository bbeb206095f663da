import { ApprovalMode } from '../../config/approvalMode.ts';
import { holdDangerousRules } from '../../permissions/modes/holdDangerousRules.ts';
import type { ModeHost } from '../../permissions/modes/modeState.ts';

/** For agents that work as in mode `auto` while their session does not: they share one hold. */
export class AutoApprovalOverride {
  private readonly session: ModeHost;
  private holders = 0;
  private release: (() => void) | undefined;

  constructor(session: ModeHost) {
    this.session = session;
  }

  /** False when the session is in that mode itself, so that there is nothing to give back. */
  acquire(): boolean {
    if (this.session.getApprovalMode() === ApprovalMode.AUTO) return false;
    this.holders++;
    this.release ??= holdDangerousRules(this.session);
    return true;
  }

  giveBack(): void {
    if (this.holders === 0) return;
    this.holders--;
    if (this.holders > 0) return;
    this.release?.();
    this.release = undefined;
  }
}
