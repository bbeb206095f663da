/*
 * Three diagnostic actions: one runs the checks and shows their results, one builds a text report
 * on memory, and one writes a heap snapshot. The memory report joins fresh samples, earlier ones
 * from the session's monitor, process figures and the tool results in the history, which it
 * compares with what the screen still holds. The diagnostics modules are imported only when an
 * action runs, so loading the commands does not pay for them.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction, CommandContext } from '../model/slashCommand.ts';
import { ensureSignedIn } from '../shared/ensureSignedIn.ts';
import { showResult } from '../shared/showResult.ts';

export const doctor: CommandAction = async context => {
  const { config } = context.services;
  if (config) {
    // What is only built for a prompt would look broken. Why it can't be, the checks tell.
    await ensureSignedIn(config).catch(error => debugLogger.warn('No sign-in:', error));
  }
  const { runDoctorChecks } = await import('../../diagnostics/doctorChecks.ts');
  return showResult(context, { type: 'doctor', checks: await runDoctorChecks(context.services) });
};

export const doctorMemory: CommandAction = async (context, args) => {
  const { config } = context.services;
  const asked = args.trim();
  // Only digits pass, so `5` is taken while `-1` and `1.5` get the usage line. With nothing typed,
  // no count is handed to the sampler.
  if (asked && !/^\d+$/.test(asked)) return failWith(t('Usage: /doctor memory [samples]'));
  const [report, { collectMemoryPressureSamples, getMemoryDiagnostics }] = await Promise.all([
    import('../../diagnostics/memoryReport.ts'),
    import('@tarn-code/core/runtime/memoryPressure/memoryDiagnostics'),
  ]);
  const earlier = config?.getMemoryPressureMonitor()?.runtimeSamples.get() ?? [];
  const samples = await collectMemoryPressureSamples({
    ...(asked && { sampleCount: Number(asked) }),
    ...(context.abortSignal && { signal: context.abortSignal }),
  });
  const diagnostics = getMemoryDiagnostics();
  const [smaps, tree] = await Promise.all([report.readSmapsRollup(), report.formatProcessTree()]);
  const spaces = report.formatHeapSpaces(diagnostics.heapSpaces);
  // Without a session the history is empty and the budget below has no limit, so the report still
  // comes out.
  const history = config?.getLlmClient()?.getHistoryShallow() ?? [];
  const budget = config?.getTruncateToolOutputThreshold() ?? Number.POSITIVE_INFINITY;
  const retention = report.measureToolResults(history, budget, createScreenSearch(context));
  // Parts that are empty, undefined or false drop out in the filter at the end, so they leave no
  // blank section between the others.
  const sections = [
    [report.formatProcessMemory(diagnostics), tree && `  ${tree}`].filter(Boolean).join('\n'),
    spaces && `${t('Largest heap spaces')}\n${spaces}`,
    `${t('Memory map')}: ${report.formatSmapsRollup(smaps)}`,
    earlier.length > 0 && `${t('Earlier')}\n${report.formatMemoryPressureSamples(earlier)}`,
    report.formatMemoryPressureSamples(samples),
    report.formatToolResultRetention(retention),
  ];
  return inform(sections.filter(Boolean).join('\n\n'));
};

/** Whether an entry of the screen holds the result of a call in full. */
function createScreenSearch({ ui }: CommandContext): (callId: string, chars: number) => boolean {
  // Lengths by call id; a later entry with the same id replaces the earlier one. Results that are
  // not plain strings are left out and so count as not shown.
  const shown = new Map<string, number>();
  for (const item of ui.screen?.getItems() ?? []) {
    if (item.type !== 'tool_group') continue;
    for (const { callId, resultDisplay } of item.tools) {
      if (typeof resultDisplay === 'string') shown.set(callId, resultDisplay.length);
    }
  }
  // With 500 characters on the screen, asking for 500 gives true and for 501 false. An unknown
  // call gets -1, so it is false even for 0 characters.
  return (callId, chars) => (shown.get(callId) ?? -1) >= chars;
}

export const doctorSnapshot: CommandAction = async ({ ui, executionMode }) => {
  const { takeHeapSnapshot } = await import('../../diagnostics/heapSnapshots.ts');
  const text = t('Writing a heap snapshot. The program stands still until it is done.');
  if (executionMode === 'interactive') {
    ui.addItem({ type: 'info', text }, Date.now());
    // The screen has to show it before everything stops.
    await new Promise(resolve => setTimeout(resolve, FRAME_MS));
  } else {
    // The answer itself only comes when it is over.
    writeStderrLine(text);
  }
  const path = await takeHeapSnapshot();
  return inform(
    t(
      'Heap snapshot written to {{path}}\nIt holds the conversation, keys and everything else in memory. Do not share it.',
      { path },
    ),
  );
};

const FRAME_MS = 200;
const debugLogger = createDebugLogger('DOCTOR');
