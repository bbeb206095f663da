/*
 * Registers the routes that list, install, switch, check and remove extensions, for the user, for
 * one workspace and for the primary workspace. A request to change extensions has its input
 * checked first; then the extensions controller gets an operation with a run function, and the
 * client gets status 202 with that operation, which it can look up later by its id. Within run,
 * fetching goes through prepare and changes of what is stored go through commit. The read
 * functions near the end return checked values or throw a RequestError, so bad input starts no
 * operation.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import type { ConsentItem } from '@tarn-code/core/extensions/install/consentItems';
import express, { type Request, type Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { RequestError } from '../../http/requestParsing.ts';
import type {
  ExtensionOperation,
  InteractionAnswer,
} from '../../services/extensions/extensionOperations.ts';
import { describeExtensionSkills } from '../../services/extensions/extensionSkillStates.ts';
import {
  createQuestions,
  type ExtensionsController,
  extensionsController,
  type OperationContext,
  type OperationRequest,
} from '../../services/extensions/extensionsController.ts';
import { onWorkspace, type WorkspaceCall } from '../onWorkspace.ts';

const CHANGES = { isStrict: true, needsTrust: true };
/** The extensions of the user: they have no workspace in their path. */
const ofUser = (path: string) => ({ primaryPath: path, forms: 'primary' as const });

