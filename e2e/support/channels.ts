import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { type Platforms, startPlatforms } from '@tarn-code/testkit/platforms/startPlatforms';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { endAfterTest, home, server } from './scenario.ts';

export interface TestService {
  child: ChildProcess;
  /** What it has printed, on both streams. */
  lines: string[];
  exited: Promise<unknown>;
}

/** A Telegram with one bot, of which the user's settings know. */
export async function openTelegram(settings: object = {}): Promise<Platforms> {
  const chat = { type: 'telegram', botToken: '$BOT_TOKEN', ...settings };
  const platforms = await openPlatforms({ chat });
  home.env['BOT_TOKEN'] = platforms.telegram.token;
  return platforms;
}

/** All chat platforms, and the user's channels. The model sees pictures. */
export async function openPlatforms(channels: object): Promise<Platforms> {
  const platforms = await startPlatforms();
  endAfterTest(platforms.close);
  const model = { generationConfig: { modalities: { image: true } } };
  home.write(`${home.tarnHome}/settings.json`, { channels, model });
  Object.assign(home.env, platforms.env);
  return platforms;
}

/** Runs `tarn channel start` and waits until it has told how its channel is. */
export async function startChannelService(): Promise<TestService> {
  const child = spawn(process.execPath, [tarnProgram, 'channel', 'start'], {
    cwd: home.project,
    env: { ...home.env, ...server.env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // Only then is all of its output there.
  const exited = once(child, 'close');
  endAfterTest(async () => {
    child.kill();
    await exited;
  });
  const lines: string[] = [];
  createInterface({ input: child.stderr }).on('line', line => lines.push(line));
  const output = createInterface({ input: child.stdout }).on('line', line => lines.push(line));
  await Promise.race([once(output, 'line'), exited]);
  return { child, lines, exited };
}

/** The process id of the agent that works for a service. */
export function findAgent(servicePid: number | undefined): number {
  const lines = execFileSync('ps', ['-eo', 'pid,ppid,args'], { encoding: 'utf8' }).split('\n');
  const found = lines.find(
    line => line.trim().split(/\s+/)[1] === `${servicePid}` && line.includes('--acp'),
  );
  if (!found) throw new Error('The service has no agent.');
  return Number(found.trim().split(/\s+/)[0]);
}

/** The processes in which a daemon runs its channels. */
export function findWorkers(daemonPid: number | undefined): number[] {
  const lines = execFileSync('ps', ['-eo', 'pid,ppid,args'], { encoding: 'utf8' }).split('\n');
  return lines
    .filter(line => line.includes('channel worker'))
    .map(line => line.trim().split(/\s+/).map(Number))
    .flatMap(([pid = 0, parent]) => (parent === daemonPid ? [pid] : []));
}
