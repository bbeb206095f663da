import { type ComponentType, lazy, type ReactNode, Suspense } from 'react';
import type { DialogName, DialogRequest } from '../../slashCommands/model/dialogRequests.ts';
import { DIALOGS } from './dialogCatalogue.ts';
import type { DialogLoader, DialogProps } from './parts/dialogTypes.ts';

interface DialogHostProps extends Omit<DialogProps<DialogName>, 'parameters'> {
  request: DialogRequest;
}

/** Shows what was asked for. It knows no dialog by name. */
export function DialogHost({ request, ...props }: DialogHostProps): ReactNode {
  const Dialog = getComponent(request.dialog);
  return (
    <Suspense>
      <Dialog {...props} parameters={request.parameters} />
    </Suspense>
  );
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

const components = new Map<DialogName, ComponentType<DialogProps<DialogName>>>();
