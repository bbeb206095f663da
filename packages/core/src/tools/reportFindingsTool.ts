/*
 * Takes a list of findings from the model, sorts it, and returns it twice: as structured data for
 * the display and as numbered lines for the model. The tool object outlives its calls and keeps
 * the identity sets of earlier reports. Each invocation works on that same array, which is how it
 * recognises a report given again. Whether the run has a screen is settled once in the constructor
 * and changes only what the model is told to do with the list.
 */
import {
  type InteractionModeSource,
  resolveInteractionMode,
} from '../engine/prompts/interactionMode.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from './base/toolBase.ts';
import { ToolNames } from './base/toolNames.ts';
import { Kind, type ToolResult } from './base/toolTypes.ts';
import {
  FINDING_BASELINES,
  FINDING_CONFIDENCES,
  FINDING_DIRECTIONS,
  FINDING_OUTCOMES,
  FINDING_SEVERITIES,
  FINDING_SOURCES,
  type GivenFinding,
  normalizeFinding,
  REPORT_FINDINGS_FILE_MAX,
  REPORT_FINDINGS_LEVELS,
  REPORT_FINDINGS_MAX,
  reportIdentity,
  SHORT_SUMMARY_MAX,
  sortReportedFindings,
} from './findings.ts';

export interface ReportFindingsParams {
  findings: GivenFinding[];
  level?: (typeof REPORT_FINDINGS_LEVELS)[number];
}

const DESCRIPTION = `Hands over what you have found in code, as a list that the user sees sorted by weight. Use it at the end of a review or of a search for faults, and don't repeat the list in your answer. At most ${REPORT_FINDINGS_MAX} findings in one report: leave out what hardly matters.

Give each finding an id of your own. When you report the same findings again, with their outcomes for example, the new list takes the place of the old one.`;

/**
 * Spreading an undefined maxLength adds no key, so a text without a limit gets a schema without
 * that entry.
 */
const text = (description: string, maxLength?: number) => ({
  type: 'string',
  minLength: 1,
  ...(maxLength && { maxLength }),
  description,
});
const choice = (values: readonly string[], description: string) => ({
  type: 'string',
  enum: values,
  description,
});

const SCHEMA = {
  type: 'object',
  properties: {
    findings: {
      type: 'array',
      items: {
        type: 'object',
        properties: {
          id: { type: 'string', description: 'A short name that stays the same in later reports.' },
          severity: choice(FINDING_SEVERITIES, 'Critical: must be mended before it is used.'),
          confidence: choice(FINDING_CONFIDENCES, 'Whether you have seen it happen or proved it.'),
          source: choice(FINDING_SOURCES, 'How it was found.'),
          file: text('The path of the file, from the project folder.', REPORT_FINDINGS_FILE_MAX),
          line: { type: 'integer', minimum: 1, description: 'Where it begins.' },
          summary: text('What is wrong, in one or two sentences.'),
          shortSummary: {
            type: 'string',
            description: `The same in at most ${SHORT_SUMMARY_MAX} characters.`,
          },
          failureScenario: text('Input or state, and what goes wrong then.'),
          category: { type: 'string', description: 'Such as security or performance.' },
          direction: choice(FINDING_DIRECTIONS, 'For a check: what it lets through, or refuses.'),
          baseline: choice(FINDING_BASELINES, 'Whether it worked before, or is new.'),
          outcome: choice(FINDING_OUTCOMES, 'What has become of it.'),
          outcomeNote: { type: 'string', description: 'Why, when that needs a word.' },
        },
        required: ['severity', 'file', 'summary', 'failureScenario'],
        additionalProperties: false,
      },
    },
    level: choice(
      REPORT_FINDINGS_LEVELS,
      'How thoroughly you have looked, so that the user knows what a short list is worth.',
    ),
  },
  required: ['findings'],
  additionalProperties: false,
};

