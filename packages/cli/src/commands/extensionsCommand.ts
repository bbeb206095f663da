/*
 * Declares the `extensions` command for yargs, with its subcommands and the two groups for
 * settings and sources. Yargs parses the line and calls a handler, which imports the module that
 * does the work, turns the untyped arguments into plain values and passes them on. The modules
 * catch their own errors, so the handlers hold no error handling. The small helpers at the end
 * keep the shared options the same wherever they are used.
 */
import type { Argv, CommandModule } from 'yargs';

export const extensionsCommand: CommandModule = {
  command: 'extensions',
  describe: 'Manage Tarn Code extensions.',
  // Asynchronous because the template names come from a folder on disk and must be known before
  // `new` can declare its choices. For that reason newCommand.ts is loaded whichever subcommand is
  // run.
  builder: async parser => {
    const { getBoilerplateChoices } = await import('./extensions/newCommand.ts');
    const templates = await getBoilerplateChoices();
    return parser
      .command({
        command: 'install <source>',
        describe:
          'Install from a repository, an archive, an npm package, a marketplace or a folder',
        // The option is added to the parser that declareConsent returns, so the command ends up
        // with both --consent and --ref.
        builder: command =>
          declareConsent(command).option('ref', {
            type: 'string',
            description: 'The branch, tag or commit to take',
          }),
        // The work is imported only when this subcommand runs, so that asking for help or running
        // another one does not load it. The other handlers do the same.
        handler: async args => {
          const { installExtension } = await import('./extensions/installCommand.ts');
          // Stays undefined without --ref. A plain String() would turn that into the text
          // `undefined` and ask for a ref of that name.
          const ref = readOptional(args, 'ref');
          await installExtension({ source: String(args['source']), ref, ...readConsent(args) });
        },
      })
      .command({
        command: 'uninstall <name>',
        describe: 'Remove an extension with everything that it has brought',
        // `<name>` in angle brackets is required, so yargs refuses the line without it and
        // String() meets a real value here.
        handler: async args => {
          const { uninstallExtension } = await import('./extensions/uninstallCommand.ts');
          await uninstallExtension(String(args['name']));
        },
      })
      .command({
        command: ['list', 'ls'],
        describe: 'List the installed extensions and what they bring',
        builder: command =>
          command.option('json', {
            type: 'boolean',
            default: false,
            description: 'Print JSON, for programs',
          }),
        // Comparing with true gives listExtensions a real boolean, although the arguments are
        // typed as unknown.
        handler: async args => {
          const { listExtensions } = await import('./extensions/listCommand.ts');
          await listExtensions(args['json'] === true);
        },
      })
      .command({
        command: 'update [name]',
        describe: 'Bring an extension, or all of them, to the newest version',
        builder: command =>
          declareConsent(command).option('all', {
            type: 'boolean',
            default: false,
            description: 'Update all extensions',
          }),
        // Both the name and --all may be missing as far as yargs knows. updateExtensions checks
        // for that and reports it.
        handler: async args => {
          const { updateExtensions } = await import('./extensions/updateCommand.ts');
          const name = readOptional(args, 'name');
          await updateExtensions({ name, all: args['all'] === true, ...readConsent(args) });
        },
      })
      .command({
        command: 'disable <name>',
        describe: 'Switch an extension off',
        builder: declareScope,
        // Disable and enable live in one module. The scope is passed on unchecked, since
        // resolveExtensionCommandScope judges it there.
        handler: async args => {
          const { disableExtension } = await import('./extensions/enableCommand.ts');
          await disableExtension(String(args['name']), readOptional(args, 'scope'));
        },
      })
      .command({
        command: 'enable <name>',
        describe: 'Switch an extension on',
        builder: declareScope,
        handler: async args => {
          const { enableExtension } = await import('./extensions/enableCommand.ts');
          await enableExtension(String(args['name']), readOptional(args, 'scope'));
        },
      })
      .command({
        command: 'link <path>',
        describe: 'Use an extension from the folder in which you are writing it',
        builder: declareConsent,
        // linkExtension takes the consent as a plain boolean, so it is picked out here instead of
        // being spread.
        handler: async args => {
          const { linkExtension } = await import('./extensions/installCommand.ts');
          await linkExtension(String(args['path']), readConsent(args).consent);
        },
      })
      .command({
        command: 'new <path> [template]',
        describe: 'Begin a new extension',
        // With these choices yargs refuses an unknown template before createExtension joins the
        // name to a path. The template may still be left out, which gives a bare manifest.
        builder: command => command.positional('template', { choices: templates }),
        handler: async args => {
          const { createExtension } = await import('./extensions/newCommand.ts');
          await createExtension(String(args['path']), readOptional(args, 'template'));
        },
      })
      .command(settingsGroup)
      .command(sourcesGroup)
      .demandCommand(1, 'You need at least one command before continuing.');
  },
  // Does nothing, because demandCommand above refuses a line without a subcommand. The two groups
  // below are built the same way.
  handler: () => {},
};

