/**
 * `tarn review <step>`: one short process for each step of a review. The model of a session calls them
 * one by one, and they hand their results on in files beside the plan.
 */
import { dirname } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { describeChildFailure } from '@tarn-code/core/utils/process/childFailure';
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import type { CommandModule } from 'yargs';
import { ArgumentError } from './lib/stepArguments.ts';

/** For calls that don't begin with the command. Each step reads its options itself. */
export const reviewCommand: CommandModule = {
  command: 'review',
  describe: 'Run a single step of a code review, as /review does',
  // yargs must neither reject options it doesn't know nor answer --help itself, because the steps
  // have options of their own and runReviewStep handles --help.
  builder: parser => parser.strict(false).help(false),
  // Takes the raw words behind the first 'review' instead of what yargs has parsed: tarn review
  // run 7 --comment hands on run, 7 and --comment as they were typed.
  handler: () => runReviewStep(process.argv.slice(process.argv.indexOf('review') + 1)),
};

/** What a step gives is printed: a text as it is, anything else as JSON on one line. */
type Step = (stepArguments: string[]) => unknown;

/**
 * One row serves three uses: runReviewStep finds the step by its exact name, showUsage prints
 * usage and description, and load fetches the function. The names consist of lower-case letters
 * and hyphens, which is also all that describeProgress in runReview.ts recognises when it reports
 * a running step.
 */
interface StepRow {
  name: string;
  usage: string;
  description: string;
  /** Nothing of a step is loaded before it is called. */
  load: () => Promise<Step>;
}

