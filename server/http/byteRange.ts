/** One range of bytes; undefined for the whole file, which is also the answer to anything unusual. */
export function readRange(
  { headers }: Request,
  size: number,
  etag: string,
): { start: number; end: number } | 'none' | undefined {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(headers.get('range') ?? '') ?? [];
  const condition = headers.get('if-range');
  if ((from === '' && to === '') || (condition && condition !== etag)) return undefined;
  const start = from === '' ? Math.max(0, size - Number(to)) : Number(from);
  const end = from === '' || to === '' ? size - 1 : Math.min(Number(to), size - 1);
  if (from !== '' && to !== '' && Number(from) > Number(to)) return undefined;
  return start > end ? 'none' : { start, end };
}
