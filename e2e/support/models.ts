/*
 * Takes a list of commands as JSON, runs them one after the other on a single configuration, and
 * notes after each how the session then stands. `main` passes each command to `run`, which changes
 * the configuration or sends a short request through `ask`, and `describe` reads the state
 * afterwards. Because the configuration is shared, a command works on what the earlier ones left
 * behind, and their order matters. A failed command becomes an error in its report and does not
 * stop the rest.
 */
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import type { Config } from '@tarn-code/core/config/config';
import type { ContentGenerator } from '@tarn-code/core/engine/contentGenerator/contentGenerator';
import { createRuntimeContentGeneratorView } from '@tarn-code/core/engine/contentGenerator/runtimeContentGenerator';
import type { AuthType } from '@tarn-code/core/models/authType';
import type { ModelConfig } from '@tarn-code/core/models/modelRegistry';
import type { ReasoningEffort } from '@tarn-code/core/models/reasoning/reasoningEffort';
import {
  applyReasoningEffort,
  applyReasoningSelection,
} from '@tarn-code/core/models/reasoning/reasoningSelection';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/** What a test lets the session do. */
export type ModelCommand =
  | { do: 'signIn'; authType: AuthType }
  | { do: 'ask' }
  | { do: 'switch'; id: string; baseUrl?: string }
  | { do: 'set'; id: string }
  | { do: 'effort'; tier: ReasoningEffort }
  | { do: 'stopThinking' }
  /** The list of models changed in the settings. */
  | { do: 'reload'; models: ModelConfig[] }
  /** Asks another model from inside the session, as a subagent does. */
  | { do: 'askBeside'; id: string }
  | { do: 'together'; commands: ModelCommand[] };

/** What a command led to, and how the session stands afterwards. */
export interface ModelReport {
  result?: unknown;
  error?: string;
  model: string;
  effort?: ReasoningEffort;
  /**
   * An entry is the id alone, or the id, a space and the base URL where the model has one. So two
   * models with the same id can be told apart.
   */
  listed: string[];
}

/**
 * Runs commands on the models of a real session and prints one report for each. The settings are
 * those of the user's home folder.
 */
async function main(): Promise<void> {
  const commands: ModelCommand[] = JSON.parse(process.argv[2] ?? '[]');
  const config = await loadCliConfig(loadSettings(process.cwd()), {});
  const reports: ModelReport[] = [];
  for (const command of commands) {
    // Both outcomes are turned into an object here, so the loop goes on after a failure. A command
    // that gives `undefined` leaves neither `result` nor `error` in the printed JSON.
    const outcome = await run(config, command).then(
      result => ({ result }),
      error => ({ error: getErrorMessage(error) }),
    );
    reports.push({ ...outcome, ...describe(config) });
  }
  // The reports leave together as one array, so nothing is printed before the last command has
  // ended.
  process.stdout.write(JSON.stringify(reports));
}

async function run(config: Config, command: ModelCommand): Promise<unknown> {
  switch (command.do) {
    case 'signIn':
      return config.refreshAuth(command.authType, true);
    case 'ask':
      // Generator and model are read as soon as the command starts. Inside `together`, a later
      // command can no longer change what this one was given.
      return ask(config.getContentGenerator(), config.getModel());
    case 'switch':
      return config.switchModel('openai', command.id, { baseUrl: command.baseUrl });
    case 'set':
      return config.setModel(command.id);
    case 'effort':
      return applyReasoningEffort(config, command.tier);
    case 'stopThinking':
      return applyReasoningSelection(config, 'none');
    case 'reload':
      return config.reloadModelProvidersConfig({ openai: command.models });
    case 'askBeside': {
      const overrides = { authType: 'openai' } as const;
      // The request goes through the generator of this view, not through the one that the session
      // holds.
      const view = await createRuntimeContentGeneratorView(config, config, command.id, overrides);
      return ask(view.contentGenerator, command.id);
    }
    case 'together':
      // All commands are started in their order before any is awaited, and the results keep that
      // order. The first failure becomes the error of the whole group, while the others run on and
      // may still change the session during the next command.
      return Promise.all(command.commands.map(each => run(config, each)));
  }
}

async function ask(generator: ContentGenerator | undefined, model: string): Promise<string> {
  if (!generator) throw new Error('Nobody has signed in yet.');
  const stream = await generator.generateContentStream({ model, contents: 'Hello' }, 'test');
  let text = '';
  for await (const { candidates } of stream) {
    // Only the first candidate counts. Chunks without text add nothing, so "Hel", an empty chunk
    // and "lo" give "Hello".
    text += candidates?.[0]?.content?.parts?.map(part => part.text ?? '').join('') ?? '';
  }
  return text;
}

/**
 * Is called after failures too, so a report shows whether a failed switch has left the model as it
 * was.
 */
function describe(config: Config): Omit<ModelReport, 'result' | 'error'> {
  return {
    model: config.getModel(),
    effort: config.getReasoningEffort(),
    listed: config
      .getAvailableModels()
      .map(({ id, baseUrl }) => (baseUrl ? `${id} ${baseUrl}` : id)),
  };
}

await main();
