import type { RequestErrorEvent, Resource } from '@cesium/engine';
import { pause } from '../../lib/abort.ts';

/** Google promises three hours of tiles for one request of their root. */
const ROOT_LASTS_MS = 2.5 * 60 * 60_000;
/** A computer that wakes up has no network at first. A tile that fails then would stay away for good. */
const ROOT_TRIES = 5;
const ROOT_PAUSE_MS = 3_000;

/**
 * The addresses of Google's tiles carry a session that ends some hours after their root was asked for. A tile that is
 * refused then asks for the root again, and it and all later ones carry the new session. They also carry the `headers`
 * as these are by then: the root's own `retryCallback` may renew them.
 */
export function keepSession(root: Resource, headers?: Record<string, string>): Resource {
  const { clone, retryCallback } = root;
  let session: string | undefined;
  let renewAt = Date.now() + ROOT_LASTS_MS;
  let renewal: Promise<void> | undefined;

  function update(resource: Resource): Resource {
    if (headers) resource.headers = { ...headers };
    if (session && resource.queryParameters.session) resource.setQueryParameters({ session });
    return resource;
  }

  async function renew(): Promise<void> {
    for (let tries = 1; tries <= ROOT_TRIES; tries++) {
      const askedAt = Date.now();
      const request = update(clone.call(root));
      // The browser may still have the old root.
      const answer = await fetch(request.url, { headers: request.headers, cache: 'reload' }).catch(() => null);
      const found = /[?&]session=([^"&\\]+)/.exec((await answer?.text().catch(() => '')) ?? '');
      if (found) {
        session = decodeURIComponent(found[1]!);
        renewAt = askedAt + ROOT_LASTS_MS;
        return;
      }
      const isRenewed = await retryCallback?.(request, { statusCode: answer?.status });
      if (!isRenewed) await pause(ROOT_PAUSE_MS);
    }
  }

  async function takeNewSession(resource: Resource, { statusCode = 0 }: RequestErrorEvent): Promise<boolean> {
    const refused = resource.queryParameters.session;
    // Browsers hide the status of a refusal that isn't meant for other sites: it reads as 0.
    if (!refused || statusCode >= 500) return false;
    if (Date.now() > renewAt) {
      renewal ??= renew().finally(() => {
        renewal = undefined;
      });
      await renewal;
    }
    return session !== undefined && session !== refused;
  }

  root.retryAttempts = 1;
  root.retryCallback = async (resource: Resource, error: RequestErrorEvent) => {
    const isRenewed = (await takeNewSession(resource, error)) || (await retryCallback?.(resource, error)) === true;
    if (!isRenewed) return false;
    update(resource);
    // In the queue again, it might find no free connection. The engine would take that for a broken tile.
    Object.assign(resource.request, { throttle: false, throttleByServer: false });
    return true;
  };
  return updateCopies(root, update);
}

/** A tile gets its address and headers from its parent, long before it is asked for. Its request is a copy again. */
function updateCopies(resource: Resource, update: (copy: Resource) => Resource): Resource {
  const { clone } = resource;
  resource.clone = (result) => updateCopies(update(clone.call(resource, result)), update);
  return resource;
}
