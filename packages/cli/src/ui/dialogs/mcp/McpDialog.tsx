/*
 * Shows the tool servers by source and leads from the list to one server, its tools and resources,
 * and the questions about scope, approval and sign-in. `step` says which view is open and `name`
 * which server it is about; the record itself is found anew in `servers`, which is collected again
 * after every status change and every piece of work. Actions chosen in `ServerView` go through
 * `act`, which either opens another step or hands work to `run`. `run` puts the outcome into the
 * status line of the frame that all steps share.
 */
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import {
  addMCPStatusChangeListener,
  removeMCPStatusChangeListener,
} from '@tarn-code/core/mcp/mcpStatus';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { loadGatedServers } from '../../../config/mcpServers/gatedServers.ts';
import { getWrittenServer } from '../../../config/mcpServers/writtenServer.ts';
import type { SettingScope } from '../../../config/settings/settings.ts';
import { t } from '../../../i18n/translate.ts';
import {
  collectMcpServers,
  describeMcpServerState,
  getMcpTools,
  type McpServerRecord,
} from '../../../slashCommands/shared/mcpServerRecords.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { DialogFrame, type DialogStatus } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { ScopeSelector } from '../parts/ScopeSelector.tsx';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { SearchList } from '../parts/SearchList.tsx';
import { getScopeItems } from '../settings/settingScopes.ts';
import { drawPlainText, drawServerConfig } from './drawServer.ts';
import { groupServersBySource } from './mcpServerList.ts';
import { type ServerDecision, ServerQuestion } from './ServerQuestion.tsx';
import { SignInStep } from './SignInStep.tsx';
import { getServerActions, type ServerAction } from './serverActions.ts';
import { answerForServer, forgetSignIn, reconnectServer } from './serverConnection.ts';
import { disableServer, enableServer } from './serverSwitch.ts';

/**
 * 'list' is the root and 'server' stands below it; the others open from 'server', and `goBack`
 * returns there from them.
 */
type Step = 'list' | 'server' | 'tools' | 'resources' | 'scope' | 'approve' | 'sign-in';

