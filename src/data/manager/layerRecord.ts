import type { SourceAvailability } from '../../app/sources/sourceCatalog.ts';
import type { Listeners } from '../../lib/listeners.ts';
import type { DataLayer } from '../dataLayer.ts';
import type { HookSetting } from './hookCalls.ts';
import type {
  BeforeDestroyEvent,
  DataActivityEvent,
  DataChangeEvent,
  LayerLifecycleState,
  LifecycleState,
  VisibilityRequestedEvent,
  VisibilityWillChangeEvent,
} from './managerEvents.ts';

/** The manager's state for one layer. The layer's visibility control writes it; the other controls only read it. */
export class LayerRecord {
  readonly module: DataLayer;
  /** The outcome of the last finished transition. */
  enabled = false;
  /** `init` has succeeded, and must not run again. */
  initialized = false;
  lifecycleState: LifecycleState = 'disabled';
  /** A clean-up failed, so the layer may be in either state. */
  uncertain = false;
  destroying = false;

  constructor(module: DataLayer) {
    this.module = module;
  }

  get id(): string {
    return this.module.id;
  }

  /** On, not being switched and not being destroyed. Only such a layer is refreshed. */
  get isLive(): boolean {
    return this.initialized && this.enabled && this.lifecycleState === 'enabled' && !this.destroying;
  }

  get lifecycle(): LayerLifecycleState {
    return Object.freeze({
      enabled: this.enabled,
      lifecycleState: this.lifecycleState,
      uncertain: this.uncertain,
    });
  }
}

/** What all layers of one manager share. */
export interface ManagerSetting extends HookSetting {
  readonly changes: Listeners<DataChangeEvent>;
  readonly requests: Listeners<VisibilityRequestedEvent>;
  readonly activity: Listeners<DataActivityEvent>;
  readonly beforeDestroy: Listeners<BeforeDestroyEvent>;
  readonly guards: Listeners<VisibilityWillChangeEvent>;
  readonly getSourceAvailability: (layerId: string) => SourceAvailability | null | undefined;
  readonly cancelClearanceLift: () => void;
}
