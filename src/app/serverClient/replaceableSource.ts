export interface ReplaceableSource<Service> {
  /** Stays the same object, whatever implementation stands behind it. */
  readonly source: Service & { readonly label?: unknown; readonly attribution?: unknown };
  /** Returns a function that removes this implementation again, unless a newer one has replaced it. */
  configure(implementation: Service): () => void;
}

/** A service that can be swapped while the page runs. An answer that arrives after a swap rejects as an abort. */
export function createReplaceableSource<Service extends object>(
  implementation: Service | null,
  methods: readonly (keyof Service & string)[],
  name = 'Source',
  fallbacks: Partial<Service> = {},
): ReplaceableSource<Service> {
  let current: { readonly service: Service } | null = implementation && { service: implementation };

  function call(method: string, args: unknown[]): unknown {
    const asked = current;
    const owner = [asked?.service, fallbacks].find((each) => each && typeof Reflect.get(each, method) === 'function');
    if (!owner) throw new Error(`${name} is not configured`);
    const result: unknown = Reflect.apply(Reflect.get(owner, method) as () => unknown, owner, args);
    if (owner === fallbacks || !(result instanceof Promise)) return result;
    return result.then((value) => {
      if (current !== asked) throw new DOMException(`${name} was replaced`, 'AbortError');
      return value;
    });
  }

  const source = {
    ...Object.fromEntries(
      [...methods, ...Object.keys(fallbacks)].map((method) => [method, (...args: unknown[]) => call(method, args)]),
    ),
    get label() {
      return current && Reflect.get(current.service, 'label');
    },
    get attribution() {
      return current && Reflect.get(current.service, 'attribution');
    },
  };

  return {
    source: source as ReplaceableSource<Service>['source'],
    configure(service) {
      if (methods.some((method) => typeof service[method] !== 'function'))
        throw new TypeError(`Invalid ${name.toLowerCase()}`);
      const configured = { service };
      current = configured;
      return () => {
        if (current === configured) current = null;
      };
    },
  };
}
