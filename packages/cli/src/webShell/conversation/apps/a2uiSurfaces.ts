import { A2uiSurface, basicCatalog } from '@a2ui/lit/v0_9';
import { MessageProcessor, type ProcessableMessagePayload } from '@a2ui/web_core/processing';

/** Draws an interface from commands. An action gives the commands that change it. */
export function drawSurfaces(
  place: HTMLElement,
  commands: unknown,
  onAction: (action: object) => Promise<unknown>,
): () => void {
  const processor = new MessageProcessor([basicCatalog], async action => {
    const changes = await onAction(action);
    if (Array.isArray(changes)) processor.processMessages(changes);
  });
  processor.onSurfaceCreated(surface => {
    const element = new A2uiSurface();
    element.id = surface.id;
    Object.assign(element, { surface });
    place.append(element);
  });
  processor.onSurfaceDeleted(id => place.querySelector(`#${CSS.escape(id)}`)?.remove());
  // Each command is checked there; it comes from a tool.
  processor.processMessages(commands as ProcessableMessagePayload);
  return () => processor.dispose();
}