/** Shows the tool servers, switches them, and signs in to them. */
export function McpDialog({ session, width, height, onClose }: DialogProps<'mcp'>): ReactNode {
  const { config, settings } = session.starting;
  // Undefined until the first collecting is done, which lets the list tell "still looking" from
  // "none configured".
  const [servers, setServers] = useState<readonly McpServerRecord[]>();
  const [step, showStep] = useState<Step>('list');
  // Several keys may arrive before the next drawing, so each goes on from where the last one led.
  const current = useRef(step);
  // The ref changes at once, the state with the next drawing. If `goBack` is called twice from
  // 'tools' before that, the first call leads to 'server' and the second, reading the ref, to
  // 'list'. With the state alone both would lead to 'server'. Change the step through this
  // function, or the two drift apart.
  const setStep = (next: Step) => {
    current.current = next;
    showStep(next);
  };
  const [name, setName] = useState('');
  const [status, setStatus] = useState<DialogStatus>();
  /** What the project's file says when the user is asked: the answer is for that and nothing else. */
  const [declared, setDeclared] = useState<MCPServerConfig>({});
  const [isWorking, setIsWorking] = useState(false);
  // Looked up by name, so a reload also renews the server that is open. If it is gone, this is
  // undefined and the list is drawn, whatever the step says.
  const server = servers?.find(each => each.name === name);

  const written = useMemo(
    () => server && getWrittenServer(settings, config.getTargetDir(), name, server.config),
    [config, settings, name, server],
  );

  const reload = useCallback(async () => setServers(await collectMcpServers(config)), [config]);
  useEffect(() => {
    // Adding and removing need the same function, or the listener would outlive the dialog. It is
    // also called once right away, as the first list does not wait for a status change.
    const follow = () => void reload();
    follow();
    addMCPStatusChangeListener(follow);
    return () => removeMCPStatusChangeListener(follow);
  }, [reload]);

  // Runs one piece of work and shows how it went. An error thrown by it becomes the text of the
  // status, so callers need not catch anything.
  const run = (work: () => Promise<DialogStatus | undefined>) => {
    const finish = async () => {
      setStatus(undefined);
      setIsWorking(true);
      try {
        setStatus(await work());
      } catch (error) {
        setStatus({ text: getErrorMessage(error), isError: true });
      }
      // Comes before the work counts as done, so that `act` does not take up the next action with
      // a record from before the change.
      await reload();
      setIsWorking(false);
    };
    void finish();
  };
  const reconnect = () => reconnectServer({ config }, name);
  // 'later' changes nothing and just returns to the server. Any other decision is passed on with
  // `declared`, the very configuration that the question has shown.
  const approve = (decision: ServerDecision) => {
    setStep('server');
    if (decision === 'later') return;
    run(() => answerForServer({ config, settings }, name, declared, decision));
  };
  const act = (action: ServerAction) => {
    // One piece of work at a time: while one runs, further actions are dropped, not queued.
    if (!server || isWorking) return;
    setStatus(undefined);
    switch (action) {
      case 'view-tools':
        return setStep('tools');
      case 'view-resources':
        return setStep('resources');
      case 'approve': {
        // Looked up when the question is asked, not taken from the record in the list. If the name
        // is missing, the step stays at 'server' and the status says why.
        const found = loadGatedServers(config.getTargetDir())[name];
        if (!found) {
          const text = t('The project does not name this server any more.');
          return setStatus({ text, isError: true });
        }
        setDeclared(found);
        return setStep('approve');
      }
      case 'authenticate':
        return setStep('sign-in');
      case 'reconnect':
        return run(reconnect);
      case 'toggle-disable':
        // Switching off needs a scope first and goes on in `disable`; switching on starts at once.
        if (!server.isDisabled) return setStep('scope');
        return run(() => enableServer({ config, settings }, server));
      case 'clear-auth':
        return run(() => forgetSignIn({ config }, name));
    }
  };
  const disable = (scope: SettingScope) => {
    if (!server) return;
    // The work goes on behind the list, whose frame shows "Working…" and then the result.
    setStep('list');
    run(() => disableServer({ config, settings }, server, scope));
  };
  // The old status goes as well, since it belongs to the view that is being left.
  const goBack = () => {
    setStatus(undefined);
    if (current.current === 'list') onClose();
    else setStep(current.current === 'server' ? 'list' : 'server');
  };
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) goBack();
    },
    // The lists with a search clear that first.
    { isActive: step === 'server' || step === 'scope' || step === 'approve' },
  );

  const isList = step === 'list' || step === 'tools' || step === 'resources';
  // Stands in front of the last status for as long as the work runs.
  const working = isWorking ? { text: t('Working…') } : undefined;
  return (
    <DialogFrame
      title={step === 'list' ? t('Tool Servers') : t('Tool Server {{name}}', { name })}
      width={width}
      height={height}
      status={working ?? status}
      hints={
        step === 'list' && servers?.length === 0
          ? describeKeys({ escape: 'close' })
          : describeKeys({
              move: true,
              choose: step !== 'tools' && step !== 'resources',
              search: isList,
              escape: step === 'list' ? 'close' : 'back',
            })
      }
    >
      {room => {
        const size = { width: room.width, height: room.rows };
        // The second condition also covers a server that has vanished while one of its views was
        // open.
        if (step === 'list' || !server) {
          return (
            <SearchList
              {...size}
              key="list"
              rows={groupServersBySource(servers ?? []).flatMap(group =>
                group.servers.map(each => ({
                  key: each.name,
                  value: each.name,
                  label: each.name,
                  group: group.displayName,
                  description: describeMcpServerState(each),
                })),
              )}
              initialKey={name}
              emptyText={
                servers
                  ? `${t('No tool servers are configured.')} ${t('"tarn mcp add" adds one.')}`
                  : t('Looking at the servers…')
              }
              onSelect={chosen => {
                // The name stays set on the way back, and as `initialKey` it points the list to
                // the server that was open.
                setName(chosen);
                setStatus(undefined);
                setStep('server');
              }}
              onEscape={goBack}
            />
          );
        }
        // The three search lists have keys of their own. They stand at the same place in the tree,
        // so React would otherwise take them for one list and carry its state, such as a search,
        // from one view to the next.
        switch (step) {
          case 'server':
            return <ServerView {...size} server={server} written={written} onAction={act} />;
          case 'tools':
            return (
              <SearchList
                {...size}
                key="tools"
                rows={getMcpTools(config, name).map(tool => ({
                  key: tool.name,
                  value: tool.name,
                  label: tool.serverToolName,
                  description: tool.description,
                }))}
                onSelect={() => {}}
                onEscape={goBack}
              />
            );
          // Without a registry the list is empty. The title of a resource is preferred to its
          // description, as each row has space for one of them.
          case 'resources':
            return (
              <SearchList
                {...size}
                key="resources"
                rows={(config.getResourceRegistry()?.getResourcesByServer(name) ?? []).map(
                  ({ uri, title, description }) => ({
                    key: uri,
                    value: uri,
                    label: uri,
                    description: title ?? description,
                  }),
                )}
                onSelect={() => {}}
                onEscape={goBack}
              />
            );
          // The scopes get no handler for Escape; the `useKeypress` above goes back from here.
          case 'scope':
            return (
              <ScopeSelector
                height={room.rows}
                scopes={getScopeItems(settings)}
                isFocused
                onSelect={disable}
              />
            );
          case 'approve':
            return <ServerQuestion {...size} server={declared} onAnswer={approve} />;
          case 'sign-in':
            return (
              <SignInStep
                {...size}
                name={name}
                server={server.config}
                onBack={() => setStep('server')}
                onSignedIn={() => {
                  // A sign-in is followed by a new connection through `run`, so its outcome
                  // reaches the status line just as after the action 'reconnect'.
                  setStep('server');
                  run(reconnect);
                }}
              />
            );
        }
      }}
    </DialogFrame>
  );
}

