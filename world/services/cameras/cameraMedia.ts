import { readFile } from 'node:fs/promises';

const STILL_EVERY_MS = 10_000;
const SEGMENT_MS = 2000;
const SEGMENTS_LISTED = 10;

/** A road under a sky, with cars that have moved every ten seconds. */
export async function stillOf(name: string, nowMs: number): Promise<Uint8Array<ArrayBuffer>> {
  const { default: sharp } = await import('sharp');
  const step = Math.floor(nowMs / STILL_EVERY_MS);
  const hash = [...name].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 9973, 7);
  const cars = [0, 1, 2, 3].map((car) => {
    const way = ((hash + step * 17 + car * 26) % 100) / 100;
    const [x, y, size] = [320 + (car % 2 ? 1 : -1) * (8 + 120 * way), 150 + 190 * way, 10 + 56 * way];
    return `<rect x="${x - size / 2}" y="${y - size * 0.6}" width="${size}" height="${size * 0.6}" rx="${size / 8}"
      fill="hsl(${(hash + car * 97) % 360},60%,55%)"/>`;
  });
  const time = new Date(step * STILL_EVERY_MS).toISOString().slice(11, 19);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360">
    <rect width="640" height="360" fill="hsl(${195 + (hash % 30)},55%,72%)"/>
    <rect y="140" width="640" height="220" fill="hsl(${70 + (hash % 60)},25%,38%)"/>
    <path d="M300 140H340L600 360H40Z" fill="#3b3d42"/>
    <path d="M320 140V360" stroke="#eee" stroke-width="3" stroke-dasharray="18 14"/>${cars.join('')}
    <text x="14" y="32" font-family="monospace" font-size="22">${name.replace(/[^\w .-]/g, ' ')} ${time}</text></svg>`;
  return new Uint8Array(await sharp(Buffer.from(svg)).jpeg({ quality: 70 }).toBuffer());
}

/** A streaming server's three steps: a main list, a list with a session in its name, short segments without end. */
export async function streamAt(path: string, nowMs: number): Promise<Response | undefined> {
  const playlist = (lines: string[]) =>
    new Response(['#EXTM3U', '#EXT-X-VERSION:3', ...lines, ''].join('\n'), {
      headers: { 'content-type': 'application/vnd.apple.mpegurl' },
    });
  if (/\/chunklist_w\d+\.m3u8$/.test(path)) return playlist(liveSegments(nowMs));
  if (path.endsWith('.mp4')) return recorded('film.mp4', 'video/mp4');
  if (path.endsWith('.mjpg')) return livePictures(path, nowMs);
  if (path.endsWith('.m3u8'))
    return playlist(['#EXT-X-STREAM-INF:BANDWIDTH=30000', `chunklist_w${(nowMs % 1e6) | 0}.m3u8`]);
  const segment = /\/media_(\d+)\.ts$/.exec(path)?.[1];
  if (segment === undefined) return undefined;
  return recorded(`s${Number(segment) % 3}.mpegts`, 'video/mp2t');
}

async function recorded(file: string, type: string): Promise<Response> {
  const bytes = await readFile(new URL(`stream/${file}`, import.meta.url));
  return new Response(new Uint8Array(bytes), { headers: { 'content-type': type } });
}

/** One JPEG after the other, without end. */
function livePictures(name: string, startMs: number): Response {
  let nowMs = startMs;
  const body = new ReadableStream({
    async pull(controller) {
      controller.enqueue(Buffer.from('--next\r\ncontent-type: image/jpeg\r\n\r\n'));
      controller.enqueue(await stillOf(name, nowMs));
      controller.enqueue(Buffer.from('\r\n'));
      nowMs += STILL_EVERY_MS;
    },
  });
  return new Response(body, { headers: { 'content-type': 'multipart/x-mixed-replace; boundary=next' } });
}

/** Three recorded segments in a loop; their timestamps begin anew each time round. */
function liveSegments(nowMs: number): string[] {
  const first = Math.floor(nowMs / SEGMENT_MS) - SEGMENTS_LISTED;
  const lines = [
    '#EXT-X-TARGETDURATION:2',
    `#EXT-X-MEDIA-SEQUENCE:${first}`,
    `#EXT-X-DISCONTINUITY-SEQUENCE:${Math.floor(first / 3)}`,
  ];
  for (let n = first; n < first + SEGMENTS_LISTED; n++) {
    if (n % 3 === 0 && n > first) lines.push('#EXT-X-DISCONTINUITY');
    lines.push('#EXTINF:2.0,', `media_${n}.ts`);
  }
  return lines;
}
