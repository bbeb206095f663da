/*
 * Runs memory extractions one at a time for each project, while those of different projects may
 * overlap. A request is stored as waiting and moves to running when its project is free; at the
 * end of a run the queue looks again for what has come in meanwhile. The outcome is written to the
 * task record under which the request waited.
 */
import type { Config } from '../config/config.ts';
import type { ExtractionParams, ExtractionResult } from './background/extraction.ts';
import type { MemoryTaskRecord, MemoryTasks } from './memoryTasks.ts';
import { noteDelivered } from './recall/deliveredMemories.ts';

interface QueuedExtract {
  record: MemoryTaskRecord;
  params: ExtractionParams;
}

/** One extraction of a project runs at a time; of those that wait, the last one knows everything. */
export class ExtractionQueue {
  private readonly config: Config;
  private readonly tasks: MemoryTasks;
  private readonly running = new Set<string>();
  private readonly waiting = new Map<string, QueuedExtract>();

  constructor(config: Config, tasks: MemoryTasks) {
    this.config = config;
    this.tasks = tasks;
  }

  add(params: ExtractionParams): void {
    const { projectRoot } = params;
    const waiting = this.waiting.get(projectRoot);
    if (waiting) {
      // The record is kept: if A runs and B waits, C takes over B's record and B's parameters are
      // never used.
      waiting.params = params;
      return;
    }
    const record = this.tasks.create('extract', projectRoot, 'pending');
    this.waiting.set(projectRoot, { record, params });
    this.startNext(projectRoot);
  }

  clear(): void {
    // Drops only what waits; a running extraction is not stopped here.
    this.waiting.clear();
  }

  private startNext(projectRoot: string): void {
    const next = this.waiting.get(projectRoot);
    if (!next || this.running.has(projectRoot)) return;
    // Taken out before the run, so that a request added meanwhile gets a record of its own instead
    // of changing the parameters of this one.
    this.waiting.delete(projectRoot);
    this.running.add(projectRoot);
    this.tasks.patch(next.record, { status: 'running' });
    // An error in extract ends as a failed record, and the project is freed in either case;
    // otherwise its later requests would wait for ever.
    const run = this.extract(next).finally(() => {
      this.running.delete(projectRoot);
      this.startNext(projectRoot);
    });
    this.tasks.track(run, next.record, { isUndecided: true });
  }

  private async extract({ record, params }: QueuedExtract): Promise<void> {
    try {
      const { runAutoMemoryExtract } = await import('./background/extraction.ts');
      const result = await runAutoMemoryExtract(params, this.tasks.endSignal, () =>
        this.tasks.noteWriting(record),
      );
      // Awaited inside the try, so a failure while reading back the written memories also fails
      // the task.
      await this.noteExtracted(record, result, params.sessionId);
    } catch (error) {
      this.tasks.fail(record, error);
    }
  }

  private async noteExtracted(
    record: MemoryTaskRecord,
    { skippedReason, filesTouched, touchedTopics }: ExtractionResult,
    sessionId: string,
  ): Promise<void> {
    const { readWrittenMemories } = await import('./background/writtenMemories.ts');
    const written = await readWrittenMemories(filesTouched);
    // The conversation from which they come knows what they say, if it is still the same.
    if (sessionId === this.config.getSessionId()) noteDelivered(this.config, written);
    const titles = written.map(({ title }) => title);
    this.tasks.patch(record, {
      status: skippedReason ? 'skipped' : 'completed',
      ...(titles.length > 0 && { progressText: titles.join(', ') }),
      metadata: { touchedTopics, ...(skippedReason && { skippedReason }) },
    });
  }
}
