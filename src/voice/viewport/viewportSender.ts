import type { RetainedImageFrame } from '../../tools/local/deixis/deixisContext.ts';
import type { PointerSnapshot } from '../../tools/local/deixis/pointerSnapshot.ts';
import type { ServerEvent } from '../realtime/protocol.ts';
import { freshId, RecentIds } from '../realtime/recentIds.ts';
import type { ToolOutput } from '../session/sessionEvents.ts';
import type { VoiceParts } from '../voiceController.ts';
import type { CapturedImage } from './capture.ts';

const POINTER_CROP_MAX_AGE_MS = 20_000;
const MAX_PENDING_DELETES = 8;
const ITEM_GONE_CODES: readonly unknown[] = ['item_not_found', 'item_delete_invalid_item_id'];

const IMAGE_KINDS = {
  viewport: {
    logName: 'client.viewport_context',
    text: 'Current Zelmora viewport screenshot. Read any clearly visible street, building, and place labels in the image and combine them with the structured nearbyPlaces, streetLabels, and scene context. Do not invent labels that are not legible.',
  },
  crop: {
    logName: 'client.pointer_crop',
    text: "Crop of the map around the user's pointer; the ring marks the exact spot they mean by this or here. Describe only what is clearly visible.",
  },
};

/** What the sender needs of the globe. */
export interface GlobeView {
  capture(): Promise<CapturedImage | null>;
  capturePointer(screenPx: { x: number; y: number }): Promise<CapturedImage | null>;
  /** Equal keys mean that the camera has not moved. */
  readCameraKey(): string | null;
}

interface EntityContext {
  readonly scope?: string;
  readonly selected?: unknown;
  readonly pointer?: unknown;
  /** What "this" was taken from. */
  readonly resolvedFrom?: { readonly source: string };
  readonly visible?: readonly unknown[];
  readonly scene?: {
    readonly basemap?: { viewScale?: string; nearbyPlaces?: readonly unknown[]; knownLandmarks?: readonly unknown[] };
  };
}

type Voice = VoiceParts<'connection' | 'pointer'>;

/** Shows the model the map when the structured answer about it is thin. Only the newest image stays in the conversation. */
export class ViewportContextSender {
  /** Lets marks that the model places on a crop be mapped back onto the view. */
  retainedFrame: RetainedImageFrame | null = null;
  readonly #voice: Voice;
  readonly #view: GlobeView;
  readonly #pendingDeletes = new RecentIds(MAX_PENDING_DELETES);
  #captureSeq = 0;
  #lastPointerCrop: PointerSnapshot | null = null;
  #lastItemId: string | null = null;

  constructor(voice: Voice, view: GlobeView) {
    this.#voice = voice;
    this.#view = view;
  }

  async sendVisualContextIfUseful(result: ToolOutput): Promise<boolean> {
    const { scope, selected, pointer, resolvedFrom, visible, scene } = result as EntityContext;
    if (result.action !== 'get_entity_context' || selected) return false;
    const { viewScale, nearbyPlaces, knownLandmarks } = scene?.basemap ?? {};
    if (scope === 'pointer') {
      // "Tell me about number two" isn't about the place where the mouse happens to lie.
      const isMeant = Boolean(pointer) && resolvedFrom?.source === 'pointer';
      return isMeant && (viewScale === 'local' || viewScale === 'city') && this.#sendPointerCrop();
    }
    if (viewScale !== 'local' || visible?.length || nearbyPlaces?.length || knownLandmarks?.length) return false;
    return this.#sendRetainedImage('viewport', () => this.#view.capture());
  }

  /** Drops a capture that is under way. */
  beginTurn(): void {
    this.#captureSeq++;
  }

  /** Whether the error only says that an old image was gone already. The service names our event inside `error`. */
  consumeDeleteError({ event_id, error }: ServerEvent): boolean {
    const isOurs = this.#pendingDeletes.delete(error?.event_id) || this.#pendingDeletes.delete(event_id);
    return isOurs || ITEM_GONE_CODES.includes(error?.code);
  }

  reset(): void {
    this.#captureSeq++;
    this.#pendingDeletes.clear();
    this.#lastPointerCrop = this.#lastItemId = this.retainedFrame = null;
  }

  async #sendPointerCrop(): Promise<boolean> {
    const snapshot = this.#voice.pointer?.activeSnapshot();
    if (snapshot?.target !== 'ground' || snapshot === this.#lastPointerCrop) return false;
    const { screenPx, cameraKey, capturedAt = 0 } = snapshot;
    const isValid = () =>
      cameraKey === this.#view.readCameraKey() && Date.now() - capturedAt <= POINTER_CROP_MAX_AGE_MS;
    if (!screenPx || !cameraKey || !isValid()) return false;
    this.#lastPointerCrop = snapshot;
    const wasSent = await this.#sendRetainedImage('crop', async () => {
      const image = await this.#view.capturePointer(screenPx);
      return isValid() ? image : null;
    });
    if (!wasSent && this.#lastPointerCrop === snapshot) this.#lastPointerCrop = null;
    return wasSent;
  }

  async #sendRetainedImage(
    kind: keyof typeof IMAGE_KINDS,
    capture: () => Promise<CapturedImage | null>,
  ): Promise<boolean> {
    const { connection } = this.#voice;
    const sequence = ++this.#captureSeq;
    const image = await capture();
    if (!image || sequence !== this.#captureSeq) return false;

    if (this.#lastItemId) {
      const eventId = freshId('evt_del', '_', 6);
      this.#pendingDeletes.add(eventId);
      const deletion = { type: 'conversation.item.delete', event_id: eventId, item_id: this.#lastItemId };
      connection.sendRealtimeEvent(deletion, 'client.conversation.item.delete.old_viewport');
    }
    const { text, logName } = IMAGE_KINDS[kind];
    const content = [
      { type: 'input_text', text },
      { type: 'input_image', image_url: image.dataUrl, detail: 'high' },
    ];
    const item = { id: freshId('msg', '_', 6), type: 'message', role: 'user', content };
    const wasSent = connection.sendRealtimeEvent({ type: 'conversation.item.create', item }, logName);
    this.#lastItemId = wasSent ? item.id : null;
    this.retainedFrame = wasSent ? { kind, rect: image.rect, cameraKey: this.#view.readCameraKey() } : null;
    return wasSent;
  }
}