interface ServerViewProps {
  server: McpServerRecord;
  written?: MCPServerConfig | undefined;
  width: number;
  height: number;
  onAction: (action: ServerAction) => void;
}

function ServerView(props: ServerViewProps): ReactNode {
  // The configuration as written is shown where there is one, otherwise the one in the record.
  const { server, written = server.config, width, height, onAction } = props;
  const actions = getServerActions(server, server.awaitingApproval, {
    canViewResources: true,
    canApprove: true,
  });
  // The last error takes the place of the state, but not for a server that is switched off: there,
  // being off is what matters.
  const { lastError, isDisabled } = server;
  // The actions get their rows as long as 3 are left for the text, and at least one in any case.
  // With 4 actions a height of 10 gives them 4 and the text 6; a height of 5 gives 2 and 3; a
  // height of 2 gives 1 and 1.
  const actionRows = Math.max(1, Math.min(actions.length, height - MIN_TEXT_ROWS));
  return (
    <>
      <ScrolledRows
        rows={[
          ...drawPlainText(
            lastError && !isDisabled ? lastError : describeMcpServerState(server),
            width,
          ),
          ...drawServerConfig(written, width),
        ]}
        height={Math.max(1, height - actionRows)}
        isFocused
      />
      <RadioButtonSelect
        // What can be done changes with the server's state.
        key={actions.map(({ key }) => key).join()}
        items={actions}
        maxRows={actionRows}
        onSelect={onAction}
        leavesPageKeys
      />
    </>
  );
}

/**
 * Rows kept for the text before the actions have to scroll; at heights below 4 the text gets
 * fewer.
 */
const MIN_TEXT_ROWS = 3;