export function registerWorkspaceExtensions(routes: ServeRoutes): void {
  const controller = () => extensionsController(routes.daemon);
  // The runtime and assertOpen come from the call alone; the type keeps a request from bringing
  // its own.
  const start = (call: WorkspaceCall, request: Omit<OperationRequest, 'runtime' | 'assertOpen'>) =>
    answerAccepted(call, controller().start({ ...toRequest(call), ...request }));

  onWorkspace(routes, 'get', '', ofUser('/extensions'), ({ runtime }) =>
    listExtensions(controller(), runtime),
  );
  onWorkspace(routes, 'get', '', ofUser('/extensions/operations/:operationId'), ({ params }) =>
    controller().operations.get(params['operationId'] ?? ''),
  );
  onWorkspace(routes, 'put', '', { ...CHANGES, ...ofUser('/extensions/activation') }, call => {
    // Read before the operation starts, so a bad list or state is answered at once with an error
    // and not through a failed operation.
    const [names, state] = [readNames(call), readState(call)];
    return start(call, {
      kind: 'set_default_activation_batch',
      change: state,
      run: async context => {
        // All names are looked up before the single write. If the third of three is not found, the
        // operation fails and the first two keep their state.
        const records = names.map(name => findByName(context, name));
        await setDefaultActivation(context, records, state);
        // The results carry the names as the client gave them, so "Foo" and "foo" each get an
        // entry although both find the same record.
        const results = names.map(name => ({ name, defaultActivation: state }));
        return { status: 'updated', results };
      },
    });
  });
  onWorkspace(
    routes,
    'put',
    '',
    { ...CHANGES, ...ofUser('/extensions/:extensionId/activation') },
    call => {
      const id = call.params['extensionId'] ?? '';
      const state = readState(call);
      return start(call, {
        kind: 'activation',
        name: id,
        change: state,
        run: async context => {
          // Looked up when the operation runs, in the extensions of its own manager. Until then
          // only the id is known, which is why it also serves as the name of the operation.
          const record = findById(context, id);
          await setDefaultActivation(context, [record], state);
          return { status: state, name: record.name };
        },
      });
    },
  );
  onWorkspace(routes, 'post', '', { ...CHANGES, ...ofUser('/extensions/check-updates') }, call =>
    start(call, {
      kind: 'check-updates',
      deadlineMs: UPDATE_CHECK_MS,
      run: async ({ manager, prepare }) => {
        const states: Record<string, string> = {};
        const { projectFolder } = manager;
        const { checkForAllExtensionUpdates } = await import(
          '@tarn-code/core/extensions/install/updateExtensions'
        );
        // The signal that prepare hands over goes on to the check, so a stop from outside can
        // reach its requests. The time allowed is 2 * 60,000 = 120,000 milliseconds.
        await prepare(signal =>
          checkForAllExtensionUpdates(
            manager.getLoadedExtensions(),
            (name, state) => {
              // A later state of the same extension replaces the earlier one, so the answer holds
              // the last state reported for a name.
              states[name] = state;
            },
            { projectFolder, signal },
          ),
        );
        return { status: 'checked', states };
      },
    }),
  );
  onWorkspace(routes, 'delete', '', { ...CHANGES, ...ofUser('/extensions/:extensionId') }, call => {
    const id = call.params['extensionId'] ?? '';
    return start(
      call,
      uninstall(id, context => findById(context, id)),
    );
  });

  // Of one workspace

  const qualified = { ...CHANGES, forms: 'qualified' as const };
  onWorkspace(
    routes,
    'get',
    '/extensions/:extensionId/state',
    { forms: 'qualified' },
    async ({ runtime, params, assertOpen }) => {
      // Checked on both sides of building the manager, because the call may end while that is
      // awaited.
      assertOpen();
      const manager = await controller().createExtensionManager(runtime);
      assertOpen();
      const extensionId = params['extensionId'] ?? '';
      const record = manager.getLoadedExtensions().find(({ id }) => id === extensionId);
      if (!record) throw new ExtensionNotFoundError(extensionId);
      const { workspaceId, workspaceCwd } = runtime;
      const skills = describeExtensionSkills(manager, record, runtime);
      return { v: 1, workspaceId, workspaceCwd, extensionId, name: record.name, skills };
    },
  );
  onWorkspace(routes, 'post', '/extensions/refresh', qualified, call =>
    start(call, {
      kind: 'refresh',
      change: 'refreshed',
      refreshes: 'one',
      // The run has no work of its own; what is wanted stands in the `refreshes` field of the
      // request.
      run: async () => ({ status: 'refreshed' }),
    }),
  );
  // Serves both activation routes of a workspace, which differ only in how they find the records:
  // by a list of names or by one id. The state is read at once, the records only when the
  // operation runs.
  const setHere = (call: WorkspaceCall, find: (context: OperationContext) => ExtensionRecord[]) => {
    const state = readState(call, 'inherit');
    // An `inherit` is announced as the change `enabled`, while the store and the results get the
    // state as it was asked for.
    return start(call, {
      kind: 'workspace_activation',
      change: state === 'disabled' ? 'disabled' : 'enabled',
      refreshes: 'one',
      run: async context => {
        const records = find(context);
        const { workspaceCwd } = call.runtime;
        await context.commit(async () => {
          await context.manager.store.setWorkspaceActivation(records, workspaceCwd, state);
          return { warnings: [] };
        });
        return { status: 'updated', results: records.map(({ name }) => ({ name, state })) };
      },
    });
  };
  onWorkspace(routes, 'put', '/extensions/activation', qualified, call => {
    const names = readNames(call);
    return setHere(call, context => names.map(name => findByName(context, name)));
  });
  onWorkspace(routes, 'put', '/extensions/:extensionId/activation', qualified, call =>
    setHere(call, context => [findById(context, call.params['extensionId'] ?? '')]),
  );

  // Of the workspace that the daemon was started for

  const bound = { forms: 'primary' as const };
  // The same lookup as in the route of the user above, but the operation is rewritten for earlier
  // clients.
  onWorkspace(routes, 'get', '/extensions/operations/:operationId', bound, ({ params }) =>
    toEarlierForm(controller().operations.get(params['operationId'] ?? '')),
  );
  onWorkspace(
    routes,
    'post',
    '/extensions/operations/:operationId/interactions/:interactionId',
    { ...CHANGES, ...bound },
    ({ params: { operationId = '', interactionId = '' }, body }) => {
      // readAnswer runs before the answer is handed over, so a body it refuses leaves the question
      // as it was.
      controller().operations.answer(operationId, interactionId, readAnswer(body));
      return { accepted: true };
    },
  );
  onWorkspace(routes, 'post', '/extensions/install', { ...CHANGES, ...bound }, call => {
    const { source, ref, consent } = call.body;
    // The limit applies to the text as sent, with its outer spaces; what is used from here on is
    // the trimmed text.
    if (typeof source !== 'string' || !source.trim() || source.length > MAX_SOURCE_CHARS) {
      throw new RequestError('`source` must name an extension', 'invalid_extension_source');
    }
    if (ref !== undefined && typeof ref !== 'string') {
      throw new RequestError('`ref` must be a text', 'invalid_extension_source');
    }
    assertConsent(consent === true);
    // A missing `ref` is left out altogether and not passed on as undefined.
    const request = install({ source: source.trim(), ...(ref !== undefined && { ref }) });
    const operation = controller().startInstall(source.trim(), { ...toRequest(call), ...request });
    return answerAccepted(call, operation);
  });
  onWorkspace(
    routes,
    'post',
    '/extensions/install-archive',
    { ...CHANGES, ...bound },
    async call => {
      const { filename, consent } = call.request.query;
      // The body of this request is the archive itself, so the other inputs come from the query.
      // There the consent is a text, where the route above expects a boolean.
      assertConsent(consent === 'true');
      // Folders in front of the name are dropped: "a/b/tool.zip" becomes "tool.zip". A missing
      // name becomes an empty text, which the pattern below refuses.
      const name = basename(String(filename ?? ''));
      // At least one and at most 200 characters must stand before the ending, none of them a
      // control character. "tool.TGZ" passes, a bare ".zip" does not.
      if (!/^[^\0-\x1f]{1,200}\.(?:zip|tar\.gz|tgz)$/i.test(name)) {
        throw new RequestError('`filename` must be that of an archive', 'invalid_archive_name');
      }
      // Read only after the query has passed, so a request with a bad name or without consent is
      // refused before up to 50 MiB are taken in.
      const archive = await readArchive(call.request, call.response);
      call.assertOpen();
      // Each upload gets a folder of its own, so the fixed file name below cannot clash with that
      // of another upload.
      const folder = await mkdtemp(join(tmpdir(), 'tarn-extension-'));
      // The name from the client does not become part of the path; it goes along only as
      // snapshotName. A "tool.tgz" is stored as "archive.tar.gz".
      const ending = /\.zip$/i.test(name) ? 'zip' : 'tar.gz';
      const source = join(folder, `archive.${ending}`);
      // The mode lets only the account of the daemon read and write the file.
      await writeFile(source, archive, { mode: 0o600 });
      const { run, ...request } = install({ source, snapshotName: name });
      // The operation goes on after the request is answered, so the folder has to stay until run
      // has settled. It is removed after a success and after a failure alike.
      const removing: OperationRequest['run'] = context =>
        run(context).finally(() => rm(folder, { recursive: true, force: true }));
      return start(call, { ...request, run: removing });
    },
  );
  for (const state of ['enabled', 'disabled'] as const) {
    const kind = state === 'enabled' ? 'enable' : 'disable';
    onWorkspace(routes, 'post', `/extensions/:name/${kind}`, { ...CHANGES, ...bound }, call => {
      // A change for the user asks for a refresh of all, one for the workspace only for a refresh
      // of one.
      const scope = readScope(call);
      const name = readExtensionName(call);
      return start(call, {
        kind,
        name,
        change: state,
        refreshes: scope === 'User' ? 'all' : 'one',
        run: async context => {
          const { manager, commit } = context;
          const record = findByName(context, name);
          const change = state === 'enabled' ? 'enableExtension' : 'disableExtension';
          // The lookup ignores case, so the manager is given the spelling of the record and not
          // that of the path.
          await commit(() => manager[change](record.name, scope));
          return { status: state, name: record.name };
        },
      });
    });
  }
  onWorkspace(routes, 'delete', '/extensions/:name', { ...CHANGES, ...bound }, call => {
    const name = readExtensionName(call);
    return start(
      call,
      uninstall(name, context => findByName(context, name)),
    );
  });
}

