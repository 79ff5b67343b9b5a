import { expect, test, vi } from 'vitest';
import type { PointerTracker } from '../../tools/local/deixis/pointerTracker.ts';
import type { RealtimeVoiceController } from '../voiceController.ts';
import { ViewportContextSender } from './viewportSender.ts';

test.each([
  ['pointer', true],
  ['referent', false],
])('a look-up by %s sends a picture of the place under the pointer: %s', async (source, isSent) => {
  const snapshot = { target: 'ground', screenPx: { x: 1, y: 1 }, cameraKey: 'here', capturedAt: Date.now() };
  const capturePointer = vi.fn(async () => ({ dataUrl: 'data:image/jpeg;base64,AAAA', rect: null }));
  const voice = {
    connection: { sendRealtimeEvent: () => true },
    pointer: { activeSnapshot: () => snapshot } as unknown as PointerTracker,
  } as unknown as RealtimeVoiceController;
  const sender = new ViewportContextSender(voice, {
    capturePointer,
    capture: async () => null,
    readCameraKey: () => 'here',
  });
  const scene = { basemap: { viewScale: 'local' } };
  const pointer = { latitude: 1, longitude: 2 };
  const answer = { ok: true, action: 'get_entity_context', scope: 'pointer', pointer, scene, resolvedFrom: { source } };
  expect([await sender.sendVisualContextIfUseful(answer), capturePointer.mock.calls.length]).toEqual([
    isSent,
    Number(isSent),
  ]);
});
