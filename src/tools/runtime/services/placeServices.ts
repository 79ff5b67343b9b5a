/** Place search and routes. Unlike the layers' clients, these keep a rate limit's retry time for the model. */
import type { LatLon } from '../../../../contract/geo.ts';
import type { LatitudeLongitude, PlacesAnswer, RouteAnswer, RouteProfile } from '../../../../contract/places.ts';
import { responseToolError, ToolError } from '../toolError.ts';

type Call = { signal?: AbortSignal };
type Circle = LatitudeLongitude & { readonly radiusM: number };

export function createPlaceSearchService({ fetchImpl }: { fetchImpl: typeof fetch }) {
  async function ask(path: string, words: { q?: string }, circle: Circle, { signal }: Call): Promise<PlacesAnswer> {
    const around = { lat: String(circle.latitude), lon: String(circle.longitude), radiusM: String(circle.radiusM) };
    const response = await fetchImpl(`/api/google/${path}?${new URLSearchParams({ ...words, ...around })}`, { signal });
    const body = await readBody<PlacesAnswer>(response, signal);
    if (!response.ok) throw responseToolError(response, 'Place search');
    // An unreadable answer is not an empty one.
    if (!body) throw new ToolError('malformed', 'Malformed place search response');
    return { configured: body.configured !== false, places: Array.isArray(body.places) ? body.places : [] };
  }
  return {
    search: (q: string, circle: Circle, call: Call = {}) => ask('text-search', { q }, circle, call),
    nearby: (circle: Circle, call: Call = {}) => ask('nearby-places', {}, circle, call),
  };
}

export function createRouteService({ fetchImpl }: { fetchImpl: typeof fetch }) {
  return {
    /** That there is no route is an answer, not a failure. */
    async route(points: readonly LatLon[], profile: RouteProfile, { signal }: Call = {}): Promise<RouteAnswer> {
      const coords = points.map(({ lat, lon }) => `${lon.toFixed(6)},${lat.toFixed(6)}`).join(';');
      const response = await fetchImpl(`/api/route?${new URLSearchParams({ profile, coords })}`, { signal });
      const body = await readBody<RouteAnswer>(response, signal);
      if (!response.ok && response.status !== 400) throw responseToolError(response, 'Routing');
      if (body?.ok === false || !response.ok)
        return { ok: false, error: (body?.ok === false && body.error) || 'no route found' };
      if (!body) throw new ToolError('malformed', 'Malformed routing response');
      return body;
    },
  };
}

async function readBody<Body>(response: Response, signal?: AbortSignal): Promise<Body | null> {
  const body = await response.json().catch(() => null);
  signal?.throwIfAborted();
  return body;
}
