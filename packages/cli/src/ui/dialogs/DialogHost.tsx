import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { type ComponentType, lazy, type ReactNode, Suspense } from 'react';
import type { DialogName, DialogRequest } from '../../slashCommands/model/dialogRequests.ts';
import { ErrorBoundary } from '../components/history/ErrorBoundary.tsx';
import { keyMatchers } from '../input/keyMatchers.ts';
import { useKeysForLater } from '../input/useKeypress.ts';
import { DIALOGS } from './dialogCatalogue.ts';
import type { DialogLoader, DialogProps } from './parts/dialogTypes.ts';
import { FailedDialog } from './parts/FailedDialog.tsx';

interface DialogHostProps extends Omit<DialogProps<DialogName>, 'parameters'> {
  request: DialogRequest;
}

/** Shows what was asked for. It knows no dialog by name, and one that fails can still be closed. */
export function DialogHost({ request, ...props }: DialogHostProps): ReactNode {
  const Dialog = getComponent(request.dialog);
  return (
    <ErrorBoundary
      key={request.dialog}
      onError={error => {
        logger.error(`The dialog "${request.dialog}" failed:`, error);
        // What could not be loaded may be there the next time.
        components.delete(request.dialog);
      }}
      fallback={error => <FailedDialog {...props} error={error} />}
    >
      <Suspense fallback={<Loading onClose={props.onClose} />}>
        <Dialog {...props} parameters={request.parameters} />
      </Suspense>
    </ErrorBoundary>
  );
}

/** Who knows a dialog types faster than it loads. Escape leaves it before it is there. */
function Loading({ onClose }: Pick<DialogHostProps, 'onClose'>): null {
  useKeysForLater(key => {
    const isEscape = keyMatchers.escape(key);
    if (isEscape) onClose();
    return isEscape;
  });
  return null;
}

function getComponent(name: DialogName): ComponentType<DialogProps<DialogName>> {
  const known = components.get(name);
  if (known) return known;
  // A request brings the parameters of the dialog that it names, which the types of both tables say.
  const load = DIALOGS[name] as unknown as DialogLoader<DialogName>;
  const component = lazy(load);
  components.set(name, component);
  return component;
}

const logger = createDebugLogger('DIALOGS');
const components = new Map<DialogName, ComponentType<DialogProps<DialogName>>>();
