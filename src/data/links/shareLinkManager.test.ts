import { Event } from '@cesium/engine';
import { expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { ShareLinkManager } from './shareLinkManager.ts';

test('a view that never rests keeps no change out of the address', async () => {
  vi.useFakeTimers();
  const replaceState = vi.fn();
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('location', { href: 'http://localhost/' });
  vi.stubGlobal('history', { replaceState });
  const changed = new Event();
  const positionCartographic = { longitude: 0.1, latitude: 0.2, height: 800 };
  const camera = { changed, moveEnd: new Event(), positionCartographic, heading: 0, pitch: -0.5, roll: 0 };
  const links = new ShareLinkManager({ camera } as unknown as GlobeViewer);
  links.onToggleChange(false, false, { mapStack: 'osm' });
  for (let report = 0; report < 10; report++) {
    await vi.advanceTimersByTimeAsync(100);
    changed.raiseEvent();
    links.onStyleChange('noir');
  }
  expect(replaceState).toHaveBeenCalledWith(undefined, '', expect.stringContaining('map=osm'));
  links.destroy();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});
