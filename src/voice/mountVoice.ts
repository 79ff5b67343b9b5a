import type { DataManager } from '../data/manager/dataManager.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import type { RadioLayer } from '../layers/radio/radioLayer.ts';
import type { AnnotationsManager } from '../scenes/annotations/annotationsManager.ts';
import { layerOf } from '../tools/local/contacts.ts';
import { cameraKey } from '../tools/local/deixis/cameraKey.ts';
import type { VoiceTools } from '../tools/local/voiceCommands.ts';
import { isActiveStatus } from './session/sessionEvents.ts';
import { VoiceSession } from './session/voiceSession.ts';
import { capturePointerCrop, captureViewport } from './viewport/capture.ts';
import { RealtimeVoiceController } from './voiceController.ts';
import { PointerReticle } from './widget/pointerReticle.ts';
import { VoiceCard } from './widget/voiceCard.ts';
import { createVoiceControl } from './widget/voiceControl.ts';

export interface MountVoiceOptions extends VoiceTools {
  readonly viewer: GlobeViewer;
  readonly dataManager: DataManager;
  readonly annotations?: Pick<AnnotationsManager, 'onOutlineEvent'>;
  /** Shows a message on the page. */
  readonly notify?: (text: string) => void;
  /** The application's end. */
  readonly signal?: AbortSignal;
}

export interface VoiceHandle extends RealtimeVoiceController, Omit<VoiceTools, 'pointer'> {
  readonly pointer: VoiceTools['pointer'];
  readonly session: VoiceSession;
  readonly voiceCard: VoiceCard;
}

declare global {
  interface Window {
    __zlmVoiceCommands?: VoiceHandle;
  }
}

/** Puts the voice on the page. No call is made until the user presses the button or holds Space. */
export function mountRealtimeVoice(options: MountVoiceOptions): VoiceHandle {
  const { viewer, dataManager, annotations, runner, pointer, referents, notify, signal } = options;
  window.__zlmVoiceCommands?.stop({ removeUi: true });
  const ui = createVoiceControl();
  const voiceCard = new VoiceCard(ui.root);
  const reticle = new PointerReticle(viewer.scene.canvas);
  const view = {
    capture: () => captureViewport(viewer.scene),
    capturePointer: (screenPx: { x: number; y: number }) => capturePointerCrop(viewer.scene, screenPx),
    readCameraKey: () => cameraKey(viewer),
  };
  const radioLayer = layerOf<RadioLayer>(dataManager, 'radio');
  const session = new VoiceSession({
    runner,
    signal,
    createAdapter: (context) =>
      new RealtimeVoiceController({ ...context, ui, view, pointer, dataManager, radioLayer, notify }),
  });
  const handle: VoiceHandle = Object.assign(session.adapter, { session, voiceCard, runner, pointer, referents });
  const { lifetime, input, cost } = handle;

  session.subscribe((event) => {
    voiceCard.handle(event);
    reticle.handle(event);
    if (event.type !== 'state' || isActiveStatus(event.state)) return;
    pointer.clear();
    referents.clear();
    runner.resetConversation();
  });
  const stopFollowingOutlines = annotations?.onOutlineEvent((outline) => {
    voiceCard.handle({ type: 'outline', ...outline });
    session.sendMapEvent({ type: 'map_annotation_outline', ...outline });
  });

  lifetime.listen(ui.button, 'click', () => {
    if (input.spaceKeyHeld) return;
    if (session.isActive()) session.stop();
    else void session.start({ pushToTalk: false });
  });
  lifetime.listen(ui.tierButton, 'click', () => cost.toggleVoiceTier());
  input.bindPushToTalkShortcut(lifetime);

  window.__zlmVoiceCommands = handle;
  lifetime.add(() => {
    delete window.__zlmVoiceCommands;
    stopFollowingOutlines?.();
    reticle.hide();
    voiceCard.destroy();
    runner.dispose();
    ui.root.remove();
  });
  return handle;
}
