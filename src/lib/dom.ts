/** An element that the page's static markup always has. */
export function byId<Found extends HTMLElement = HTMLElement>(id: string): Found {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no element "${id}"`);
  return found as Found;
}

/** Writes only what differs, so that a selection and a screen reader's place survive frequent refreshes. */
export function setText(node: Element, text: string): void {
  if (node.textContent !== text) node.textContent = text;
}
