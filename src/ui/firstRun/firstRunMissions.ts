import type { SafeStorage } from '../../lib/storage.ts';

export const FIRST_RUN_SUPPRESS_KEY = 'zlm:first-run-mission:v1';
export const FIRST_RUN_SESSION_KEY = 'zlm:first-run-mission-session:v1';

type Mission = { readonly busyText?: string } & (
  | { readonly kind: 'context'; readonly mode: string }
  | { readonly kind: 'globe'; readonly layerIds: readonly string[] }
);

/** By the name that a button of the launcher carries. */
export const FIRST_RUN_MISSIONS: Readonly<Record<string, Mission>> = {
  contacts: { kind: 'context', mode: 'contacts', busyText: 'Starting live contacts…' },
  'space-missions': { kind: 'context', mode: 'space-missions', busyText: 'Opening space missions…' },
  environmental: { kind: 'globe', layerIds: ['earthquakes', 'local-firms'], busyText: 'Scanning active events…' },
  explore: { kind: 'globe', layerIds: [] },
};

export interface MissionOutcome {
  readonly ok: boolean;
  readonly failedLayerIds?: readonly string[];
}

export interface MissionServices {
  setContextMode(mode: string): Promise<MissionOutcome>;
  setLayerEnabled(layerId: string): Promise<unknown>;
  flyToGlobe(): Promise<unknown>;
}

export interface Visit {
  hasShareState: boolean;
  isInlineEmbed: boolean;
  /** The query of the page's URL. */
  search: string;
  storage: SafeStorage;
  session: SafeStorage;
}

export function shouldShowFirstRunLauncher({ hasShareState, isInlineEmbed, search, storage, session }: Visit): boolean {
  const query = new URLSearchParams(search);
  if (hasShareState || isInlineEmbed || query.get('welcome') === '0' || query.get('embed') === '1') return false;
  if (query.get('welcome') === '1') return true;
  return storage.read(FIRST_RUN_SUPPRESS_KEY) !== 'suppressed' && session.read(FIRST_RUN_SESSION_KEY) !== 'dismissed';
}

export async function launchFirstRunMission(choice: string, services: MissionServices): Promise<MissionOutcome> {
  const mission = FIRST_RUN_MISSIONS[choice];
  if (mission?.kind === 'context') return services.setContextMode(mission.mode);
  if (!mission) return { ok: false };

  const flight = services.flyToGlobe().catch(() => {});
  const answers = await Promise.all(mission.layerIds.map((id) => services.setLayerEnabled(id).catch(() => false)));
  if (mission.layerIds.length > 0) await flight; // else there is nothing to tell, and the dialog would only be in the way
  const failedLayerIds = mission.layerIds.filter((_, index) => answers[index] === false);
  return { ok: failedLayerIds.length === 0, failedLayerIds };
}