/**
 * Declared below its use, which works because the builder reads it only when yargs calls it, after
 * the module has been evaluated.
 */
const settingsGroup: CommandModule = {
  command: 'settings',
  describe: 'Show and change what an extension has asked you for',
  builder: parser =>
    parser
      .command({
        command: 'list <name>',
        describe: 'List the settings of an extension',
        handler: async args => {
          const { listSettings } = await import('./extensions/settingsCommand.ts');
          await listSettings(String(args['name']));
        },
      })
      .command({
        command: 'set <name> <setting>',
        describe: 'Give a setting another value, which is asked for',
        // These choices are in lower case and have a default, unlike the scope of enable and
        // disable, so setSetting always gets one of two words.
        builder: command =>
          command.option('scope', {
            choices: ['user', 'workspace'],
            default: 'user',
            description: 'For all folders, or for the current one alone',
          }),
        handler: async args => {
          const { setSetting } = await import('./extensions/settingsCommand.ts');
          // Narrows the untyped argument to the two words that setSetting accepts. Anything but
          // `workspace` counts as `user`.
          const scope = args['scope'] === 'workspace' ? 'workspace' : 'user';
          await setSetting(String(args['name']), String(args['setting']), scope);
        },
      })
      .demandCommand(1),
  handler: () => {},
};

const sourcesGroup: CommandModule = {
  command: 'sources',
  describe: 'Manage the marketplaces that offer extensions',
  builder: parser =>
    parser
      .command({
        command: 'add <source>',
        describe: 'Add a marketplace: a repository, an address or a folder',
        // The source is passed on as typed. addSource finds the name, which is then the one to use
        // with `remove` and `update`.
        handler: async args => {
          const { addMarketplace } = await import('./extensions/sourcesCommand.ts');
          await addMarketplace(String(args['source']));
        },
      })
      .command({
        command: 'remove <name>',
        describe: 'Remove a marketplace; what you have installed from it stays',
        handler: async args => {
          const { removeMarketplace } = await import('./extensions/sourcesCommand.ts');
          await removeMarketplace(String(args['name']));
        },
      })
      .command({
        command: ['list', 'ls'],
        describe: 'List the marketplaces',
        // Takes no arguments. This `ls` belongs to the group and does not clash with the one of
        // the extensions themselves.
        handler: async () => {
          const { listMarketplaces } = await import('./extensions/sourcesCommand.ts');
          await listMarketplaces();
        },
      })
      .command({
        command: 'update <name>',
        describe: 'Read the list of a marketplace again',
        handler: async args => {
          const { updateMarketplace } = await import('./extensions/sourcesCommand.ts');
          await updateMarketplace(String(args['name']));
        },
      })
      .demandCommand(1),
  handler: () => {},
};

/**
 * The values are unknown on purpose of typing: each handler has to convert or compare a value
 * before it can pass it on.
 */
type Arguments = Readonly<Record<string, unknown>>;

function declareConsent(parser: Argv): Argv {
  return parser.option('consent', {
    type: 'boolean',
    default: false,
    description: 'Agree in advance that the code of the extension runs with your rights',
  });
}

/**
 * Has neither choices nor a default. Either case is accepted later, so `workspace` works as well,
 * and a missing scope stays undefined, which enableExtension needs for its wording.
 */
function declareScope(parser: Argv): Argv {
  return parser.option('scope', {
    type: 'string',
    description: 'User for all folders, Workspace for the current one',
  });
}

/**
 * Consent counts only when it is exactly true; a missing value is a no. The result is an object so
 * that it can be spread into the arguments of install and update.
 */
function readConsent(args: Arguments): { consent: boolean } {
  return { consent: args['consent'] === true };
}

/**
 * Keeps a missing value apart from a given one. A value that was parsed as the number 12 comes
 * back as the text `12`.
 */
function readOptional(args: Arguments, name: string): string | undefined {
  return args[name] === undefined ? undefined : String(args[name]);
}
