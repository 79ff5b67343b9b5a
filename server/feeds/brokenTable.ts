const LONGEST_ROW_BYTES = 2_000;

/** A download that broke off looks whole when its length wasn't stated. A CSV table then ends inside a row. */
export function isBrokenOff(csv: Uint8Array): boolean {
  const decode = (bytes: Uint8Array) => new TextDecoder().decode(bytes);
  const [header = ''] = decode(csv.subarray(0, LONGEST_ROW_BYTES)).split('\n', 1);
  const lastRow = decode(csv.subarray(-LONGEST_ROW_BYTES)).split('\n').at(-1)!;
  return lastRow !== '' && (lastRow.endsWith(',') || lastRow.split(',').length < header.split(',').length);
}
