/** Runs the same commands before and after the change, and tells what differs. */
import { type ChildProcess, spawn } from 'node:child_process';
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { discardWorktree } from '@tarn-code/core/git/worktrees/worktreeRemoval';
import { endWithOwner, mayOutliveOwner } from '@tarn-code/core/runtime/endWithOwner';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { quoteForShell } from '@tarn-code/core/utils/process/processRunner';
import { cutMiddle } from '@tarn-code/core/utils/text/formatters';
import type { PlanReport } from '../diff/planTypes.ts';
import { isOfThisRun, readPlan } from '../lib/planFile.ts';
import { besidePlan, findReviewRoot } from '../lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath, readGivenText, writeStepFile } from '../lib/stepFiles.ts';
import { createScratchTree, readTreeOf, scratchPathFor } from '../trees/scratchTrees.ts';
import { ForeignCommandRunner } from './foreignCommand.ts';
import { type MockModel, messagesText, startMockModel } from './mockModel.ts';
import { probeTargetEscapes } from './probeTree.ts';
import { trimOutput } from './runnerOutput.ts';

/**
 * Runs the commands of a reviewer's scenario in two scratch trees, one from before the change and
 * one with it, and compares what they print and leave behind. The scenario is loaded once into a
 * child process, which both arms ask in turn: it names commands, captures and files, and may
 * answer for a mock model. An arm replaces its own paths by placeholders, so that the results can
 * be compared. The comparison sees whole outputs, while the report keeps shortened ones. The child
 * is closed also when an arm fails.
 */
const OPTIONS = {
  plan: { type: 'string' },
  scenario: { type: 'string' },
  out: { type: 'string' },
} as const;

export async function runAbDrive(stepArguments: string[]) {
  const { values } = readStepArguments(stepArguments, OPTIONS);
  const { plan: planPath, scenario: file, out } = values;
  if (!planPath) throw new ArgumentError('--plan must name the plan of the review');
  if (!file) throw new ArgumentError('--scenario must name a module, or be - for standard input');
  // Checked first, since the drives may take minutes and the report is written only after them.
  if (out !== undefined) assertWritableOutPath(out);
  const plan = readPlan(planPath);
  const scenario = await Scenario.load(readGivenText(file));
  try {
    // A local change lies on top of the head commit, which is therefore its state before.
    const before = plan.mode === 'local' ? plan.headSha : plan.mergeBaseSha;
    if (!before) throw new Error('no merge base is known, so there is nothing to compare with');
    // The awaits run in the order of the members, so the head arm starts only when the base arm
    // has cleaned up.
    const arms = {
      base: await driveArm(plan, scenario, 'base', before),
      head: await driveArm(plan, scenario, 'head', undefined),
    };
    const { differs, same } = compareArms(arms.base, arms.head);
    // Old reports go only after both arms have succeeded; a failed drive leaves them in place.
    removeOldReports(planPath);
    const path = out ?? besidePlan(planPath, `${REPORT_NAME}${process.pid}.json`);
    const record = { arms: { base: trimArm(arms.base), head: trimArm(arms.head) }, differs };
    const reportPath = writeStepFile(path, `${JSON.stringify(record, null, 2)}\n`);
    return { differs, same, reportPath };
  } finally {
    scenario.close();
  }
}

const REPORT_NAME = 'ab-drive-';

/** Each drive has a report of its own, which nobody needs when the change is captured anew. */
function removeOldReports(planPath: string): void {
  const folder = dirname(planPath);
  // The start of the name comes from the function that also names new reports, so the two stay in
  // step.
  const start = basename(besidePlan(planPath, REPORT_NAME));
  for (const name of readdirSync(folder).filter(it => it.startsWith(start))) {
    const path = join(folder, name);
    if (!isOfThisRun(planPath, path)) rmSync(path, { force: true });
  }
}

/**
 * A pattern that is searched in the joined output of an arm, and the name under which its value is
 * compared.
 */
export interface CaptureSpec {
  name: string;
  re: RegExp;
}

/**
 * What one arm has left, with its own paths already replaced. A capture is null when its pattern
 * has no match; a file that is missing reads as empty text.
 */
interface ArmResult {
  commands: Array<{ command: string; status: number | null; output: string }>;
  captures: Record<string, string | null>;
  files: Record<string, string | null>;
  problems: string[];
}

/**
 * Builds a tree and a home for one arm, runs the commands there in order, and gathers the results
 * before both are removed. A command that fails does not stop those after it.
 */
