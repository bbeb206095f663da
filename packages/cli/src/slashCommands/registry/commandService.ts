import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { worksForChat } from '@tarn-code/core/sessions/worksForChat';
import { BundledSkillLoader, SkillCommandLoader } from '../loaders/skillCommandLoader.ts';
import type { CommandExecutionMode, SlashCommand } from '../model/slashCommand.ts';
import { getEffectiveSupportedModes } from '../model/supportedModes.ts';
import { BuiltinCommandLoader, type CommandLoader } from './builtinCommands.ts';
import { getCommandSourceGroup } from './commandSource.ts';

/** Everything that brings in commands. A new origin needs a line here and nothing else. */
function createLoaders(config: Config | undefined): CommandLoader[] {
  return [
    new BuiltinCommandLoader(),
    new SkillCommandLoader(config),
    new BundledSkillLoader(config),
    loadLater(async () => {
      const { FileCommandLoader } = await import('../loaders/fileCommandLoader.ts');
      return new FileCommandLoader(config);
    }),
    loadLater(async () => {
      const { WorkflowCommandLoader } = await import('../loaders/workflowCommandLoader.ts');
      return new WorkflowCommandLoader(config);
    }),
    loadLater(async () => {
      const { McpPromptLoader } = await import('../loaders/mcpPromptLoader.ts');
      return new McpPromptLoader(config);
    }),
  ];
}

/** The first screen needs the names of our own commands only. */
function loadLater(load: () => Promise<CommandLoader>): CommandLoader {
  return { loadCommands: async signal => (await load()).loadCommands(signal) };
}

/** The commands of one session. Ask for the list when it is needed: it changes. */
export class CommandService {
  private readonly loaders: readonly CommandLoader[];
  private commands: readonly SlashCommand[] = [];
  private latestReload: Promise<void> | undefined;

  private constructor(loaders: readonly CommandLoader[]) {
    this.loaders = loaders;
  }

  static async create(
    loaders: readonly CommandLoader[],
    signal?: AbortSignal,
  ): Promise<CommandService> {
    const service = new CommandService(loaders);
    await service.reload(signal);
    return service;
  }

  getCommands(): readonly SlashCommand[] {
    return this.commands;
  }

  /** For changes of extensions, skills, servers and the language. Gives a new list each time. */
  reload(signal: AbortSignal = new AbortController().signal): Promise<void> {
    const reload: Promise<void> = Promise.all(
      this.loaders.map(loader => loadSafely(loader, signal)),
    ).then(loaded => {
      // One that was started later knows more, even if it was faster. Its list is worth the wait.
      if (this.latestReload !== reload) return this.latestReload;
      this.commands = mergeCommands(loaded.flat());
    });
    this.latestReload = reload;
    return reload;
  }
}

const debugLogger = createDebugLogger('COMMANDS');

async function loadSafely(loader: CommandLoader, signal: AbortSignal): Promise<SlashCommand[]> {
  try {
    return await loader.loadCommands(signal);
  } catch (error) {
    debugLogger.error('Some commands could not be loaded:', error);
    return [];
  }
}

/** Who comes first keeps the name; a later one is offered as `source:name`. */
function mergeCommands(commands: readonly SlashCommand[]): readonly SlashCommand[] {
  const order = (command: SlashCommand) => getCommandSourceGroup(command).order;
  const taken = new Set<string>();
  return commands
    .toSorted((a, b) => order(a) - order(b))
    .map(command => {
      const name = findFreeName(command, taken);
      // Another command's name would win over an alternative one, and "/exit" must stay what it is.
      for (const each of [name, ...(command.altNames ?? [])]) taken.add(each);
      return name === command.name ? command : { ...command, name };
    });
}

function findFreeName(command: SlashCommand, taken: ReadonlySet<string>): string {
  if (!taken.has(command.name)) return command.name;
  const qualified = `${command.source ?? getCommandSourceGroup(command).key}:${command.name}`;
  let name = qualified;
  for (let count = 2; taken.has(name); count++) name = `${qualified}-${count}`;
  return name;
}

/** The service of a session. Without one yet, as while the interface starts, that of the program. */
export function getCommandService(
  config: Config | undefined,
  signal?: AbortSignal,
): Promise<CommandService> {
  const owner = config ?? NO_SESSION;
  let service = services.get(owner);
  if (!service) {
    service = CommandService.create(createLoaders(config), signal).finally(() => {
      // What was given up half-way is no list for the next one who asks.
      if (signal?.aborted) services.delete(owner);
    });
    services.set(owner, service);
    // Until the session has started it can't tell its skills.
    if (config && !config.isInitialized()) config.afterStart(() => void services.delete(config));
  }
  return service;
}

/** What has just been made for the first time need not be made again. */
export async function reloadCommands(config: Config | undefined): Promise<void> {
  const known = services.get(config ?? NO_SESSION);
  if (known) await (await known).reload();
  else await getCommandService(config);
}

const services = new WeakMap<object, Promise<CommandService>>();
const NO_SESSION = {};

/** The commands that a session offers in one mode. */
export async function getAvailableCommands(
  config: Config | undefined,
  signal: AbortSignal | undefined,
  mode: CommandExecutionMode,
): Promise<SlashCommand[]> {
  const service = await getCommandService(config, signal);
  return service
    .getCommands()
    .filter(
      command =>
        getEffectiveSupportedModes(command).includes(mode) && isOpenToSession(command, config),
    );
}

/** What people have written as skills and command files is made for everybody who may talk to the agent. */
export function isOpenToSession(command: SlashCommand, config: Config | undefined): boolean {
  return (
    command.kind !== 'built-in' || command.forChats === true || !config || !worksForChat(config)
  );
}