/** In the order in which a review takes them. */
const STEPS: readonly StepRow[] = [
  {
    name: 'parse-args',
    usage: '[<arguments> | --stdin] [--out <file>]',
    description: 'Read what was typed behind /review',
    // Gives the step's function uncalled, since runReviewStep has to call it within
    // runInSessionStore. The parentheses around the awaited import are needed: without them the
    // member would be read from the promise.
    load: async () => (await import('./parseArgs.ts')).runParseArgs,
  },
  {
    name: 'fetch-pr',
    usage:
      '<number or address> [--repo <owner/repo>] [--host <host>] [--since <commit>] [--resume]',
    description: 'Fetch a pull request into a worktree, with its diff and plan',
    load: async () => (await import('./capture/fetchPr.ts')).runFetchPr,
  },
  {
    name: 'capture-local',
    usage: '[<path>] [--resume]',
    description: 'Capture what has changed here since the last commit',
    load: async () => (await import('./capture/captureLocal.ts')).runCaptureLocal,
  },
  {
    name: 'plan-diff',
    usage: '<file>',
    description: 'Plan the review of a diff that lies in a file',
    load: async () => (await import('./capture/planDiff.ts')).runPlanDiff,
  },
  {
    name: 'fetch-diff',
    usage: '(--plan <file> | <number> --repo <owner/repo>) --out <file> [--host <host>]',
    description: 'Write the diff of a pull request as the platform has it',
    load: async () => (await import('./capture/fetchDiff.ts')).runFetchDiff,
  },
  {
    name: 'issue-context',
    usage: '(--plan <file> | <number> --repo <owner/repo> --out <file>) [--issue <ref>]…',
    description: 'Collect the issues that a pull request closes',
    load: async () => (await import('./context/issueContext.ts')).runIssueContext,
  },
  {
    name: 'load-rules',
    usage: '(--plan <file> | <base ref> --out <file>)',
    description: "Collect the project's own rules for reviews",
    load: async () => (await import('./context/loadRules.ts')).runLoadRules,
  },
  {
    name: 'comment-status',
    usage: '(--plan <file> | <number> <owner/repo> --out <file>) [--host <host>]',
    description: 'Tell which earlier remarks still stand',
    load: async () => (await import('./context/commentStatus.ts')).runCommentStatusStep,
  },
  {
    name: 'comment-body',
    usage: '<id> --kind <kind> --repo <owner/repo> [--pr <number>] [--out <file>]',
    description: 'Print one remark in full',
    load: async () => (await import('./context/commentBody.ts')).runCommentBody,
  },
  {
    name: 'repo-context',
    usage: '--plan <file>',
    description: 'Add what the repository says about the places that the change touches',
    load: async () => (await import('./context/repoContext.ts')).runRepoContext,
  },
  {
    name: 'emit-workflow',
    usage: '--plan <file>',
    description: 'Write the script that starts all reviewers of a small change',
    load: async () => (await import('./agents/emitWorkflow.ts')).runEmitWorkflow,
  },
  {
    name: 'agent-prompt',
    usage: '--plan <file> [--next | --role audit --round <n> | --role verify [<finding>]…]',
    description: 'Tell which reviewers to start now, and how',
    load: async () => (await import('./agents/agentPrompt.ts')).runAgentPrompt,
  },
  {
    name: 'check-coverage',
    usage: '--plan <file> [--out <file>]',
    description: 'Compare what reviewers were given with what they have read',
    load: async () => (await import('./findings/checkCoverage.ts')).runCheckCoverage,
  },
  {
    name: 'cost-ledger',
    usage: '--plan <file> [--out <file>]',
    description: 'Tell what the review has cost',
    load: async () => (await import('./agents/costLedger.ts')).runCostLedger,
  },
  {
    name: 'script-lint',
    usage: '--plan <file> [--out <file>]',
    description: 'Run the usual linters over changed scripts, Dockerfiles and workflows',
    load: async () => (await import('./checks/scriptLint.ts')).runScriptLint,
  },
  {
    name: 'build-test',
    usage: '--plan <file> [--build-only] [--resume] [--out <file>]',
    description: 'Install, build and test what the change can affect',
    // runReview.ts repeats the names build-test, test-delta, test-efficacy and ab-drive in
    // FOREIGN_STEPS to permit them in a run without a screen. A name changed here alone would
    // leave the rule there matching no step.
    load: async () => (await import('./checks/buildTest.ts')).runBuildTestStep,
  },
  {
    name: 'test-delta',
    usage: '--plan <file> [--out <file>]',
    description: 'Tell which failing tests fail without the change, too',
    load: async () => (await import('./checks/baseComparison.ts')).runTestDelta,
  },
  {
    name: 'test-plan',
    usage: '--plan <file> [--out <file>]',
    description: 'Check what the description claims about files and tests',
    load: async () => (await import('./checks/describedTests.ts')).runTestPlan,
  },
  {
    name: 'test-efficacy',
    usage: '--plan <file> [--out <file>]',
    description: 'Take parts of the change back, to see whether its tests notice',
    load: async () => (await import('./checks/efficacy.ts')).runTestEfficacy,
  },
  {
    name: 'scratch-tree',
    usage: '<name> --plan <file> [--remove]',
    description: 'Make a copy of the reviewed tree in which something can be tried',
    load: async () => (await import('./trees/scratchTrees.ts')).runScratchTree,
  },
  {
    name: 'hunks',
    usage: '--plan <file> [<hunk> [--reverse <name of a scratch tree>]]',
    description: 'List the hunks of the change, print one, or take it back',
    load: async () => (await import('./diff/hunks.ts')).runHunks,
  },
  {
    name: 'ab-drive',
    usage: '--plan <file> --scenario (<file> | -) [--out <file>]',
    description: 'Run the same commands before and after the change, and compare',
    load: async () => (await import('./checks/abDrive.ts')).runAbDrive,
  },
  {
    name: 'findings',
    usage: '--plan <file> --in (<file> | -)',
    description: 'Find the lines of the findings, and leave out what is known or refuted',
    load: async () => (await import('./findings/findingsStep.ts')).runFindings,
  },
  {
    name: 'publish-assets',
    usage: '--plan <file> <picture>…',
    description: 'Publish pictures that the review shows, in TARN_REVIEW_ASSETS_REPO',
    load: async () => (await import('./posting/publishAssets.ts')).runPublishAssets,
  },
  {
    name: 'compose-review',
    usage: '--plan <file>',
    description: 'Show the review as it would be posted',
    // Its module also exports COMPOSED_FILE, from which runReview.ts builds the pattern that finds
    // the finished review after a session.
    load: async () => (await import('./posting/composeStep.ts')).runComposeReview,
  },
  {
    name: 'submit',
    usage: '[--authorized] --plan <file>',
    description: 'Post the review, once',
    load: async () => (await import('./posting/submit.ts')).runSubmit,
  },
  {
    name: 'audit-writes',
    usage: '--plan <file>',
    description: 'List remarks under your account that no step has posted',
    load: async () => (await import('./posting/bypassAudit.ts')).runAuditWrites,
  },
  {
    name: 'cleanup',
    usage: '--plan <file>',
    description: 'Remove the worktree, its branch and the trees beside it',
    load: async () => (await import('./trees/cleanup.ts')).runCleanup,
  },
  {
    name: 'run',
    usage: '[<number, address or path>] [--effort <level>] [--comment] [--resume]',
    description: 'Do a whole review without a screen',
    // This step starts a new session, which in turn calls other steps of this table as processes
    // of their own. Its result is an object, so the caller gets one line of JSON.
    load: async () => (await import('./runReview.ts')).runReview,
  },
];

