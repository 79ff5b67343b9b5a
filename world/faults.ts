import { setTimeout as wait } from 'node:timers/promises';
import type { Fault, World } from './service.ts';

export async function answerWithFault(
  fault: Fault,
  request: Request,
  world: World,
  answer: (world: World) => Promise<Response>,
): Promise<Response> {
  switch (fault.kind) {
    case 'hang':
      return new Promise(() => {});
    case 'refuse':
      return new Response('Refused', {
        status: fault.status,
        headers: fault.retryAfterS === undefined ? {} : { 'retry-after': String(fault.retryAfterS) },
      });
    case 'nonsense': {
      const { headers } = await answer(world);
      return new Response('\u0000{<]~ not what you asked for', {
        headers: { 'content-type': headers.get('content-type') ?? 'text/plain' },
      });
    }
    case 'answer':
      return new Response(fault.body, { headers: { 'content-type': 'application/json' } });
    case 'endless':
      return new Response(endless(), { headers: { 'content-type': 'application/json' } });
    case 'slow':
      await wait(fault.delayMs, undefined, { signal: request.signal });
      return answer(world);
    case 'old':
      return answer(worldUnder(fault, world));
  }
}

/** The world as a service sees it: under the fault `old`, its clock is set back. */
export function worldUnder(fault: Fault | undefined, world: World): World {
  if (fault?.kind !== 'old') return world;
  return { ...world, clock: { now: () => world.clock.now() - fault.ageMs } };
}

/** An endless stream of spaces. */
function endless(): ReadableStream<Uint8Array> {
  const blanks = new Uint8Array(65_536).fill(32);
  return new ReadableStream({ pull: (controller) => controller.enqueue(blanks) });
}
