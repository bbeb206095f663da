/** Parts of the interface that a screen draws in a way of its own. The others are those of the first. */
export type ScreenViews = Partial<
  typeof import('../lateViewModules.ts').lateViews &
    typeof import('../components/history/ScrollingHistory.tsx')
>;
