/** Says in one line what the agent has written down, so that nobody is surprised by it later. */
import path from 'node:path';
import { isAnyAutoMemPath } from '@tarn-code/core/memory/store/memoryPaths';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { t } from '../../i18n/translate.ts';
import type { InterfaceSession } from './interfaceSession.ts';

/** Gives a function that ends it. */
export function showSavedMemories(session: InterfaceSession): () => void {
  const { config } = session.starting;
  const show = (names: string) => {
    const text = t('Remembered: {{names}}', { names });
    void session.history.addItem({ type: 'memory_saved', text });
  };
  const stopTasks = config.getMemoryManager()?.tasks.subscribe(
    ({ status, progressText }) => {
      if (status === 'completed' && progressText) show(progressText);
    },
    { taskType: 'extract' },
  );
  const stopCalls = session.tools.follow(event => {
    if (event.type !== 'calls_finished') return;
    const names = event.calls.flatMap(({ request: { name, args }, status }) =>
      status === 'success' && detectMemoryOp(name, args, config.getProjectRoot()) === 'write'
        ? [path.basename(String(args['file_path']), '.md')]
        : [],
    );
    if (names.length > 0) show([...new Set(names)].join(', '));
  });
  return () => {
    stopTasks?.();
    stopCalls();
  };
}

/** Whether a call reads or writes one of the user's memories. */
export function detectMemoryOp(
  toolName: string,
  args: Record<string, unknown>,
  projectRoot: string,
): 'write' | 'read' | undefined {
  const file = args['file_path'];
  if (typeof file !== 'string' || !isAnyAutoMemPath(path.resolve(file), projectRoot)) {
    return undefined;
  }
  if (toolName === ToolNames.WRITE_FILE || toolName === ToolNames.EDIT) return 'write';
  return toolName === ToolNames.READ_FILE ? 'read' : undefined;
}
