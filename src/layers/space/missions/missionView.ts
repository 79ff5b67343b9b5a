import type { Mission } from './mission.ts';
import type { MissionReplay } from './replay/missionReplay.ts';

/** What the globe, the labels and the panel show. They only read it. */
export interface MissionView {
  /** In the order of the feed. */
  missions: readonly Mission[];
  selected: Mission | null;
  /** The launch that the pointer or the keyboard rests on in the roster. */
  hoveredId: string | null;
  /** Always of the selected mission. */
  replay: MissionReplay | null;
  replaySpeed: number;
}
