import { createContext, type ReactNode, useContext, useMemo, useState } from 'react';

export interface OverflowState {
  /** The boxes whose content is cut. */
  overflowingIds: ReadonlySet<string>;
}

export interface OverflowActions {
  addOverflowingId: (id: string) => void;
  removeOverflowingId: (id: string) => void;
}

// Two contexts: a box that only reports is not drawn again when another one overflows.
export const OverflowStateContext = createContext<OverflowState | undefined>(undefined);
export const OverflowActionsContext = createContext<OverflowActions | undefined>(undefined);

export function useOverflowState(): OverflowState | undefined {
  return useContext(OverflowStateContext);
}

export function useOverflowActions(): OverflowActions | undefined {
  return useContext(OverflowActionsContext);
}

export function OverflowProvider({ children }: { children: ReactNode }): ReactNode {
  const [overflowingIds, setOverflowingIds] = useState<ReadonlySet<string>>(() => new Set());
  const state = useMemo(() => ({ overflowingIds }), [overflowingIds]);
  const [actions] = useState<OverflowActions>(() => ({
    addOverflowingId: id => setOverflowingIds(ids => addId(ids, id)),
    removeOverflowingId: id => setOverflowingIds(ids => removeId(ids, id)),
  }));

  return (
    <OverflowStateContext value={state}>
      <OverflowActionsContext value={actions}>{children}</OverflowActionsContext>
    </OverflowStateContext>
  );
}

/** The very same set when nothing changes, so that nothing is drawn again. */
function addId(ids: ReadonlySet<string>, id: string): ReadonlySet<string> {
  return ids.has(id) ? ids : new Set([...ids, id]);
}

function removeId(ids: ReadonlySet<string>, id: string): ReadonlySet<string> {
  return ids.has(id) ? new Set([...ids].filter(it => it !== id)) : ids;
}
