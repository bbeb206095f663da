import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';

export interface ContextMenuItem {
  label: string;
  onSelect: () => void;
}

export interface ContextMenu {
  items: readonly ContextMenuItem[];
  /** The cell of its upper left corner. */
  position: { row: number; column: number };
}

export interface ContextMenuState {
  /** Nothing while it is closed. */
  menu: ContextMenu | undefined;
  selectedIndex: number;
  openMenu: (items: ContextMenu['items'], position: ContextMenu['position']) => void;
  closeMenu: () => void;
  setSelectedIndex: (index: number) => void;
  /** The menu is closed by the time the action runs. */
  executeIndex: (index: number) => void;
}

const ContextMenuContext = createContext<ContextMenuState | undefined>(undefined);

/** Outside of a provider there is never a menu. */
export function useContextMenu(): ContextMenuState | undefined {
  return useContext(ContextMenuContext);
}

interface ContextMenuProviderProps {
  onMenuChange?: (isOpen: boolean) => void;
  children: ReactNode;
}

/** One menu at a time; lists below leave the mouse to it while it is open. */
export function ContextMenuProvider({
  onMenuChange,
  children,
}: ContextMenuProviderProps): ReactNode {
  const [menu, setMenu] = useState<ContextMenu>();
  const [selectedIndex, setSelectedIndex] = useState(0);
  const isOpen = menu !== undefined;
  const wasOpen = useRef(isOpen);
  useEffect(() => {
    if (wasOpen.current === isOpen) return;
    wasOpen.current = isOpen;
    onMenuChange?.(isOpen);
  }, [isOpen, onMenuChange]);

  const state = useMemo(
    (): ContextMenuState => ({
      menu,
      selectedIndex,
      openMenu: (items, position) => {
        if (items.length === 0) return;
        setMenu({ items, position });
        setSelectedIndex(0);
      },
      closeMenu: () => setMenu(undefined),
      setSelectedIndex,
      executeIndex: index => {
        setMenu(undefined);
        menu?.items[index]?.onSelect();
      },
    }),
    [menu, selectedIndex],
  );
  return <ContextMenuContext value={state}>{children}</ContextMenuContext>;
}
