import type { PermissionManager } from '../permissionManager.ts';
import type { ModeHost } from './modeState.ts';

/**
 * In mode `auto` a classifier decides, so the rules that would let anything run are set aside. The
 * session and its subagents share one manager: the first of them in that mode sets the rules aside,
 * the last one to leave it puts them back. Gives the function that ends this hold.
 */
export function holdDangerousRules(config: Pick<ModeHost, 'getPermissionManager'>): () => void {
  const manager = config.getPermissionManager();
  if (!manager) return () => {};
  const others = holders.get(manager) ?? 0;
  if (others === 0) manager.stripDangerousRulesForAutoMode();
  holders.set(manager, others + 1);
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    const remaining = (holders.get(manager) ?? 1) - 1;
    holders.set(manager, remaining);
    if (remaining === 0) manager.restoreDangerousRules();
  };
}

const holders = new WeakMap<PermissionManager, number>();
