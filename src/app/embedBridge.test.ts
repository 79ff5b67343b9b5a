import { Event as EngineEvent } from '@cesium/engine';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { normalizeView } from '../data/links/viewLinks.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';
import {
  applyEmbedView,
  describeRenderError,
  type EmbedBridgeOptions,
  type EmbedView,
  startEmbedBridge,
} from './embedBridge.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const VIEW: EmbedView = {
  camera: { lat: 1, lon: 2, altitude_m: 3000, heading_deg: 0, pitch_deg: -90 },
  layers: [],
  style: null,
  map: null,
  follow: null,
  annotations: [],
};

function tools(enabled: string[] = [], answers: Record<string, () => unknown> = {}) {
  const calls: string[] = [];
  const layers = new Map(['traffic', 'flights', 'satellites'].map((id) => [id, {}]));
  const flyTo = vi.fn(({ complete }: { complete(): void }) => {
    calls.push('camera');
    complete();
  });
  return {
    calls,
    viewer: { camera: { flyTo }, isDestroyed: () => false } as unknown as GlobeViewer,
    dataManager: { layers, isEnabled: (id: string) => enabled.includes(id) },
    run: async (name: string, args: Record<string, unknown>) => {
      calls.push([name, ...Object.values(args)].join(' '));
      return answers[name]?.() ?? { ok: true };
    },
  };
}

describe('a view', () => {
  test('changes only what differs', async () => {
    const page = tools(['traffic', 'flights'], { set_map_stack: () => ({ ok: false, error: 'No such map' }) });
    const steps = await applyEmbedView({ ...VIEW, map: 'osm', layers: ['flights', 'satellites'] }, page);
    expect(page.calls).toEqual([
      'set_map_stack osm',
      'set_layer_visibility traffic false',
      'set_layer_visibility satellites true',
      'stop_tracking',
      'clear_annotations',
      'camera',
    ]);
    expect(steps[0]).toEqual({ step: 'set_map_stack', ok: false, error: 'No such map' });
    expect(steps.slice(1).every(({ ok }) => ok)).toBe(true);
  });

  test('names a layer that was refused', async () => {
    const page = tools([], { set_layer_visibility: () => ({ ok: false, error: 'Busy' }) });
    const steps = await applyEmbedView({ ...VIEW, layers: ['traffic'] }, page);
    expect(steps[0]).toEqual({ step: 'set_layer_visibility', ok: false, error: 'traffic: Busy' });
  });

  test('ends a context mode first, so that the layers it gives back are switched off too', async () => {
    const enabled = ['satellites'];
    const page = tools(enabled, { set_context_mode: () => void enabled.splice(0, 1, 'traffic') });
    await applyEmbedView({ ...VIEW, layers: ['flights'] }, { ...page, hasSavedLayers: () => true });
    expect(page.calls.slice(0, 3)).toEqual([
      'set_context_mode off',
      'set_layer_visibility traffic false',
      'set_layer_visibility flights true',
    ]);
  });

  test('leaves the cockpit, lets an anchor layer go first, and draws its marks where the camera then is', async () => {
    const page = tools();
    const annotations = [{ type: 'pin' }];
    const layers = ['flights', 'rocket-launches'];
    await applyEmbedView({ ...VIEW, layers, annotations }, { ...page, isInCockpit: () => true });
    expect(page.calls).toEqual([
      'control_cockpit exit',
      'set_layer_visibility rocket-launches true',
      'set_layer_visibility flights true',
      'stop_tracking',
      'clear_annotations',
      'camera',
      'annotate_map [object Object] true',
    ]);
  });

  test.each([
    [3, ['camera', 'track_entity abc flights', 'track_entity abc flights', 'control_cockpit enter flights'], true],
    [99, ['camera', ...Array(19).fill('track_entity abc flights')], false],
  ])('waits for what it follows: found at try %i', async (foundAt, later, ok) => {
    let tries = 0;
    const page = tools(['flights'], {
      track_entity: () => {
        tries += 1;
        if (tries === 1) throw new Error('not yet');
        return { ok: tries === foundAt };
      },
    });
    const follow = { kind: 'aircraft', id: 'abc', cockpit: true } as const;
    const applied = applyEmbedView({ ...VIEW, layers: ['flights'], follow }, page);
    await vi.runAllTimersAsync();
    expect(page.calls).toEqual(['clear_annotations', 'track_entity abc flights', ...later]);
    expect(await applied).toContainEqual({ step: 'follow', ok });
  });
});

