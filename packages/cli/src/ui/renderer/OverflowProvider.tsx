import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useId,
  useMemo,
  useState,
} from 'react';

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

/** For a box that shows only a part of what it holds, as long as it does. */
export function useReportedOverflow(isOverflowing: boolean): void {
  const id = useId();
  const actions = useOverflowActions();
  useEffect(() => {
    if (!isOverflowing) return undefined;
    actions?.addOverflowingId(id);
    return () => actions?.removeOverflowingId(id);
  }, [actions, id, isOverflowing]);
}

/**
 * Around what is printed for good. Its boxes are gone at once for the program while the user still
 * sees them, so what they report counts until `turn` changes.
 */
export function PrintedOverflow({
  turn,
  children,
}: {
  turn: unknown;
  children: ReactNode;
}): ReactNode {
  const actions = useOverflowActions();
  const id = useId();
  const lasting = useMemo<OverflowActions | undefined>(
    () =>
      actions && {
        addOverflowingId: () => actions.addOverflowingId(id),
        removeOverflowingId: () => {},
      },
    [actions, id],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: another turn is another reason.
  useEffect(() => () => actions?.removeOverflowingId(id), [actions, id, turn]);
  return <OverflowActionsContext value={lasting}>{children}</OverflowActionsContext>;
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