/** Sets the exit status: 2 for wrong arguments, 1 for any other failure. */
export async function runReviewStep(argv: readonly string[]): Promise<void> {
  // With no words at all name is undefined, no row is found, and showUsage prints the full list.
  const [name, ...stepArguments] = argv;
  const step = STEPS.find(row => row.name === name);
  // Comes before load, so help needs no import. The option counts anywhere behind the name: submit
  // --plan x --help shows the usage and posts nothing.
  if (!step || stepArguments.includes('--help')) return showUsage(name, step);
  try {
    // Loading is inside the try, so a failing import is reported and sets the status like a
    // failure of the step itself.
    const run = await step.load();
    // The await takes a plain value as well as a promise, so a step may be synchronous or not.
    // Without it a rejected promise would slip past the catch.
    const result = await runInSessionStore(() => run(stepArguments));
    if (result === undefined) return;
    // JSON.stringify escapes line breaks within strings, so an object stays on one line however
    // long its texts are.
    writeStdoutLine(typeof result === 'string' ? result : JSON.stringify(result));
  } catch (error) {
    const message = sanitizeMultilineForDisplay(describeChildFailure(error));
    // Avoids a doubled name: from submit, 'submit: no plan' stays as it is, while 'no plan'
    // becomes 'submit: no plan'.
    writeStderrLine(message.startsWith(`${step.name}:`) ? message : `${step.name}: ${message}`);
    // Setting exitCode instead of calling process.exit lets pending output be written before Node
    // ends by itself. A step has to throw ArgumentError to get 2; an ordinary Error about an
    // option gives 1.
    process.exitCode = error instanceof ArgumentError ? 2 : 1;
  }
}

/**
 * Serves help that was asked for and a wrong name alike. A known step narrows the list to its own
 * row.
 */
function showUsage(name: string | undefined, step: StepRow | undefined): void {
  const rows = step ? [step] : STEPS;
  const lines = rows.map(row => `  ${row.name} ${row.usage}\n      ${row.description}`);
  const text = `tarn review <step>\n\n${lines.join('\n')}`;
  // Help and a bare call go to stdout and leave the status alone. An unknown name goes to stderr
  // with status 2, so a script does not take a typing error for success.
  if (step || name === undefined || name === '--help' || name === '-h') {
    writeStdoutLine(text);
  } else {
    writeStderrLine(`There is no step ${JSON.stringify(name)}.\n\n${text}`);
    process.exitCode = 2;
  }
}

/** The settings may have moved the per-user store, and the session says where it is. */
function runInSessionStore(run: () => unknown): unknown {
  // A value of blanks counts as not set, and the step then runs without a change of store.
  const projectFolder = process.env['TARN_CODE_PROJECT_DIR']?.trim();
  if (!projectFolder) return run();
  // Goes up two levels: /store/projects/app gives /store. The step has to run inside this call,
  // because code such as readTypedArguments asks Storage for the runtime folder while it runs.
  return Storage.runWithResolvedRuntimeBaseDir(dirname(dirname(projectFolder)), run);
}
