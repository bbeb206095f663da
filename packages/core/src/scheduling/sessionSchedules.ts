/** The schedules of one session, and their way into its conversation. */
import type { Config } from '../config/config.ts';
import { getSessionConfig } from '../config/derivedConfig.ts';
import { Storage } from '../config/storage/storage.ts';
import { getContextLengthExceededInfo } from '../engine/chat/streamFailures.ts';
import { admitText } from '../engine/conversation/admitText.ts';
import type { ConversationEnd } from '../engine/conversation/conversation.ts';
import { getInbox, type Inbox } from '../engine/conversation/inbox.ts';
import { addTurnStep } from '../engine/conversation/turnSteps.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { explainClosedFile } from '../permissions/deniedReads.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { cutText } from '../utils/text/formatters.ts';
import type { CronJob } from './cronJobs.ts';
import { CronScheduler, type ListedJob } from './cronScheduler.ts';
import { toStopCommand } from './leftSchedules.ts';
import { readLoopMarker, skipHeadlessLoopSentinel } from './loopMarkers.ts';
import { LoopTickResolver } from './loopTaskFile.ts';
import { buildMissedCronNotification } from './missedTasks.ts';
import { type DurableCronTask, readCronTasks, removeCronTasks } from './scheduledTaskFile.ts';
import type { LoopWakeup } from './wakeups.ts';

export class SessionSchedules {
  readonly scheduler: CronScheduler;
  /** The session goes on after its answer, so that its own jobs can come. */
  readonly mayWait: boolean;
  private readonly config: Config;
  private readonly releases: Array<() => void>;
  private readonly loops: LoopTickResolver;
  /** Tasks of the project. */
  private readonly madeHere = new Set<string>();
  /** Those whose prompt waits. */
  private readonly waiting = new Set<string>();
  private readonly inbox: Inbox;
  private startsNoted: Promise<unknown> = Promise.resolve();

  constructor(config: Config) {
    this.config = config;
    this.inbox = getInbox(config);
    const hasUser = config.isInteractive() || config.getExperimentalZedIntegration();
    this.mayWait = hasUser || config.getInputFormat() === 'stream-json';
    const days = config.getCronRecurringMaxAgeDays() ?? Number.POSITIVE_INFINITY;
    this.scheduler = new CronScheduler({
      projectRoot: config.getProjectRoot(),
      sessionId: config.getSessionId(),
      recurringMaxAgeMs: days * 24 * 60 * 60 * 1_000,
      // A script that drives the session has not asked for them.
      firesDurable: hasUser,
      // A daemon starts the others itself.
      firesOnlyBound: config.getChannel() === 'daemon',
    });
    this.loops = new LoopTickResolver({
      // The session may go on in another folder.
      get projectRoot() {
        return config.getProjectRoot();
      },
      homeTarnDir: Storage.getGlobalTarnDir(),
      allowProjectFile: () => config.isTrustedFolder() === true,
      isClosed: path => explainClosedFile(config, path) !== undefined,
    });
    const removeSource = this.inbox.addSource({
      kind: 'schedule',
      take: () => undefined,
      hasPending: () => this.scheduler.wakeups.list().length > 0,
    });
    const removeStep = addTurnStep(config, {
      name: 'schedules',
      afterPrompt: end => {
        if (!isFull(end)) return;
        removeStep();
        this.scheduler.disable();
        config.warnings.push(end.reason === 'error' ? TOKEN_LIMIT_NOTICE : FULL_NOTICE);
      },
    });
    this.releases = [removeSource, removeStep];
    // The interface counts them.
    this.scheduler.onProjectRead = () => this.inbox.tell();
    this.scheduler.onFire = job => {
      if (!hasUser && skipHeadlessLoopSentinel(this.scheduler, job)) return;
      this.queue(job);
    };
    this.scheduler.onMissed = tasks => {
      const modelText = () => this.admit(buildMissedCronNotification(tasks));
      const names = tasks.map(({ name, prompt }) => name || shortenPrompt(prompt)).join(' · ');
      this.inbox.add({
        kind: 'schedule',
        modelText,
        displayText: `Missed while tarn was not running: ${names}`,
        onDelivered: () => {
          for (const { id } of tasks) this.noteStarted(id);
        },
      });
    };
  }

  list(): ListedJob[] {
    return this.scheduler.list();
  }

  async stop(): Promise<void> {
    for (const release of this.releases) release();
    await this.startsNoted;
    await this.scheduler.stop();
  }

  scheduleWakeup(seconds: number, prompt: string): LoopWakeup {
    this.scheduler.start();
    return this.scheduler.wakeups.schedule(seconds, prompt, Date.now());
  }