export class ReportFindingsTool extends BaseDeclarativeTool<ReportFindingsParams> {
  /**
   * Handed to the invocations by reference: what one of them pushes, the next one finds. A copy in
   * createInvocation would make every report look new.
   */
  private readonly earlier: Array<ReadonlySet<string>> = [];
  private readonly isSeen: boolean;

  /** A run without a screen prints nothing but the model's answer. */
  constructor(config: InteractionModeSource) {
    super({
      name: ToolNames.REPORT_FINDINGS,
      description: DESCRIPTION,
      kind: Kind.Think,
      schema: SCHEMA,
      isOutputMarkdown: false,
    });
    this.isSeen = resolveInteractionMode(config) !== 'headless';
  }

  /**
   * The schema sets no limit on the number of findings, so it is enforced here, with a message
   * that tells the model both numbers. A report with exactly the maximum passes.
   */
  protected override validateToolParamValues({ findings }: ReportFindingsParams): string | null {
    if (findings.length <= REPORT_FINDINGS_MAX) return null;
    return `A report holds at most ${REPORT_FINDINGS_MAX} findings, and this one has ${findings.length}.`;
  }

  protected createInvocation(params: ReportFindingsParams): ReportFindingsInvocation {
    return new ReportFindingsInvocation(params, this.earlier, this.isSeen);
  }
}

class ReportFindingsInvocation extends BaseToolInvocation<ReportFindingsParams> {
  private readonly earlier: Array<ReadonlySet<string>>;
  private readonly isSeen: boolean;

  constructor(params: ReportFindingsParams, earlier: Array<ReadonlySet<string>>, isSeen: boolean) {
    super(params);
    this.earlier = earlier;
    this.isSeen = isSeen;
  }

  getDescription(): string {
    const { findings, level } = this.params;
    const count = findings.length === 1 ? '1 finding' : `${findings.length} findings`;
    return level ? `${count}, looked for with ${level} effort` : count;
  }

  async execute(): Promise<ToolResult> {
    // Normalized before anything else, because the lines below print shortSummary, which the
    // schema does not require from the model.
    const findings = sortReportedFindings(this.params.findings.map(normalizeFinding));
    // An empty list is a valid report. It returns before the identity is worked out, so it neither
    // replaces an earlier report nor is remembered as one.
    if (findings.length === 0) {
      const llmContent = this.isSeen
        ? 'The user sees that nothing was found.'
        : 'Say in your answer that nothing was found.';
      return { llmContent, returnDisplay: 'No findings' };
    }
    // There may be no identity. Such a report counts as new each time and is not remembered.
    const identity = reportIdentity(findings);
    // Order plays no part, only the members do. After a report with the set {a, b}, one with {b,
    // a} is a renewal, while {a, b, c} is new and gets an entry of its own.
    const isRenewed = identity && this.earlier.some(ids => isSameSet(ids, identity));
    // Only new sets are added, so reporting the same findings again does not make the array grow.
    if (identity && !isRenewed) this.earlier.push(identity);
    const list = findings.map(({ severity, file, line, shortSummary }, index) => {
      const place = line === undefined ? file : `${file}:${line}`;
      return `${index + 1}. [${severity}] ${place} ${shortSummary}`;
    });
    const place = isRenewed ? ' in place of the earlier one' : '';
    // The model must know whether its list reached anybody. Without a screen the answer is the
    // only way to the user, so the usual advice not to repeat the list is turned round.
    const intro = this.isSeen
      ? `The user sees this list${place}:`
      : 'The user sees nothing but your answer in this run. So put the findings into it, in this order, each with what goes wrong:';
    return {
      llmContent: [intro, ...list].join('\n'),
      returnDisplay: { type: 'findings', findings },
    };
  }
}

function isSameSet(one: ReadonlySet<string>, other: ReadonlySet<string>): boolean {
  // With equal sizes one direction is enough, since a set holds no duplicates. The size check is
  // needed: {a} lies wholly within {a, b}, yet is another report.
  return one.size === other.size && [...one].every(id => other.has(id));
}
