/** Writes only what differs: whatever stays the same costs no layout, keeps its focus and isn't read out again. */
export function assignChanged<Target extends object>(target: Target, values: Partial<Target>): void {
  for (const name of Object.keys(values) as (keyof Target)[]) {
    if (target[name] !== values[name]) target[name] = values[name]!;
  }
}

interface KeyedElements<Item, Child extends HTMLElement> {
  /** The data attribute that holds an item's id, as `dataset` spells it. */
  idAttribute: string;
  create(item: Item): Child;
  update?(child: Child, item: Item): void;
  /** The node that follows the last item; by default the items go to the end of the container. */
  before?: Node | null;
}

/** Keeps one element for each item, in the same order. Other children of the container are not touched. */
export function renderKeyed<Item extends { readonly id: string }, Child extends HTMLElement>(
  container: Element,
  items: readonly Item[],
  { idAttribute, create, update, before = null }: KeyedElements<Item, Child>,
): void {
  const present = new Map<string, Child>();
  for (const child of [...container.children] as Child[]) {
    const id = child.dataset[idAttribute];
    if (id === undefined) continue;
    present.get(id)?.remove();
    present.set(id, child);
  }
  const children = items.map((item) => {
    const child = present.get(item.id) ?? create(item);
    present.delete(item.id);
    assignChanged(child.dataset, { [idAttribute]: item.id });
    update?.(child, item);
    return child;
  });
  for (const gone of present.values()) gone.remove();

  let next = before;
  for (const child of children.reverse()) {
    if (child.parentNode !== container || child.nextSibling !== next) container.insertBefore(child, next);
    next = child;
  }
}
