import type {
  CliRenderer,
  Renderable,
  RenderContext,
  RootRenderable,
  TextRenderable,
} from '@opentui/core';
import type { DOMElement } from '../../renderer/elements.ts';

/**
 * An element of this toolkit in the form in which the shared code measures elements and looks for their
 * texts. The layout is computed when it is asked for: that code asks before the frame is drawn.
 */
export function layoutElementOf(box: Renderable): DOMElement {
  const known = elements.get(box);
  if (known) return known;
  const measure = (read: (box: Renderable) => number) => () => {
    if (box.isDestroyed) return 0;
    computeLayout(box);
    return read(box);
  };
  const element = {
    yogaNode: {
      getComputedWidth: measure(it => it.getLayoutNode().getComputedWidth()),
      getComputedHeight: measure(it => it.getLayoutNode().getComputedHeight()),
      getComputedLeft: measure(it => it.getLayoutNode().getComputedLeft()),
      getComputedTop: measure(it => it.getLayoutNode().getComputedTop()),
    },
    nodeName: isText(box) ? 'ink-text' : 'ink-box',
    get style() {
      return {
        display: box.visible ? 'flex' : 'none',
        overflow: box.overflow,
        textWrap: isText(box) && box.wrapMode === 'none' ? 'truncate' : 'wrap',
      };
    },
    get parentNode() {
      return box.parent ? layoutElementOf(box.parent) : undefined;
    },
    get childNodes() {
      return isText(box)
        ? [{ nodeName: '#text', nodeValue: box.plainText }]
        : box.getChildren().map(layoutElementOf);
    },
  };
  // The shared code reads nothing else of it.
  const typed = element as unknown as DOMElement;
  elements.set(box, typed);
  return typed;
}

const elements = new WeakMap<Renderable, DOMElement>();

function isText(box: Renderable): box is TextRenderable {
  return 'plainText' in box;
}

/**
 * Brings the layout up to date as the next frame would. Many elements are measured after one change, so
 * it is done once for each.
 */
function computeLayout({ ctx }: Renderable): void {
  const root = staleRoots.get(ctx);
  if (!root) return;
  staleRoots.delete(ctx);
  for (const renderable of ctx.getLifecyclePasses()) {
    if (!renderable.isDestroyed) renderable.onLifecyclePass?.();
  }
  if (root.getLayoutNode().isDirty()) root.calculateLayout();
}

const staleRoots = new WeakMap<RenderContext, RootRenderable>();

/** From now on the renderer tells of each change. */
export function watchLayout(renderer: CliRenderer): void {
  const { root } = renderer;
  const requestRender = renderer.requestRender.bind(renderer);
  renderer.requestRender = () => {
    staleRoots.set(renderer, root);
    requestRender();
  };
}