async function driveArm(
  plan: PlanReport,
  scenario: Scenario,
  arm: string,
  commit: string | undefined,
): Promise<ArmResult> {
  // Several reviewers may drive at once.
  const tree = scratchPathFor(plan, `ab-${arm}-${process.pid}`);
  const remove = () => discardWorktree(findReviewRoot(), tree);
  // A process that had the same number may have left a tree at this path.
  if (lstatSync(tree, { throwIfNoEntry: false })) await remove();
  await createScratchTree(plan, tree, commit);
  // A new home for each arm keeps the user's settings, and what the other arm has written, away
  // from commands that go by HOME.
  const home = mkdtempSync(join(tmpdir(), 'tarn-review-home-'));
  let model: MockModel | undefined;
  try {
    const runner = new ForeignCommandRunner(tree, readTreeOf(plan));
    if (runner.refusal !== undefined) throw new Error(runner.refusal);
    const { isContained } = runner;
    // The mock model listens on this machine, so a scenario with answers is refused before a
    // command runs.
    if (scenario.hasResponder && isContained) {
      throw new Error(
        'a scenario with a model needs the network of this machine, which a container does not have',
      );
    }
    if (scenario.hasResponder) model = await startMockModel(body => scenario.respond(body));
    // In a container HOME stays as the container has it, since the new folder belongs to this
    // machine.
    const variables = {
      ...(!isContained && { HOME: home }),
      ...(model && {
        OPENAI_BASE_URL: `${model.url}/v1`,
        OPENAI_API_KEY: 'unused',
        ANTHROPIC_BASE_URL: model.url,
        ANTHROPIC_API_KEY: 'unused',
      }),
    };
    // Each arm lies elsewhere, which is no difference.
    const neutral = (text: string) => text.replaceAll(tree, '<tree>').replaceAll(home, '<home>');
    const result: ArmResult = { commands: [], captures: {}, files: {}, problems: [] };
    let output = '';
    for (const command of scenario.commands) {
      // The prefix is only run, not recorded: it differs between the arms, and the recorded
      // command should not.
      const run = await runner.run({
        command: `${envPrefix(arm, tree)}${command}`,
        directory: tree,
        timeoutMs: COMMAND_MS,
        variables,
      });
      output += run.fullOutput;
      result.commands.push({ command, status: run.exitCode, output: neutral(run.fullOutput) });
    }
    // The outputs are searched as one text, so the first match wins, whichever command has printed
    // it.
    result.captures = extractCaptures(neutral(output), scenario.captures);
    for (const path of scenario.files) {
      // A path that leads out of the tree is not read and counts as empty.
      const isOutside = probeTargetEscapes(tree, path);
      const { overflow, text } = isOutside
        ? { overflow: false, text: '' }
        : readCapped(join(tree, path), MAX_FILE_BYTES);
      result.files[path] = overflow ? `[more than ${MAX_FILE_BYTES} bytes]` : neutral(text);
    }
    result.problems = [...(model?.problems ?? [])];
    return result;
  } finally {
    model?.close();
    rmSync(home, { recursive: true, force: true, maxRetries: 3 });
    // An error thrown here would take the place of the result, or of the error that ended the arm.
    await remove().catch(() => {});
  }
}

const COMMAND_MS = 2 * 60_000;
const MAX_FILE_BYTES = 256 * 1_024;

export function envPrefix(arm: string, root: string): string {
  // The name goes into the shell line without quotes, so nothing with a meaning to the shell may
  // be in it.
  if (!/^[A-Za-z\d]+$/.test(arm)) {
    throw new Error(`the name of an arm has letters and digits only, not ${JSON.stringify(arm)}`);
  }
  // Exports hold for the whole line. Assignments put straight before `a && b` would reach `a`
  // alone.
  return `export AB_ARM=${arm}; export AB_ARM_ROOT=${quoteForShell(root)}; `;
}

/** Outputs are compared as a whole, and kept in parts. */
function trimArm(arm: ArmResult): ArmResult {
  const commands = arm.commands.map(run => ({ ...run, output: trimOutput(run.output) }));
  return { ...arm, commands };
}