function toRequest({ runtime, assertOpen }: WorkspaceCall) {
  return { runtime, assertOpen };
}

/**
 * The callers start the operation while building the argument, so a start that throws never gets
 * to set the status 202.
 */
function answerAccepted({ response }: WorkspaceCall, operation: ExtensionOperation) {
  response.status(202);
  return operation;
}

async function listExtensions(
  controller: ExtensionsController,
  { workspaceCwd }: WorkspaceCall['runtime'],
) {
  const manager = await controller.createExtensionManager({ workspaceCwd, trusted: true });
  const { generation, extensions: policies } = manager.getStoreSnapshot();
  const extensions = manager.getLoadedExtensions().map(record => {
    const { id, name, version, installMetadata: { type } = {} } = record;
    // An extension without a stored policy counts as enabled by default and without overrides.
    const { defaultActivation = 'enabled', workspaceOverrides = {} } = policies[id] ?? {};
    // An override of `inherit` does not count: with one workspace on `disabled` and another on
    // `inherit`, the count is 1. The install type is left out when the record has none.
    return {
      id,
      name,
      version,
      ...(type && { installType: type }),
      ...(type === 'snapshot' && { credentialPersistence: 'one_time' }),
      defaultActivation,
      workspaceOverrideCount: Object.values(workspaceOverrides).filter(it => it !== 'inherit')
        .length,
    };
  });
  return { v: 1, generation, extensions };
}

