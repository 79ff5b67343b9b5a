export type MapStackId = 'photoreal' | 'bing-aerial' | 'bing-labels' | 'esri-imagery' | 'osm';

/** One way of drawing the Earth, as the chips and the links know it. */
export interface MapStack {
  readonly id: string;
  readonly label: string;
  readonly shortLabel: string;
  readonly kind: string;
  readonly imagery?: string;
  /** The ion world-imagery style, for stacks that use one. */
  readonly style?: string;
  readonly requiresIon: boolean;
}

export interface MapStackChoice extends MapStack {
  readonly available: boolean;
  /** Null when the stack is available. */
  readonly unavailableReason: string | null;
}

/** What the map-stack controller tells its listeners; also the detail of the window event `zlm:map-stack-changed`. */
export interface MapStackState {
  readonly activeId: string;
  readonly activeStack: MapStack | null;
  readonly stacks: readonly MapStackChoice[];
  readonly status: 'switching' | 'ready' | 'error';
  readonly lastError: string | null;
  readonly switchOrigin: 'manual' | 'automatic';
  readonly hasCesiumIonToken?: boolean;
}

declare global {
  interface WindowEventMap {
    'zlm:map-stack-changed': CustomEvent<MapStackState>;
  }
}
