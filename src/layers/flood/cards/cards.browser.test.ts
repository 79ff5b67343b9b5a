import { expect, test, vi } from 'vitest';
import type { FloodMedia } from '../../../../contract/floodEvent.ts';
import { renderGovernor } from '../../../app/renderGovernor.ts';
import { pause } from '../../../lib/abort.ts';
import { testPack } from '../testing/testFlood.ts';
import { openEvidenceFrame } from './evidenceFrame.ts';
import { LocalClip } from './localClip.ts';

// The pack's files are made here, and have addresses of their own.
vi.mock('../../../../contract/floodEvent.ts', async (original) => ({
  ...(await original<object>()),
  floodPackUrl: (path: string) => path,
}));

function filled(color: string, canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 64 })) {
  Object.assign(canvas.getContext('2d')!, { fillStyle: color }).fillRect(0, 0, 64, 64);
  return canvas;
}

async function greenVideo(): Promise<Blob> {
  const canvas = filled('lime');
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
  const parts: Blob[] = [];
  recorder.ondataavailable = ({ data }) => data.size > 0 && parts.push(data);
  recorder.start(50);
  while (parts.length < 4) await pause(30).then(() => filled('lime', canvas));
  await new Promise((onstop) => Object.assign(recorder, { onstop }).stop());
  return new Blob(parts, { type: 'video/webm' });
}

test('a card shows its poster, then its clip, then its poster again', async () => {
  const media: FloodMedia = {
    posterPath: filled('red').toDataURL(),
    videoPath: URL.createObjectURL(await greenVideo()),
  };
  const observation = testPack(media).evidenceSpine[0]!;
  const on = new AbortController();
  const frame = openEvidenceFrame(observation, renderGovernor, on.signal);
  const middle = () =>
    expect.poll(
      () => [...frame.frame!.getContext('2d')!.getImageData(168, 225, 1, 1).data].map((value) => value > 127),
      { timeout: 20_000 },
    );
  await middle().toEqual([true, false, false, true]);

  const entry = { observation, activationProgress: 0, deactivationProgress: 0.1 };
  const clip = new LocalClip({ entry, frame, onReady: () => clip.follow(0, 'autoplay') });
  await middle().toEqual([false, true, false, true]);
  clip.unload();
  await middle().toEqual([true, false, false, true]);
  on.abort();
  expect(frame.frame).toBeNull();
});