describe('the page around it', () => {
  /** A page with another around it. */
  function embed(options: Partial<EmbedBridgeOptions> = {}, search = '?embed=1') {
    const parent = { postMessage: vi.fn() };
    const classList = { add: vi.fn() };
    const windowRef = Object.assign(new EventTarget(), { parent, document: { body: { classList } } });
    const shell = { initialRestorePromise: Promise.resolve(), setCleanView: vi.fn() };
    const page = tools();
    const stop = startEmbedBridge({
      ...page,
      shell,
      normalizeView: (view) => {
        if (!view) throw new TypeError('A view needs a camera lat and lon');
        return view as EmbedView;
      },
      parseHashAnnotations: (params) => (params.has('an') ? [{ type: 'pin' }] : []),
      location: { origin: 'https://globe.example', search, hash: '' },
      windowRef: windowRef as unknown as Window,
      ...options,
    });
    const send = (data: unknown, origin = 'https://globe.example', source: unknown = parent) =>
      windowRef.dispatchEvent(Object.assign(new Event('message'), { data, origin, source }));
    return { ...page, parent, shell, classList, send, stop, heard: () => parent.postMessage.mock.calls };
  }

  test('hears when the globe is ready, and gets its views in order', async () => {
    let restored = () => {};
    const initialRestorePromise = new Promise<void>((resolve) => {
      restored = resolve;
    });
    const page = embed({ shell: { initialRestorePromise, setCleanView: vi.fn() } });
    page.send({ type: 'zlm:view', id: 1, view: { ...VIEW, map: 'osm' } });
    page.send({ type: 'zlm:view', id: 2, view: { ...VIEW, map: 'photoreal' } });
    page.send({ type: 'zlm:view', id: 'bad' });
    page.send({ type: 'other' });
    await vi.runAllTimersAsync();
    const error = 'A view needs a camera lat and lon';
    expect(page.heard()).toEqual([
      [{ type: 'zlm:view-applied', id: 'bad', ok: false, error }, 'https://globe.example'],
    ]);
    expect(page.calls).toEqual([]);

    restored();
    await vi.runAllTimersAsync();
    expect(page.calls.filter((call) => call.startsWith('set_map_stack'))).toEqual([
      'set_map_stack osm',
      'set_map_stack photoreal',
    ]);
    expect(page.heard().slice(1)).toEqual([
      [{ type: 'zlm:ready' }, '*'],
      [expect.objectContaining({ type: 'zlm:view-applied', id: 1, ok: true }), 'https://globe.example'],
      [expect.objectContaining({ type: 'zlm:view-applied', id: 2, ok: true }), 'https://globe.example'],
    ]);
  });

  test('hears which layers the globe does not know', async () => {
    const page = embed({ normalizeView });
    page.send({ type: 'zlm:view', view: { camera: { lat: 1, lon: 2 }, layers: ['flights', 'nonsense'] } });
    await vi.runAllTimersAsync();
    const error = 'Unknown data layers: nonsense';
    const steps = expect.arrayContaining([{ step: 'set_layer_visibility', ok: false, error }]);
    expect(page.heard().at(-1)![0]).toMatchObject({ ok: false, steps });
    expect(page.calls).toContain('set_layer_visibility flights true');
  });

  test('moves nothing unless it may', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const page = embed({ embedOrigins: ['https://friend.example'] });
    const view = { type: 'zlm:view', view: VIEW };
    page.send(view, 'https://stranger.example');
    page.send(view, 'https://stranger.example');
    page.send(view, 'null');
    page.send(view, 'https://globe.example', { postMessage() {} });
    await vi.runAllTimersAsync();
    expect(page.calls).toEqual([]);
    expect(warn).toHaveBeenCalledTimes(2);
    const error = "The setting ZLM_EMBED_ORIGINS doesn't name https://stranger.example";
    const refusal = { type: 'zlm:view-applied', id: null, ok: false, error };
    expect(page.heard()).toContainEqual([refusal, 'https://stranger.example']);

    page.send(view, 'https://friend.example');
    await vi.runAllTimersAsync();
    expect(page.calls).toContain('camera');
    expect(page.heard().at(-1)![1]).toBe('https://friend.example');
    page.stop();
    page.send(view);
    await vi.runAllTimersAsync();
    expect(page.calls.filter((call) => call === 'camera')).toHaveLength(1);
  });

  test('is not needed for the marks of an address', async () => {
    const location = { origin: 'https://globe.example', search: '', hash: '#an=1' };
    const page = embed({ location });
    await vi.runAllTimersAsync();
    expect(page.calls).toEqual(['annotate_map [object Object]']);
    expect(
      [page.classList.add, page.shell.setCleanView, page.parent.postMessage].every((f) => !f.mock.calls.length),
    ).toBe(true);
  });

  test('may be the same document, which then may not stop the drawing', () => {
    vi.stubGlobal('ZLM_EMBED_INLINE', true);
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const renderError = new EngineEvent();
    const render = vi.fn();
    const viewer = { scene: { renderError }, resize() {}, render, isDestroyed: () => false } as unknown as GlobeViewer;
    const windowRef = Object.assign(new EventTarget(), {
      document: { body: { classList: { add() {} } } },
      requestAnimationFrame: () => 1, // never comes
      cancelAnimationFrame() {},
      postMessage() {},
      setInterval,
      clearInterval,
    });
    const { stop } = embed({ viewer, windowRef: windowRef as unknown as Window }, '');
    vi.advanceTimersByTime(240);
    expect(render).not.toHaveBeenCalled();
    vi.advanceTimersByTime(330);
    expect(render.mock.calls.length).toBeGreaterThan(8);
    renderError.raiseEvent({}, new RangeError('broken'));
    renderError.raiseEvent({}, new RangeError('broken'));
    const drawn = render.mock.calls.length;
    vi.advanceTimersByTime(330);
    expect(render).toHaveBeenCalledTimes(drawn);
    expect(log.mock.calls).toEqual([['[Zelmora panel] render error:', expect.stringMatching(/^RangeError: broken\n/)]]);
    stop();
    expect(vi.getTimerCount()).toBe(0);
  });
});

test('anything thrown can be described', () => {
  const circle: Record<string, unknown> = {};
  circle.self = circle;
  expect([{ code: 7 }, 'text', undefined, circle].map(describeRenderError)).toEqual([
    '{"code":7}',
    '"text"',
    'undefined',
    '[object Object]',
  ]);
});