/** The client has agreed before anything was fetched; what the extension runs stands in the result. */
function install(source: {
  source: string;
  ref?: string;
  snapshotName?: string;
}): Pick<OperationRequest, 'kind' | 'change' | 'run'> {
  return {
    kind: 'install',
    change: 'installed',
    run: async context => {
      const { manager, prepare, commit } = context;
      // Filled by requestConsent while the install is prepared. It stays empty if the manager
      // never asks.
      let items: readonly ConsentItem[] = [];
      const prepared = await prepare(signal =>
        manager.prepareExtensionInstall({
          ...source,
          ...createQuestions(context),
          // Agrees without asking again, because both install routes have called assertConsent
          // before the operation began. It stands after the spread of the questions, so it would
          // win over an entry of the same name there.
          requestConsent: async request => {
            ({ items } = request);
            return true;
          },
          signal,
        }),
      );
      // Reached only when prepare has succeeded, so a failed fetch commits nothing.
      const { extension } = await commit(() => manager.commitExtensionInstall(prepared));
      const { version } = prepared;
      return { status: 'installed', name: extension.name, id: extension.id, version, items };
    },
  };
}

function uninstall(
  name: string,
  find: (context: OperationContext) => ExtensionRecord,
): Pick<OperationRequest, 'kind' | 'name' | 'change' | 'run'> {
  return {
    kind: 'uninstall',
    name,
    change: 'uninstalled',
    run: async context => {
      // The routes pass in the search, by id or by name, and what they asked for names the
      // operation. The result then carries the name of the record.
      const record = find(context);
      await context.commit(() => context.manager.uninstallExtension(record.name));
      return { status: 'uninstalled', name: record.name };
    },
  };
}

function setDefaultActivation(
  { manager, commit }: OperationContext,
  records: readonly ExtensionRecord[],
  state: 'enabled' | 'disabled',
) {
  // All records go into one commit with one write. The empty list tells the commit that there is
  // nothing to warn of.
  return commit(async () => {
    await manager.store.setDefaultActivation(records, state);
    return { warnings: [] };
  });
}

function findById({ manager }: OperationContext, id: string): ExtensionRecord {
  const record = manager.getLoadedExtensions().find(each => each.id === id);
  if (record) return record;
  throw new ExtensionNotFoundError(id);
}

/**
 * Ignores case, where findById wants the exact id: "My-Tool" finds "my-tool". If several names
 * differ only in case, the first one loaded is taken.
 */
function findByName({ manager }: OperationContext, name: string): ExtensionRecord {
  const wanted = name.toLowerCase();
  const record = manager.getLoadedExtensions().find(each => each.name.toLowerCase() === wanted);
  if (record) return record;
  throw new ExtensionNotFoundError(name);
}

class ExtensionNotFoundError extends ServeError {
  override readonly name = 'ExtensionNotFoundError';
  constructor(wanted: string) {
    super(`Extension "${wanted}" not found`, { status: 404, code: 'extension_not_found' });
  }
}