/** A command that fails in both trees, for want of a package perhaps, must not look like "no difference". */
export function compareArms(base: ArmResult, head: ArmResult) {
  const differs: string[] = [];
  const same: string[] = [];
  const compare = (what: string, before: unknown, after: unknown) => {
    // As JSON, numbers, texts and lists compare alike. An undefined value has no JSON and is shown
    // as "nothing".
    const texts = [before, after].map(value => JSON.stringify(value) ?? 'nothing');
    const [old = '', now = ''] = texts;
    if (old === now) return;
    const start = findDifference(old, now);
    differs.push(`${what}: ${texts.map(text => cutAround(text, start)).join(' → ')}`);
  };
  // Commands are paired by their position, which works because both arms run the same list.
  for (const [index, { command, status, output }] of base.commands.entries()) {
    const after = head.commands[index];
    // A status of null counts as failed, and so does a command that the other arm does not have.
    const hasFailed = status !== 0 && after?.status !== 0;
    if (status === after?.status && output === after?.output) {
      const what = hasFailed ? 'has failed in both trees, which proves nothing' : 'gives the same';
      same.push(`\`${command}\` ${what}: ${JSON.stringify(cutMiddle(output, MAX_SHOWN))}`);
      continue;
    }
    // Equal values add nothing, so a command that differs only in its output gets one entry.
    compare(`status of \`${command}\``, status, after?.status);
    const note = hasFailed ? ', which has failed in both trees' : '';
    compare(`output of \`${command}\`${note}`, output, after?.output);
  }
  for (const [name, value] of Object.entries(base.captures)) {
    compare(name, value, head.captures[name]);
  }
  for (const [path, text] of Object.entries(base.files)) compare(path, text, head.files[path]);
  compare('problems of the scenario', base.problems, head.problems);
  return { differs, same };
}

const MAX_SHOWN = 500;
/** What stands before the first difference, so that its place is known. */
const LEAD = 100;

/**
 * Gives the index of the first character that differs: 2 for `abcd` and `abxd`. When one text
 * begins with the other, it is the length of the shorter.
 */
function findDifference(a: string, b: string): number {
  let index = 0;
  while (index < a.length && a[index] === b[index]) index++;
  return index;
}

/**
 * Shows at most 500 characters, beginning 100 before the place. With 2,000 characters and a
 * difference at 700, it is the part from 600 to 1,100, with an ellipsis at both ends.
 */
function cutAround(text: string, place: number): string {
  if (text.length <= MAX_SHOWN) return text;
  const start = Math.max(0, place - LEAD);
  const end = start + MAX_SHOWN;
  return `${start > 0 ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`;
}

export function extractCaptures(
  output: string,
  specs: readonly CaptureSpec[],
): Record<string, string | null> {
  // Of two specs with the same name, the later one is kept.
  return Object.fromEntries(
    specs.map(({ name, re }) => {
      // A sticky pattern would match only at the very start of the output, and a single match
      // needs no global flag.
      const match = new RegExp(re.source, re.flags.replace(/[gy]/g, '')).exec(output);
      // The first group counts if the pattern has one: `port (\d+)` gives `8080`, while `port \d+`
      // gives `port 8080`. A group that took no part gives null.
      const value = match && (match.length > 1 ? (match[1] ?? null) : match[0]);
      if (!value || value.length <= CAPTURE_VALUE_MAX) return [name, value];
      const kept = value.slice(0, CAPTURE_VALUE_MAX);
      return [name, `${kept}... [truncated, ${value.length} characters total]`];
    }),
  );
}

const CAPTURE_VALUE_MAX = 1_000;

