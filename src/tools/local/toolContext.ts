import type { DataManager } from '../../data/manager/dataManager.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { FlightGround } from '../../places/flights/landmarkFlight.ts';
import type { SearchAndFlyTo } from '../../places/flights/searchAndFlyTo.ts';
import type { PlaceResolver } from '../../places/resolver/placeResolver.ts';
import type { PlaceSearch } from '../../places/search/placeSearch.ts';
import type { AnnotationsManager } from '../../scenes/annotations/annotationsManager.ts';
import type { SceneDirector } from '../../scenes/director/sceneDirector.ts';
import type { Controls } from '../../ui/shell/controls.ts';
import type { Analyst } from './analyst.ts';
import type { ToolArgs, VoiceToolResult } from './toolCall.ts';

/** The parts of the page that the local tools act on. */
export interface ToolPage {
  readonly viewer: GlobeViewer;
  readonly controls: Controls;
  readonly dataManager: DataManager;
  readonly placeSearch: PlaceSearch;
  readonly floorServices: FlightGround;
  readonly annotationResolver: Pick<PlaceResolver, 'resolveRegionRingForQuery'>;
  readonly searchNavigation: SearchAndFlyTo;
  readonly sceneDirector?: SceneDirector;
  readonly annotations?: AnnotationsManager;
}

/** What a handler gets besides its arguments: the page, and the state of this call. */
export interface ToolContext extends ToolPage {
  readonly analyst: Analyst;
  readonly signal?: AbortSignal;
  /** False once the call was aborted, or its turn or conversation is over. Ask after every wait. */
  isCurrent(): boolean;
  progress(step: string, label?: string): void;
}

/** The executor adds `action`. A handler throws only for arguments that the schema forbids. */
export type ToolHandler = (args: ToolArgs, context: ToolContext) => VoiceToolResult | Promise<VoiceToolResult>;

export const BY_VOICE = { origin: 'voice' } as const;

export function refusal(error: string, fields: object = {}): VoiceToolResult {
  return { ...fields, ok: false, error };
}

export function cancellation(error: string, fields: object = {}): VoiceToolResult {
  return { ...fields, ok: false, cancelled: true, error };
}
