const APPLICATION_PHASES = ['scene', 'controls', 'data', 'tools'] as const;
type ApplicationPhase = (typeof APPLICATION_PHASES)[number];

/** Not the reverse of the start order: the controls release the layers before the data stage destroys them. */
const APPLICATION_CLEANUP_ORDER: readonly ApplicationPhase[] = ['tools', 'controls', 'data', 'scene'];

type Cleanup = () => unknown;

export interface StageInput {
  /** Aborts when the start fails or the application is destroyed. */
  readonly signal: AbortSignal;
  /** Registers a cleanup, only while the stage constructs; newest run first. */
  readonly defer: (cleanup: Cleanup) => void;
}

export interface ApplicationComponents {
  scene: unknown;
  controls: unknown;
  data: unknown;
  tools: unknown;
}

/** Each stage receives the results of those before it. */
export interface StageConstructors<C extends ApplicationComponents> {
  createScene(input: StageInput): C['scene'] | Promise<C['scene']>;
  createControls(input: StageInput & Pick<C, 'scene'>): C['controls'] | Promise<C['controls']>;
  createData(input: StageInput & Pick<C, 'scene' | 'controls'>): C['data'] | Promise<C['data']>;
  createTools(input: StageInput & Pick<C, 'scene' | 'controls' | 'data'>): C['tools'] | Promise<C['tools']>;
}

export interface ApplicationState {
  readonly status: 'created' | 'starting' | 'ready' | 'failed' | 'destroying' | 'destroyed';
  /** The running stage while starting. */
  readonly phase: ApplicationPhase | null;
}

export interface Application<C extends ApplicationComponents = ApplicationComponents> {
  start(): Promise<Readonly<C>>;
  destroy(): Promise<void>;
  getState(): ApplicationState;
  getComponents(): Readonly<Partial<C>>;
  subscribe(listener: (state: ApplicationState) => void): () => void;
}

/** Starts the page stage by stage. On `destroy`, or when a stage fails, runs the cleanups in a fixed order. */
export function createApplication<C extends ApplicationComponents>(stages: StageConstructors<C>): Application<C> {
  const constructors: Record<ApplicationPhase, (input: never) => unknown> = {
    scene: stages.createScene,
    controls: stages.createControls,
    data: stages.createData,
    tools: stages.createTools,
  };
  for (const phase of APPLICATION_PHASES) {
    if (typeof constructors[phase] !== 'function') throw new TypeError(`Missing ${phase} constructor`);
  }

  const lifetime = new AbortController();
  const { signal } = lifetime;
  const cleanups: Record<ApplicationPhase, Cleanup[]> = { scene: [], controls: [], data: [], tools: [] };
  const components: Partial<C> = {};
  const listeners = new Set<(state: ApplicationState) => void>();
  let state: ApplicationState = Object.freeze({ status: 'created', phase: null });
  let starting: Promise<Readonly<C>> | undefined;
  let cleaning: Promise<void> | undefined;
  let destroying: Promise<void> | undefined;

  function publish(status: ApplicationState['status'], phase: ApplicationPhase | null = null): void {
    state = Object.freeze({ status, phase });
    for (const listener of [...listeners]) tell(listener);
  }

  function tell(listener: (state: ApplicationState) => void): void {
    try {
      listener(state);
    } catch (error) {
      console.error('Application state listener failed', error);
    }
  }

  async function construct(phase: ApplicationPhase): Promise<void> {
    let constructing = true;
    const defer = (cleanup: Cleanup) => {
      if (!constructing || typeof cleanup !== 'function') {
        throw new TypeError('Register cleanup during component construction');
      }
      cleanups[phase].push(cleanup);
    };
    try {
      components[phase] = (await constructors[phase]({ ...components, signal, defer } as never)) as C[typeof phase];
    } finally {
      constructing = false;
    }
  }

  async function run(): Promise<Readonly<C>> {
    try {
      for (const phase of APPLICATION_PHASES) {
        signal.throwIfAborted();
        publish('starting', phase);
        signal.throwIfAborted(); // a listener may have called destroy
        await construct(phase);
        signal.throwIfAborted();
      }
      publish('ready');
      signal.throwIfAborted();
      return Object.freeze({ ...components }) as Readonly<C>;
    } catch (startError) {
      lifetime.abort();
      const cleanupError = await cleanUp().then(
        () => undefined,
        (error: unknown) => error,
      );
      if (!destroying) publish('failed');
      if (cleanupError === undefined) throw startError;
      throw new AggregateError([startError, cleanupError], 'Application startup and cleanup failed');
    }
  }

  function cleanUp(): Promise<void> {
    cleaning ??= (async () => {
      const errors: unknown[] = [];
      for (const phase of APPLICATION_CLEANUP_ORDER) {
        for (let cleanup = cleanups[phase].pop(); cleanup; cleanup = cleanups[phase].pop()) {
          try {
            await cleanup();
          } catch (error) {
            errors.push(error);
          }
        }
        delete components[phase];
      }
      if (errors.length > 0) throw new AggregateError(errors, 'Application cleanup failed');
    })();
    return cleaning;
  }

  async function takeDown(): Promise<void> {
    await starting?.catch(() => {});
    try {
      await cleanUp();
      publish('destroyed');
    } catch (error) {
      publish('failed');
      throw error;
    } finally {
      listeners.clear();
    }
  }

  return Object.freeze({
    start() {
      if (destroying) return Promise.reject(new Error('Application has been destroyed'));
      starting ??= Promise.resolve().then(run);
      return starting;
    },
    destroy() {
      if (!destroying) {
        destroying = Promise.resolve().then(takeDown);
        lifetime.abort();
        publish('destroying');
      }
      return destroying;
    },
    getState: () => state,
    getComponents: () => Object.freeze({ ...components }),
    subscribe(listener: (state: ApplicationState) => void) {
      if (typeof listener !== 'function') throw new TypeError('Expected a state listener');
      if (state.status === 'destroyed') return () => {};
      listeners.add(listener);
      tell(listener);
      return () => {
        listeners.delete(listener);
      };
    },
  });
}
