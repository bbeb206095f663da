/** The way to a new agent, and what is asked on it. Both interfaces use this. */
import type { SubagentFields } from '@tarn-code/core/agents/definitions/definitionFile';
import type {
  SubagentConfig,
  WritableLevel,
} from '@tarn-code/core/agents/definitions/subagentConfig';
import { validateConfig } from '@tarn-code/core/agents/definitions/subagentValidator';
import { EXCLUDED_TOOLS_FOR_SUBAGENTS } from '@tarn-code/core/agents/runtime/toolSurface';
import type { Config } from '@tarn-code/core/config/config';
import { t } from '../../../i18n/translate.ts';

/**
 * The order here is the order of the numbers in the titles. Both parts need `as const`, or
 * `WizardStep` would widen to any string.
 */
export const WIZARD_STEPS = [
  ...(['location', 'method', 'describe', 'name', 'prompt', 'description'] as const),
  ...(['tools', 'color', 'final'] as const),
] as const;
export type WizardStep = (typeof WIZARD_STEPS)[number];

export interface AgentDraft extends SubagentFields {
  location: WritableLevel;
  method: 'model' | 'manual';
  /** What the user wants of the agent, for the model that writes it. */
  wish: string;
}

/**
 * With the method 'model', name, prompt and description are not asked for until the user picks
 * 'manual'.
 */
export const EMPTY_DRAFT: AgentDraft = {
  location: 'project',
  method: 'model',
  wish: '',
  name: '',
  description: '',
  systemPrompt: '',
  tools: [],
  color: 'auto',
};

/**
 * The method 'model' leaves six steps: location, method, describe, tools, color and final. With
 * 'manual', describe falls away and the other eight remain. A string that is no step counts as
 * needed.
 */
export function isStepNeeded(step: string, { method }: Pick<AgentDraft, 'method'>): boolean {
  if (step === 'describe') return method === 'model';
  return method === 'manual' || !['name', 'prompt', 'description'].includes(step);
}

export function getStepTitle(step: WizardStep, draft: AgentDraft): string {
  // Skipped steps get no number: tools is step 4 with 'model' and step 6 with 'manual'. A step
  // that is not needed would get 0, so ask for titles of needed ones.
  const steps = WIZARD_STEPS.filter(each => isStepNeeded(each, draft));
  const n = { n: String(steps.indexOf(step) + 1) };
  // The record type demands a title for each step, so one added to `WIZARD_STEPS` without a title
  // does not compile.
  const titles: Readonly<Record<WizardStep, string>> = {
    location: t('Step {{n}}: Choose Location', n),
    method: t('Step {{n}}: Choose Generation Method', n),
    describe: t('Step {{n}}: Describe Your Subagent', n),
    name: t('Step {{n}}: Enter Subagent Name', n),
    prompt: t('Step {{n}}: Enter System Prompt', n),
    description: t('Step {{n}}: Enter Description', n),
    tools: t('Step {{n}}: Select Tools', n),
    color: t('Step {{n}}: Choose Background Color', n),
    final: t('Step {{n}}: Confirm and Save', n),
  };
  return titles[step];
}

/** What a file holds of the draft: without tools and colour, the agent has all and none. */
export function toFields({ name, description, systemPrompt, tools, color }: AgentDraft) {
  // Spreading a false condition adds nothing, so the key is missing and not present as undefined.
  return {
    name,
    description,
    systemPrompt,
    ...(tools && tools.length > 0 && { tools }),
    ...(color && color !== 'auto' && { color }),
  };
}

/**
 * 'auto' stands for no colour of one's own: `toFields` leaves it out.
 */
export const AGENT_COLORS = ['auto', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan'];

export interface ToolChoice {
  name: string;
  description: string;
}

/**
 * Waits for `warmAll` before it reads the tools. Without a registry there are no choices.
 */
export async function listToolChoices(config: Config): Promise<ToolChoice[]> {
  const registry = config.getToolRegistry();
  await registry?.warmAll();
  // The filter needs the internal name, so it runs before `map` puts the display name in its
  // place. Names with the prefix `mcp__` are kept as they are. Of a description the first line is
  // enough.
  return (registry?.getAllTools() ?? [])
    .filter(({ name }) => !EXCLUDED_TOOLS_FOR_SUBAGENTS.has(name))
    .map(({ displayName, name, description }) => ({
      name: name.startsWith('mcp__') ? name : displayName,
      description: description.split('\n', 1)[0] ?? '',
    }));
}

export function describeAgent(agent: SubagentConfig): string {
  const { description, model, tools, disallowedTools, approvalMode, runConfig = {} } = agent;
  // The default `{}` above lets an agent without a `runConfig` be taken apart here.
  const { max_turns: turns, max_time_minutes: minutes } = runConfig;
  // An empty list of tools joins to an empty string, so `||` is needed for "All tools"; `??` would
  // keep the blank.
  const rows: Array<[string, string | number | undefined]> = [
    [t('Model'), model],
    [t('Tools'), tools?.join(', ') || t('All tools')],
    [t('Without'), disallowedTools?.join(', ')],
    [t('Approval mode'), approvalMode],
    [t('Turns'), turns],
    [t('Minutes'), minutes],
    [t('Skills'), agent.skills?.join(', ')],
    [t('Tool servers'), Object.keys(agent.mcpServers ?? {}).join(', ')],
    [t('File'), agent.filePath],
  ];
  // Drops the rows without a value, such as no model or an empty join of tool servers.
  const facts = rows.flatMap(([label, value]) => (value ? `${label}: ${value}` : []));
  const { warnings } = validateConfig(agent);
  return [description, facts.join('\n'), ...warnings.map(it => `⚠ ${it}`), agent.systemPrompt].join(
    '\n\n',
  );
}
