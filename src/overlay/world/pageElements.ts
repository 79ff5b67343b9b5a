import './worldOverlay.css';

export interface OverlayElements {
  root: HTMLElement;
  /** Carries all labels and cards. */
  canvas: HTMLCanvasElement;
  /** Lies just below it, for painters that keep their picture. */
  detectionSurface: HTMLCanvasElement;
  actions: HTMLElement;
  actionList: HTMLElement;
  status: HTMLElement;
}

/** Finds the overlay's elements in the page, and makes those that are missing. */
export function mountOverlayElements(viewerContainer: Element): OverlayElements {
  const root = element('world-overlay-root', 'div');
  const canvas = element('world-overlay-canvas', 'canvas');
  const detectionSurface = element('world-overlay-detection-surface', 'canvas');
  for (const drawn of [root, canvas, detectionSurface]) drawn.ariaHidden = 'true';
  if (viewerContainer.parentElement) viewerContainer.after(root);
  else document.body.append(root);
  root.append(canvas);
  viewerContainer.append(detectionSurface);

  const actions = element('world-overlay-actions', 'div');
  actions.className = 'world-overlay-accessibility';
  actions.role = 'region';
  actions.ariaLabel = 'Visible map targets';
  const actionList = element('world-overlay-action-list', 'div');
  const status = element('world-overlay-status', 'div');
  status.role = 'status';
  status.ariaLive = 'polite';
  status.ariaAtomic = 'true';
  actions.append(actionList, status);
  document.body.append(actions);
  return { root, canvas, detectionSurface, actions, actionList, status };
}

export function removeOverlayElements({ root, detectionSurface, actions }: OverlayElements): void {
  for (const part of [root, detectionSurface, actions]) part.remove();
}

function element<Tag extends keyof HTMLElementTagNameMap>(id: string, tag: Tag): HTMLElementTagNameMap[Tag] {
  const found = document.getElementById(id);
  if (found) return found as HTMLElementTagNameMap[Tag];
  const made = document.createElement(tag);
  made.id = id;
  return made;
}
