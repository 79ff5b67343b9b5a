import type { MapStackState } from './mapStackState.ts';

const IMAGERY_COMPARISON_POLICIES = ['preserve', 'esri', 'esri-if-photoreal'] as const;
export type ImageryComparisonPolicy = (typeof IMAGERY_COMPARISON_POLICIES)[number];

/** What a hold needs of the map-stack controller. */
export interface ComparisonStacks {
  getActiveId(): string | null;
  getSwitchGeneration(): number;
  setStack(id: string, options?: { isChoice: boolean }): Promise<MapStackState | null>;
}

export interface ImageryComparisonOptions {
  /** Its name on the page, which those are told who want the hold too. */
  owner?: string;
  /** Which stack the comparison needs under it. */
  switchPolicy?: ImageryComparisonPolicy;
}

export interface ImageryComparisonHold {
  readonly ready: Promise<ImageryComparisonStart>;
  /** Gives the hold up, and the stack back unless somebody chose another meanwhile. */
  release(): Promise<void>;
}

interface ImageryComparisonStart {
  readonly status: 'ready' | 'superseded' | 'failed';
  readonly activeId: string | null;
}

interface Holder {
  readonly owner: string;
  /** The generation of the hold's own switch. */
  generation: number | null;
  acquiring: boolean;
  releasing: Promise<void> | null;
  /** Told when the hold is gone. */
  readonly waiting: (() => void)[];
}

const holders = new WeakMap<ComparisonStacks, Holder>();

/** Claims the map stack for one comparison of images at a time. */
export function acquireImageryComparison(
  controller: ComparisonStacks,
  { owner = 'another layer', switchPolicy = 'preserve' }: ImageryComparisonOptions = {},
): ImageryComparisonHold {
  if (!controller) throw new Error('Imagery comparison needs a map stack controller');
  const other = holders.get(controller);
  if (other?.releasing) {
    throw new Error(`Imagery comparison is still held by ${other.owner} until its release settles`);
  }
  if (other) throw new Error(`Imagery comparison is already held by ${other.owner}`);

  const previousId = controller.getActiveId();
  const targetId = targetOf(switchPolicy, previousId);
  const holder: Holder = { owner, generation: null, acquiring: targetId !== null, releasing: null, waiting: [] };
  holders.set(controller, holder);

  const letGo = () => {
    if (holders.get(controller) === holder) holders.delete(controller);
    for (const tell of holder.waiting) tell();
  };
  const overtaken = () => controller.getSwitchGeneration() !== holder.generation;

  async function switchTo(id: string): Promise<ImageryComparisonStart> {
    try {
      const switching = controller.setStack(id, { isChoice: false });
      holder.generation = controller.getSwitchGeneration();
      await switching;
      const activeId = controller.getActiveId();
      return { status: overtaken() ? 'superseded' : activeId === id ? 'ready' : 'failed', activeId };
    } finally {
      holder.acquiring = false;
    }
  }

  async function giveBack(): Promise<void> {
    const isOurs = holder.acquiring || controller.getActiveId() === targetId;
    try {
      if (targetId !== null && previousId && previousId !== targetId && !overtaken() && isOurs) {
        await controller.setStack(previousId, { isChoice: false });
      }
    } finally {
      letGo();
    }
  }

  return {
    ready: targetId === null ? Promise.resolve({ status: 'ready', activeId: previousId }) : switchTo(targetId),
    release() {
      holder.releasing ??= giveBack();
      return holder.releasing;
    },
  };
}

/** For an owner that was refused: resolves when the present hold is gone. */
export function imageryComparisonEnd(controller: ComparisonStacks): Promise<void> {
  const holder = holders.get(controller);
  return new Promise((resolve) => (holder ? holder.waiting.push(resolve) : resolve()));
}

function targetOf(policy: ImageryComparisonPolicy, activeId: string | null): string | null {
  switch (policy) {
    case 'preserve':
      return null;
    case 'esri':
      return activeId === 'esri-imagery' ? null : 'esri-imagery';
    case 'esri-if-photoreal':
      return activeId === 'photoreal' ? 'esri-imagery' : null;
    default:
      throw new Error(`Unknown imagery comparison switch policy: ${policy}`);
  }
}
