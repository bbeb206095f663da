import { A2uiSurface, basicCatalog } from '@a2ui/lit/v0_9';
import { MessageProcessor, type ProcessableMessagePayload } from '@a2ui/web_core/processing';
import { Catalog } from '@a2ui/web_core/v0_9';

/** Draws an interface from commands. An action gives the commands that change it. */
export function drawSurfaces(
  place: HTMLElement,
  commands: unknown,
  onAction: (action: object) => Promise<unknown>,
): () => void {
  const processor = new MessageProcessor([createCatalog(place)], async action => {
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

/** Any text of a surface can call a function when it is drawn. Only a click in the surface opens a page. */
function createCatalog(place: HTMLElement) {
  let isClicked = false;
  const noteClick = () => {
    isClicked = true;
    setTimeout(() => {
      isClicked = false;
    });
  };
  place.addEventListener('click', noteClick, true);
  const { id, protocolVersion, components, functions, themeSchema } = basicCatalog;
  const guarded = Array.from(functions.values(), each =>
    each.name === 'openUrl'
      ? {
          ...each,
          execute: (...given: Parameters<typeof each.execute>) =>
            isClicked && each.execute(...given),
        }
      : each,
  );
  return new Catalog(id, protocolVersion, [...components.values()], guarded, themeSchema);
}