/** What a test has left in the place of a file may be anything. */
export function readCapped(path: string, maxBytes: number): { overflow: boolean; text: string } {
  let file: number | undefined;
  try {
    // Without the non-blocking flag, opening a named pipe would wait for a writer. Where the
    // platform lacks the flag, 0 changes nothing.
    file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    // Asks the open file and not the path, so what is checked is also what is read.
    const stats = fstatSync(file);
    if (!stats.isFile()) return { overflow: false, text: '' };
    if (stats.size > maxBytes) return { overflow: true, text: '' };
    const bytes = Buffer.alloc(stats.size);
    let length = 0;
    // One read may give fewer bytes than asked for. A count of 0 means that the file has shrunk,
    // and the unfilled rest is cut off below.
    while (length < bytes.length) {
      const count = readSync(file, bytes, length, bytes.length - length, length);
      if (count === 0) break;
      length += count;
    }
    return { overflow: false, text: bytes.subarray(0, length).toString('utf8') };
  } catch {
    return { overflow: false, text: '' };
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

/**
 * The module of a reviewer, in a process of its own. It only names commands and answers: whatever is to be
 * run goes the way that the user has decided for code of the change, so the module itself reaches nothing.
 */
class Scenario {
  commands: string[] = [];
  captures: CaptureSpec[] = [];
  files: string[] = [];
  hasResponder = false;
  private readonly child: ChildProcess;
  private readonly folder: string;
  /**
   * Requests still without an answer, by their id.
   */
  private readonly waiting = new Map<number, (message: unknown) => void>();
  private count = 0;

  private constructor(code: string) {
    // Node.js follows links before it looks at what may be read.
    this.folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'tarn-review-scenario-')));
    const [host, scenario] = [join(this.folder, 'host.mjs'), join(this.folder, 'scenario.mjs')];
    writeFileSync(scenario, code);
    writeFileSync(host, SCENARIO_HOST);
    // Node.js has renamed this flag, so the running version is asked which one it knows.
    const permission = process.allowedNodeEnvironmentFlags.has('--permission')
      ? '--permission'
      : '--experimental-permission';
    const limits = [permission, `--allow-fs-read=${host}`, `--allow-fs-read=${scenario}`];
    // The environment is empty, and standard output is dropped: questions and answers go over the
    // IPC channel.
    this.child = spawn(process.execPath, ['--no-warnings', ...limits, host], {
      cwd: this.folder,
      env: {},
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      windowsHide: true,
    });
    if (this.child.pid !== undefined) endWithOwner(this.child.pid);
    this.child.on('message', message => {
      // A message whose id nobody waits for is ignored.
      const id = Number(readMember(message, 'id'));
      this.waiting.get(id)?.(message);
      this.waiting.delete(id);
    });
    // Settles with an error as a value, which ask turns into a throw. A second call finds nobody
    // waiting.
    const fail = () => {
      for (const settle of this.waiting.values()) settle({ error: 'the scenario has ended' });
      this.waiting.clear();
    };
    this.child.on('exit', fail);
    this.child.on('error', fail);
  }

  static async load(code: string): Promise<Scenario> {
    // The constructor cannot wait, so the lists stay empty until the child has described itself.
    // An empty request asks for that.
    const scenario = new Scenario(code);
    // One that never answers would keep the step alive.
    const described = await scenario.ask({}).catch(error => {
      scenario.close();
      throw error;
    });
    const list = (name: string) => {
      const value = readMember(described, name);
      return Array.isArray(value) ? value : [];
    };
    const isText = (value: unknown): value is string => typeof value === 'string';
    scenario.commands = list('commands').filter(isText);
    scenario.files = list('files').filter(isText);
    // A pattern does not survive the JSON of the channel, so it travels as source and flags and is
    // built again here.
    scenario.captures = list('captures').flatMap((spec: unknown) => {
      const [name, source] = [readText(spec, 'name'), readText(spec, 'source')];
      const flags = readText(spec, 'flags') ?? '';
      return name && source !== undefined ? [{ name, re: new RegExp(source, flags) }] : [];
    });
    scenario.hasResponder = readMember(described, 'hasResponder') === true;
    if (scenario.commands.length > 0) return scenario;
    scenario.close();
    throw new ArgumentError('the scenario exports no list of commands');
  }

  /**
   * Both the raw request and its text go to the responder; what it returns comes back as the
   * reply.
   */
  respond(body: unknown): Promise<unknown> {
    const text = messagesText(body);
    return this.ask({ body, text }).then(answer => readMember(answer, 'reply'));
  }

  close(): void {
    // The child is killed before its folder goes. Its exit then settles the requests that are
    // still open.
    this.child.kill('SIGKILL');
    if (this.child.pid !== undefined) mayOutliveOwner(this.child.pid);
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 3 });
  }

  private async ask(request: object): Promise<unknown> {
    // Each request has its own number, so several can be open at once and be answered in any
    // order.
    const id = ++this.count;
    const answer = await new Promise<unknown>(resolve => {
      this.waiting.set(id, resolve);
      // Whichever settles first counts, and later calls do nothing. Without unref the timer would
      // hold the process for up to 30 seconds after an answer.
      const timer = setTimeout(() => resolve({ error: 'the scenario gives no answer' }), ASK_MS);
      timer.unref();
      this.child.send({ id, ...request }, error => {
        if (error) resolve({ error: error.message });
      });
    });
    const problem = isRecord(answer) ? answer['error'] : undefined;
    if (problem === undefined) return answer;
    throw new Error(`the scenario has failed: ${problem}`);
  }
}

const ASK_MS = 30_000;

/**
 * Runs in the child. A request without a body asks for the description, one with a body for a
 * reply. Errors go back as text under the same id; if the module cannot even be loaded, the child
 * ends, and that settles the request.
 */
const SCENARIO_HOST = `
import * as scenario from './scenario.mjs';
process.on('message', async ({ id, body, text }) => {
  try {
    const { commands, captures = [], files = [], respond } = scenario;
    if (body !== undefined) {
      process.send({ id, reply: await respond(body, text) });
      return;
    }
    const specs = captures.map(({ name, re }) => {
      const { source, flags } = new RegExp(re);
      return { name, source, flags };
    });
    process.send({ id, commands, files, captures: specs, hasResponder: typeof respond === 'function' });
  } catch (error) {
    process.send({ id, error: String(error?.message ?? error) });
  }
});
`;
