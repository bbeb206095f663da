import { memo, type ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { getOrderedStickyTodos, type Todo } from '../../conversation/stickyTodos.ts';
import { Box } from '../../renderer/elements.ts';
import { TodoRow } from '../messages/TodoRow.tsx';

interface StickyTodosProps {
  todos: readonly Todo[];
  maxVisibleItems: number;
}

/** Above the prompt, while the agent works through them. */
export const StickyTodos = memo(function StickyTodos({
  todos,
  maxVisibleItems,
}: StickyTodosProps): ReactNode {
  const open = getOrderedStickyTodos(todos);
  const visible = open.slice(0, maxVisibleItems);
  // With 7 in order and a limit of 5, the fifth row says 2 more. A limit of 0 leaves no row to
  // carry the count.
  const hiddenCount = open.length - visible.length;
  return (
    <Box flexDirection="column" marginTop={1} flexShrink={0}>
      {visible.map(({ id, content, status }, index) => (
        <TodoRow
          key={id || content}
          {...{ content, status }}
          remark={
            index === visible.length - 1 && hiddenCount > 0
              ? t('and {{count}} more', { count: String(hiddenCount) })
              : ''
          }
        />
      ))}
    </Box>
  );
});
