import Pbf from 'pbf';

/** Makes vector tiles for tests. Points are on the tile's own grid, 4096 wide, and rings needn't repeat their first. */
export interface TestFeature {
  readonly id?: number;
  readonly type: 'point' | 'line' | 'polygon';
  readonly properties?: Readonly<Record<string, string | number | boolean>>;
  /** Lines or rings. */
  readonly parts: readonly (readonly (readonly [x: number, y: number])[])[];
}

export function encodeTestTile(layers: Readonly<Record<string, readonly TestFeature[]>>): Uint8Array<ArrayBuffer> {
  const tile = new Pbf();
  for (const layer of Object.entries(layers)) tile.writeMessage(3, writeLayer, layer);
  return new Uint8Array(tile.finish());
}

function writeLayer([name, features]: [string, readonly TestFeature[]], layer?: Pbf): void {
  const keys: string[] = [];
  const values: (string | number | boolean)[] = [];
  const indexIn = <Item>(list: Item[], item: Item) => (list.includes(item) ? list.indexOf(item) : list.push(item) - 1);

  layer!.writeVarintField(15, 2);
  layer!.writeStringField(1, name);
  for (const feature of features) {
    const tags = Object.entries(feature.properties ?? {}).flatMap(([key, value]) => [
      indexIn(keys, key),
      indexIn(values, value),
    ]);
    layer!.writeMessage(2, writeFeature, { feature, tags });
  }
  for (const key of keys) layer!.writeStringField(3, key);
  for (const value of values) layer!.writeMessage(4, writeValue, value);
}

function writeFeature({ feature, tags }: { feature: TestFeature; tags: number[] }, pbf?: Pbf): void {
  if (feature.id !== undefined) pbf!.writeVarintField(1, feature.id);
  pbf!.writePackedVarint(2, tags);
  pbf!.writeVarintField(3, ['point', 'line', 'polygon'].indexOf(feature.type) + 1);
  const commands: number[] = [];
  let [x, y] = [0, 0];
  for (const part of feature.parts) {
    for (const [index, point] of part.entries()) {
      if (index === 0) commands.push(1 | (1 << 3));
      if (index === 1) commands.push(2 | ((part.length - 1) << 3));
      commands.push(zigzag(point[0] - x), zigzag(point[1] - y));
      [x, y] = point;
    }
    if (feature.type === 'polygon') commands.push(7 | (1 << 3));
  }
  pbf!.writePackedVarint(4, commands);
}

function writeValue(value: string | number | boolean, pbf?: Pbf): void {
  if (typeof value === 'string') pbf!.writeStringField(1, value);
  else if (typeof value === 'boolean') pbf!.writeBooleanField(7, value);
  else pbf!.writeDoubleField(3, value);
}

function zigzag(value: number): number {
  return value < 0 ? -value * 2 - 1 : value * 2;
}