/** Earlier clients know no warnings. */
function toEarlierForm(operation: ExtensionOperation) {
  const { status, warnings = [], result } = operation;
  if (status !== 'succeeded_with_warnings') return operation;
  // A warning without a code goes first, and otherwise the first of the list counts. With errors
  // "a" under a code and "b" without one, "b" is taken; with "a" alone, "a" is.
  const error = (warnings.find(({ code }) => !code) ?? warnings[0])?.error;
  // The error goes inside a result that is an object, and beside the other fields of the operation
  // when there is no such result. The null test is needed because typeof calls null an object too.
  const isRecordResult = typeof result === 'object' && result !== null;
  return {
    ...operation,
    status: 'succeeded_with_refresh_error',
    ...(error && (isRecordResult ? { result: { ...result, error } } : { error })),
  };
}

function assertConsent(isGiven: boolean): void {
  if (isGiven) return;
  throw new RequestError(
    'An extension may run programs: `consent` must be true',
    'consent_required',
  );
}

function readAnswer({ value, choice, cancelled }: WorkspaceCall['body']): InteractionAnswer {
  // The first field that fits wins, in the order value, choice, cancelled. An empty value is a
  // valid answer; one that is too long is passed over and ends in the error unless another field
  // fits.
  if (typeof value === 'string' && value.length <= MAX_VALUE_CHARS) return { value };
  if (typeof choice === 'string') return { choice };
  if (cancelled === true) return { cancelled: true };
  throw new RequestError(
    'Answer with `value`, `choice` or `cancelled`',
    'invalid_extension_interaction',
  );
}

function readExtensionName({ params: { name = '' } }: WorkspaceCall): string {
  if (name.trim()) return name.trim();
  throw new RequestError('Missing extension name', 'invalid_extension_name');
}

function readNames({ body: { extensionNames: names } }: WorkspaceCall): string[] {
  const isList = Array.isArray(names) && names.length > 0 && names.length <= MAX_NAMES;
  // Blank entries and those that are not texts drop out here, and the shorter length then refuses
  // the whole list. So [" a ", "a", "b"] gives ["a", "b"], while ["a", ""] is an error. The limit
  // counts the entries before duplicates are removed.
  const known = isList ? names.filter(name => typeof name === 'string' && name.trim()) : [];
  if (isList && known.length === names.length) return [...new Set(known.map(name => name.trim()))];
  throw new RequestError(
    `\`extensionNames\` must be a list of 1 to ${MAX_NAMES} names`,
    'invalid_extension_names',
  );
}

/**
 * Without the second argument the result type has no `inherit`, so the callers that set a default
 * cannot receive it.
 */
function readState(call: WorkspaceCall): 'enabled' | 'disabled';
function readState(call: WorkspaceCall, more: 'inherit'): 'enabled' | 'disabled' | 'inherit';
function readState({ body: { state } }: WorkspaceCall, more?: 'inherit') {
  // The test that `more` is given matters: without it, a missing state would equal a missing
  // `more` and pass as undefined.
  if (state === 'enabled' || state === 'disabled' || (more && state === more)) return state;
  const states = ['enabled', 'disabled', ...(more ? [more] : [])];
  throw new RequestError(`\`state\` must be one of: ${states.join(', ')}`, 'invalid_state');
}

function readScope({ body: { scope } }: WorkspaceCall): 'User' | 'Workspace' {
  if (scope === 'user') return 'User';
  if (scope === 'workspace') return 'Workspace';
  throw new RequestError('`scope` must be "user" or "workspace"', 'invalid_scope');
}

async function readArchive(request: Request, response: Response): Promise<Buffer> {
  // Runs the parser by hand and turns its callback into a promise, so a body over the limit
  // rejects here like any other error.
  await new Promise<void>((resolve, reject) =>
    parseArchive(request, response, error => (error ? reject(error) : resolve())),
  );
  const body: unknown = request.body;
  // The parser leaves a body of another content type alone, so a wrong type ends in the same error
  // as an empty archive.
  if (body instanceof Buffer && body.length > 0) return body;
  throw new RequestError('The body must be the bytes of the archive', 'invalid_archive');
}

const parseArchive = express.raw({ type: 'application/octet-stream', limit: 50 * 1024 * 1024 });
const UPDATE_CHECK_MS = 2 * 60_000;
const MAX_SOURCE_CHARS = 2_048;
const MAX_VALUE_CHARS = 100_000;
const MAX_NAMES = 100;
