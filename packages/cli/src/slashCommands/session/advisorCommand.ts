/*
 * Has a forked agent review the conversation and turns its structured answer into Markdown.
 * `advisor` passes the trimmed arguments as the focus to `askAdvisor`, which prepares the
 * conversation, admits the focus, sees to the sign-in and runs the agent, before
 * `formatAdvisorReview` checks the answer. `SECTIONS` ties the parts together: the schema for the
 * model, the check for completeness and the headings all come from it, so a section is added or
 * moved there alone.
 */
import { runForkedAgent } from '@tarn-code/core/agents/fork/runForkedAgent';
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
import { buildBtwCacheSafeParams } from '@tarn-code/core/engine/speculation/sideQuestion';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction, CommandContext } from '../model/slashCommand.ts';
import { ensureSignedIn } from '../shared/ensureSignedIn.ts';

/** Has the work so far judged, by another model if the user likes. */
export const advisor: CommandAction = async (context, args) => {
  // The stand-by signal is never aborted, so the checks below need no case for a caller without
  // one.
  const { ui, executionMode, abortSignal: signal = new AbortController().signal } = context;
  try {
    const { text, model } = await askAdvisor(context, args.trim(), signal);
    // An answer that arrives after the cancelling is dropped. On screen it becomes an item of its
    // own that names the model, elsewhere a plain message.
    if (signal.aborted) return undefined;
    if (executionMode !== 'interactive') return inform(text);
    ui.addItem({ type: 'advisor', text, model }, Date.now());
    return undefined;
  } catch (error) {
    // Cancelling can also surface as an error from the agent, and is not reported as a failure.
    return signal.aborted ? undefined : failWith(getErrorMessage(error));
  }
};

export interface AdvisorAnswer {
  /** Markdown. */
  text: string;
  /** The one that has answered. */
  model: string;
}

export async function askAdvisor(
  { services: { config } }: Pick<CommandContext, 'services'>,
  focus: string,
  signal: AbortSignal,
): Promise<AdvisorAnswer> {
  if (!config) throw new Error(t('Config not loaded.'));
  const cacheSafeParams = buildBtwCacheSafeParams(config);
  if (!cacheSafeParams) throw new Error(t('No conversation context available for /advisor'));
  // An empty focus skips the admission and stays an empty string, for which the prompt leaves out
  // its last paragraph.
  const admitted = focus && (await admitText(focus, config, signal));
  await ensureSignedIn(config);
  const ownModel = config.getAdvisorModel()?.trim();
  const { jsonResult, model } = await runForkedAgent({
    name: 'advisor',
    config,
    cacheSafeParams,
    userMessage: buildAdvisorPrompt(admitted),
    jsonSchema: REVIEW_SCHEMA,
    ...(ownModel && { model: ownModel }),
    // The model that is to be judged might answer in place of the judge.
    disableModelFallbacks: true,
    abortSignal: signal,
  });
  // The model is taken from the run, because `ownModel` may be unset.
  return { text: formatAdvisorReview(jsonResult), model };
}

/** Fails for anything but a complete review. */
export function formatAdvisorReview(review: unknown): string {
  // The equal count and the check of each key together allow exactly the known sections. Four good
  // ones with a fifth key beside them make 5 against 4, so `text` is undefined and the first
  // section already throws.
  const isComplete = isRecord(review) && Object.keys(review).length === SECTIONS.length;
  const paragraphs = SECTIONS.flatMap(({ key, heading }) => {
    const text = isComplete ? review[key] : undefined;
    if (typeof text !== 'string' || !text.trim()) {
      throw new Error(t('Advisor returned invalid structured output.'));
    }
    return [`## ${heading}`, text.trim()];
  });
  return paragraphs.join('\n\n');
}

/** The model reads what belongs into each. */
const SECTIONS = [
  {
    key: 'verdict',
    heading: 'Verdict',
    description:
      'Is the work on the right track? One to three sentences, the most important first.',
  },
  {
    key: 'risks',
    heading: 'Risks',
    description:
      'What is wrong or may go wrong, the worst first, each with the evidence: the file, command or message that shows it.',
  },
  {
    key: 'missingEvidence',
    heading: 'Missing evidence',
    description:
      'What was claimed or assumed and never checked, and how to check it. Say so if all was checked.',
  },
  {
    key: 'recommendation',
    heading: 'Recommendation',
    description: 'What to do next, in concrete steps.',
  },
] as const;

/**
 * Built when the module loads, so it has to stand below `SECTIONS`. `formatAdvisorReview` may
 * stand above, as it reads them only when called.
 */
const REVIEW_SCHEMA = {
  type: 'object',
  properties: Object.fromEntries(
    SECTIONS.map(({ key, description }) => [key, { type: 'string', description }]),
  ),
  required: SECTIONS.map(({ key }) => key),
  additionalProperties: false,
};

function buildAdvisorPrompt(focus: string): string {
  const subject = focus ? `\n\nThe user wants to know above all about this: ${focus}` : '';
  return `Step back from the work and give the user an independent second opinion on it. You are now a reviewer: what the assistant has said above is a claim and no proof, also where you would have said the same. Disagree where you must, and say it plainly. Base each point on what the conversation shows, and invent no faults to have some. Do not go on with the work and call no tools.
Each field is Markdown without headings, in the user's language.${subject}`;
}
