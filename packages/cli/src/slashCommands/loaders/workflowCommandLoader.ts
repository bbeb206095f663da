import type { Config } from '@tarn-code/core/config/config';
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { WorkflowMeta } from '@tarn-code/core/workflows/metaLiteral';
import { extractAndStripMeta } from '@tarn-code/core/workflows/scriptCompiler';
import { listSavedWorkflows, type SavedWorkflow } from '@tarn-code/core/workflows/scriptFiles';
import type { SlashCommand } from '../model/slashCommand.ts';
import { ALL_MODES } from '../model/supportedModes.ts';
import type { CommandLoader } from '../registry/builtinCommands.ts';

/** Makes a command of each workflow that was saved. */
export class WorkflowCommandLoader implements CommandLoader {
  private readonly config: Config | undefined;

  constructor(config: Config | undefined) {
    this.config = config;
  }

  async loadCommands(): Promise<SlashCommand[]> {
    // That is never so in a folder without trust.
    if (!this.config?.isWorkflowsEnabled()) return [];
    return (await listSavedWorkflows(this.config)).map(createCommand);
  }
}

function createCommand({ name, scriptPath, source }: SavedWorkflow): SlashCommand {
  const { description, whenToUse } = readMeta(scriptPath) ?? {};
  return {
    name,
    kind: 'file',
    source,
    supportedModes: ALL_MODES,
    description: sanitizeLine(description ?? whenToUse ?? '') || scriptPath,
    argumentHint: '[args]',
    action: async ({ executionMode, services: { config }, abortSignal }, text) => {
      // The agents of the workflow read it.
      if (config && text) await admitText(text, config, abortSignal);
      return {
        type: 'tool',
        toolName: ToolNames.WORKFLOW,
        toolArgs: {
          scriptPath,
          ...(text && { args: parseJson(text) ?? text }),
          // A user goes on with something else; a script waits for the result.
          ...(executionMode === 'interactive' && { run_in_background: true }),
        },
      };
    },
  };
}

/** One that can't be read stays in the list, and says why when it is called. */
function readMeta(scriptPath: string): WorkflowMeta | null {
  try {
    return extractAndStripMeta(readRegularText(scriptPath)).meta;
  } catch {
    return null;
  }
}
