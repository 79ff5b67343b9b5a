import { beforeEach, expect, test, vi } from 'vitest';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import {
  getRenderGovernorDiagnostics,
  governorRequestRender,
  holdContinuousRender,
  installRenderGovernor,
  releaseContinuousRender,
  uninstallRenderGovernor,
} from './renderGovernor.ts';

function createViewer() {
  const scene = { requestRenderMode: false, maximumRenderTimeChange: 0, requestRender: vi.fn() };
  return { scene, viewer: { scene } as unknown as GlobeViewer };
}

let installed: GlobeViewer | undefined;
function install() {
  const created = createViewer();
  installed = created.viewer;
  installRenderGovernor(created.viewer);
  return created;
}

beforeEach(() => {
  if (installed) uninstallRenderGovernor(installed);
});

test('draws every frame while anybody holds it, and one more when the last lets go', () => {
  holdContinuousRender('flights'); // before anything is governed
  const { scene } = install();
  expect(scene).toMatchObject({ requestRenderMode: false, maximumRenderTimeChange: Number.POSITIVE_INFINITY });

  holdContinuousRender('flights');
  holdContinuousRender('cctv-projection');
  expect(getRenderGovernorDiagnostics()).toMatchObject({ mode: 'continuous', holds: ['cctv-projection', 'flights'] });
  releaseContinuousRender('flights');
  releaseContinuousRender('never-held');
  releaseContinuousRender('');
  expect(scene.requestRenderMode).toBe(false);
  expect(scene.requestRender).not.toHaveBeenCalled();

  releaseContinuousRender('cctv-projection');
  expect(scene.requestRenderMode).toBe(true);
  expect(scene.requestRender).toHaveBeenCalledOnce();
});

test('logs why an idle globe draws, the last sixteen requests', () => {
  governorRequestRender('too early');
  const { scene } = install();
  for (let i = 1; i <= 17; i++) governorRequestRender(`request ${i}`);
  holdContinuousRender('orbit');
  governorRequestRender('drawn anyway');

  const reasons = getRenderGovernorDiagnostics().recentRequests.map(({ reason }) => reason);
  expect(reasons).toHaveLength(16);
  expect([reasons[0], reasons[15]]).toEqual(['request 2', 'request 17']);
  expect(scene.requestRender).toHaveBeenCalledTimes(1 + 17 + 1); // one when it was installed idle
});

test('is given up by the governed viewer alone', () => {
  const { viewer } = install();
  holdContinuousRender('orbit');
  uninstallRenderGovernor(createViewer().viewer);
  expect(getRenderGovernorDiagnostics()).toMatchObject({ installed: true, holds: ['orbit'] });
  uninstallRenderGovernor(viewer);
  expect(getRenderGovernorDiagnostics()).toEqual({ installed: false, mode: 'idle', holds: [], recentRequests: [] });
  expect(() => installRenderGovernor({} as GlobeViewer)).toThrow('requires a globe viewer');
});
