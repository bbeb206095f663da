/*
 * Asks for a prompt and a time, for a new scheduled task or for one that exists. The time is held
 * as one TaskTime, which readTaskTime makes from the stored task and writeCron turns back into a
 * cron line on saving. The chosen rhythm decides which of its fields are shown. RHYTHMS also gives
 * the list of tasks its names for the rhythms.
 */
import { useState } from 'preact/hooks';
import type { ScheduledTask } from '../../daemonClient/answers/scheduledTasks.ts';
import { t } from '../../i18n/translate.ts';
import { Dialog } from '../parts/Dialog.tsx';
import { readTaskTime, type TaskTime, toDateText, writeCron } from './taskTimes.ts';

interface Props {
  /** The one that is changed. */
  task?: ScheduledTask;
  /**
   * Hands over only what can be edited here. The caller adds what else its request needs, and the
   * promise goes on to Dialog.
   */
  onSave: (task: Pick<ScheduledTask, 'cron' | 'prompt' | 'recurring'>) => Promise<unknown>;
  onClose: () => void;
}

/** What the agent should do, and when. */
export function TaskDialog({ task, onSave, onClose }: Props) {
  const [prompt, setPrompt] = useState(task?.prompt ?? '');
  // Given as a function, so the task is read at the first render only and later ones keep what the
  // user has entered. A new task starts at minute 0 of hour 9, Monday to Friday.
  const [time, setTime] = useState(() =>
    readTaskTime(task ?? { cron: '0 9 * * 1-5', recurring: true }),
  );
  // Merges into the latest state, so the other fields survive: choosing another weekday keeps the
  // time of day.
  const change = (next: Partial<TaskTime>) => setTime(last => ({ ...last, ...next }));
  const { rhythm } = time;
  // A line that was there says by itself whether it comes again.
  const recurring = rhythm === 'other' ? (task?.recurring ?? true) : rhythm !== 'once';
  return (
    <Dialog
      title={task ? t('Change') : t('Schedule something')}
      action={t('Save')}
      onConfirm={() => onSave({ cron: writeCron(time), prompt, recurring })}
      onClose={onClose}
    >
      <label class="field">
        {t('What the agent should do')}
        <textarea
          required
          rows={3}
          value={prompt}
          onInput={event => setPrompt(event.currentTarget.value)}
        />
      </label>
      <label class="field">
        {t('When')}
        <select
          value={rhythm}
          onChange={({ currentTarget: { value } }) => {
            // The lookup turns the element's plain string into one of the known names. The time
            // still has its former rhythm when the line is written, so a change from 'weekly' to
            // 'other' starts with the line for that weekday and time.
            const chosen = RHYTHM_NAMES.find(name => name === value);
            // From what was chosen before, the line can be changed further.
            if (chosen) change({ rhythm: chosen, cron: writeCron(time) });
          }}
        >
          {RHYTHM_NAMES.map(name => (
            <option key={name} value={name}>
              {RHYTHMS[name]()}
            </option>
          ))}
        </select>
      </label>
      {rhythm === 'once' && (
        <label class="field">
          {t('Day')}
          <input
            type="date"
            required
            min={toDateText(new Date())}
            value={time.date}
            onInput={event => change({ date: event.currentTarget.value })}
          />
        </label>
      )}
      {rhythm === 'weekly' && (
        <label class="field">
          {t('Day')}
          <select
            value={time.weekday}
            onChange={event => change({ weekday: Number(event.currentTarget.value) })}
          >
            {WEEKDAYS.map(day => (
              <option key={day} value={day}>
                {nameWeekday(day)}
              </option>
            ))}
          </select>
        </label>
      )}
      {rhythm === 'other' ? (
        <label class="field">
          {t('Minute, hour, day of the month, month, day of the week')}
          <input
            type="text"
            required
            value={time.cron}
            onInput={event => change({ cron: event.currentTarget.value })}
          />
        </label>
      ) : (
        <label class="field">
          {t('Time, by the clock of the machine on which the agent works')}
          <input
            type="time"
            required
            value={time.time}
            onInput={event => change({ time: event.currentTarget.value })}
          />
        </label>
      )}
    </Dialog>
  );
}

/**
 * Functions and not texts, so that the translation is looked up when a name is drawn and not when
 * the module is loaded. The type demands a name for each rhythm.
 */
export const RHYTHMS: Readonly<Record<TaskTime['rhythm'], () => string>> = {
  once: () => t('Once'),
  hourly: () => t('Every hour'),
  daily: () => t('Every day'),
  weekdays: () => t('Monday to Friday'),
  weekly: () => t('Every week'),
  other: () => t('At other times'),
};
/**
 * The order in which the rhythms are offered.
 */
const RHYTHM_NAMES = ['once', 'hourly', 'daily', 'weekdays', 'weekly', 'other'] as const;

/**
 * Numbered with 0 for Sunday, as nameWeekday needs it, but listed from Monday on.
 */
const WEEKDAYS = [1, 2, 3, 4, 5, 6, 0];

/** In the user's language. The first of February 2026 was a Sunday. */
function nameWeekday(day: number): string {
  // An empty lang becomes undefined, which means the browser's own language. An empty string is no
  // valid locale and would throw.
  const language = document.documentElement.lang || undefined;
  // Months count from 0, so 1 is February. Day 3 gives the fourth of February, a Wednesday.
  return new Date(2026, 1, 1 + day).toLocaleDateString(language, { weekday: 'long' });
}
