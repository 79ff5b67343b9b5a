import { afterEach, expect, test, vi } from 'vitest';
import { PAGE_ADDRESSES } from '../../contract/pageAddresses.ts';
import { DATA_CREDITS } from '../app/credits/creditTexts.ts';
import { showOsmCredit } from '../app/credits/dataCredits.ts';
import { createBackendClient } from '../app/serverClient/backendClient.ts';
import type { RequestServices } from '../app/serverClient/requestServices.ts';
import { buildSceneStage, createSceneOperations } from './sceneStage.ts';

afterEach(() => vi.restoreAllMocks());

test('the globe comes up while no outside host answers, says so, and leaves nothing behind', async () => {
  const nobody = Object.keys(PAGE_ADDRESSES).map((name) => [name, 'http://127.0.0.1:9']);
  document.body.innerHTML = `
    <script type="application/json" id="zlm-env">${JSON.stringify({ addresses: Object.fromEntries(nobody) })}</script>
    <div id="globe-container" style="width: 300px; height: 200px"></div>
    <p class="loader-status"></p>`;
  const [warn, events] = [vi.spyOn(console, 'warn').mockImplementation(() => {}), vi.fn()];
  window.addEventListener('zlm:map-stack-changed', events);
  const lines: string[] = [];
  const loaderStatus = document.querySelector<HTMLElement>('.loader-status')!;
  new MutationObserver(() => lines.push(loaderStatus.textContent)).observe(loaderStatus, { childList: true });

  const lifetime = new AbortController();
  const cleanups: (() => unknown)[] = [];
  const { viewer, tileset, mapStackController, operations } = await buildSceneStage({
    googleApiKey: 'a-key',
    googleTokens: null,
    cesiumToken: null,
    loaderStatus,
    signal: lifetime.signal,
    defer: (cleanup) => cleanups.push(cleanup),
  });

  expect(tileset).toBeNull();
  expect(viewer.scene.globe.show).toBe(true);
  expect(viewer.imageryLayers).toHaveLength(1);
  expect(mapStackController.getState()).toMatchObject({
    activeId: 'esri-imagery',
    lastError: expect.stringMatching(/^No connection to the map servers; .+ built-in map/),
  });
  expect(lines[0]).toBe('Loading Google 3D Tiles...');
  expect(lines[1]).toMatch(
    /^Google 3D Tiles unavailable \(.+\)\. Loading the keyless globe\.\.\.$|^Initializing systems/,
  );
  expect(events).not.toHaveBeenCalled();
  expect(warn).toHaveBeenCalled();
  expect(Object.keys(operations)).toEqual(
    expect.arrayContaining(['requests', 'surface', 'annotationResolver', 'searchAndFlyTo']),
  );

  viewer.useDefaultRenderLoop = true; // as the last stage does
  const expand = document.querySelector<HTMLElement>('#globe-credits [role=button]')!;
  showOsmCredit(viewer, 'test');
  await vi.waitFor(() => expect(expand.parentElement).toHaveTextContent('© OpenStreetMap'));
  expand.focus();
  expand.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  const lightbox = document.getElementById('globe-credit-lightbox')!;
  await expect.poll(() => lightbox.querySelectorAll('li').length).toBeGreaterThanOrEqual(DATA_CREDITS.length);
  // The one beside the link comes first, since a narrow page cuts it off there.
  expect(lightbox).toHaveTextContent('© OpenStreetMapFlights');
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Close data attribution');
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(lightbox).not.toBeVisible();
  expect(document.activeElement).toBe(expand);

  lifetime.abort();
  for (const cleanUp of cleanups.reverse()) cleanUp();
  expect(viewer.isDestroyed()).toBe(true);
  expect(document.querySelector('canvas, #globe-credits, .cesium-credit-lightbox')).toBeNull();
  expect(window.__GOOGLE_MAPS_API_KEY__).toBeUndefined();
});

test('names the request service that is missing', () => {
  const { signal } = new AbortController();
  const requests = { ...createBackendClient(), summary: {} } as unknown as RequestServices;
  expect(() => createSceneOperations({ requests, signal })).toThrow('Missing application request service: summary');
});
