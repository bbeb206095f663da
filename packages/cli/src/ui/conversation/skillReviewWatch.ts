/*
 * Watches the skill-review tasks of the project and turns them into an info line or a dialog. One
 * pass runs at the start and another on each change that the subscription reports. Both share what
 * has been told already, so repeated passes stay quiet.
 */
import { getPendingSkills, type MemoryTaskRecord } from '@tarn-code/core/memory/memoryTasks';
import { t } from '../../i18n/translate.ts';
import type { InterfaceSession } from './interfaceSession.ts';

/** Asks about the skills that the agent has written by itself. Gives a function that ends it. */
export function watchSkillReviews(session: InterfaceSession): () => void {
  const { config } = session.starting;
  const manager = config.getMemoryManager();
  const told = new Set<MemoryTaskRecord>();
  let lastSignature = '';
  const refresh = () => {
    const tasks = manager?.tasks.listTasksByType('skill-review', config.getProjectRoot()) ?? [];
    for (const task of tasks) {
      // A task skipped here is not marked as told, so a later pass can still tell it.
      if (config.getAutoSkillConfirm() || !task.progressText || told.has(task)) continue;
      told.add(task);
      const text = t('The agent has written a skill for work like this. See /skills.');
      void session.history.addItem({ type: 'info', text });
    }
    const task = tasks.find(each => getPendingSkills(each).length > 0);
    if (!task) return;
    const skills = getPendingSkills(task);
    // Task t1 with skills a and b gives "t1|a b". The dialog is requested again only when this
    // differs from the last one.
    const signature = `${task.id}|${skills.map(({ name }) => name).join(' ')}`;
    if (signature === lastSignature) return;
    lastSignature = signature;
    const request = { dialog: 'skillReview', parameters: { taskId: task.id, skills } } as const;
    session.requests.send({ type: 'open_dialog', request, isUnasked: true });
  };
  refresh();
  return manager?.tasks.subscribe(refresh, { taskType: 'skill-review' }) ?? (() => {});
}