  /** Outlives the session. */
  async createDurable(
    cron: string,
    prompt: string,
    recurring: boolean,
    name?: string,
  ): Promise<{ id: string }> {
    const create = this.config.getScheduledTaskCreator();
    const task = create
      ? await create({ cron, prompt, recurring, ...(name !== undefined && { name }) })
      : await this.scheduler.createDurable(cron, prompt, recurring, name);
    this.madeHere.add(task.id);
    if (create) await this.scheduler.followProject();
    return task;
  }

  /** A task of the project that another session has made, and on which the user may count. */
  async findForeignTask(id: string): Promise<DurableCronTask | undefined> {
    if (this.madeHere.has(id)) return undefined;
    return (await readCronTasks(this.config.getProjectRoot())).find(task => task.id === id);
  }

  /** Also one of the project that this session does not know. */
  async deleteJob(id: string): Promise<boolean> {
    const isGone =
      (await this.scheduler.delete(id)) ||
      (await removeCronTasks(this.config.getProjectRoot(), [id])) > 0;
    if (isGone) {
      const command = { phase: 'result', rawCommand: toStopCommand(id) };
      this.config.getChatRecordingService()?.recordSlashCommand(command);
    }
    // Front ends count what is scheduled.
    this.inbox.tell();
    return isGone;
  }

  /** A summary has taken the place of what loops were told. */
  noteCompression(): void {
    this.loops.resetCache();
  }

  private queue(job: CronJob | LoopWakeup): void {
    const { id, prompt } = job;
    // It comes again while the last one still waits for the conversation.
    if (this.waiting.has(id)) return;
    this.waiting.add(id);
    const name = ('name' in job && job.name) || (readLoopMarker(prompt) && 'the loop goes on');
    this.inbox.add({
      kind: 'schedule',
      taskId: id,
      firedAt: ('lastFiredAt' in job && job.lastFiredAt) || Date.now(),
      ...('delivery' in job && { delivery: job.delivery }),
      displayText: `Scheduled: ${name || shortenPrompt(prompt)}`,
      modelText: () => this.describe(prompt),
      onDelivered: () => {
        this.waiting.delete(id);
        this.noteStarted(id);
        if (readLoopMarker(prompt)) this.loops.markDelivered();
      },
    });
  }

  /** The project's file gives up a task only when the transcript has it. */
  private noteStarted(id: string): void {
    const recorder = this.config.getChatRecordingService();
    const note = Promise.resolve(recorder?.flush()).then(
      () => this.scheduler.noteStarted(id),
      error => logger.warn(`Task ${id} stays, because its news could not be recorded:`, error),
    );
    this.startsNoted = Promise.all([this.startsNoted, note]);
  }

  /** Asked when the turn begins: by then a file may say something else. */
  private async describe(prompt: string): Promise<string> {
    const marker = readLoopMarker(prompt);
    if (!marker) return this.admit(prompt);
    const tick = marker.hasTaskFile
      ? await this.loops.resolve(marker.mode)
      : this.loops.resolveAutonomous(marker.mode);
    logger.debug(`A loop tick (${marker.mode}, ${tick.full ? 'full' : 'short'}) begins.`);
    return tick.modelText;
  }

  /** The user's hooks judge what he has scheduled like what he types. */
  private admit(text: string): Promise<string> {
    return admitText(text, this.config).catch(
      error => `A scheduled prompt was not run. Tell the user why: ${getErrorMessage(error)}`,
    );
  }
}

function shortenPrompt(prompt: string): string {
  return cutText(prompt.replace(/\s+/g, ' '), 80);
}

/** Each further prompt would fail like this one. */
function isFull(end: ConversationEnd): boolean {
  if (end.reason === 'limit') return end.limit === 'max_session_turns';
  return end.reason === 'error' && getContextLengthExceededInfo(end.message).isExceeded;
}

const TOKEN_LIMIT_NOTICE =
  'Cron jobs and loop wakeups disabled for the rest of this session due to token limit. Restart the session to re-enable.';
const FULL_NOTICE = 'The session has reached its limit, so its schedules have been switched off.';

/** Made with the first need. Agents share those of their session. */
export async function getSchedules(config: Config): Promise<SessionSchedules> {
  const session = getSessionConfig(config);
  if (!session.getCronScheduler()) await session.startService('cronScheduler');
  const schedules = session.getCronScheduler();
  if (!schedules) throw new Error('Schedules are not available in this session.');
  return schedules;
}

/** Looks after the tasks that the project has already. */
export async function followProjectTasks(config: Config): Promise<void> {
  await (await getSchedules(config)).scheduler.followProject();
}

const logger = createDebugLogger('CRON');
