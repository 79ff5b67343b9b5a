// Makes the simulated Earth's data: `npx tsx scripts/earthData.ts etopo5.cdf ne_10m_rivers_lake_centerlines`
// Heights: ETOPO5 of NOAA's data centre, as packed in Debian's ferret-datasets. Rivers: Natural Earth 10m, as packed
// in Debian's libmagics++-data (name without ending). Lakes: the blue inland of the globe engine's Natural Earth
// pictures. All are in the public domain.
import { readFileSync, writeFileSync } from 'node:fs';
import { contours } from 'd3-contour';
import { PNG } from 'pngjs';
import type { LonLat } from '../contract/geo.ts';
import { inlandShares, readNaturalEarth } from '../world/earth/naturalEarth.ts';

const [heightsPath, riversPath] = process.argv.slice(2) as [string, string];
const target = 'world/earth/packs';
writeFileSync(`${target}/elevation.png`, elevationPicture(readFileSync(heightsPath)));
writeFileSync(`${target}/rivers.json`, JSON.stringify(rivers(riversPath)));
writeFileSync(`${target}/lakes.json`, JSON.stringify(lakes()));

/** One pixel for 10 minutes of arc, from 180° W and 90° N; grey = 255 · √(metres / 8848), sea 0. */
function elevationPicture(file: Buffer) {
  const columns = 4320;
  const firstHeight = 0xcd48; // rows from 90° S, columns from 0° E, big-endian floats
  const height = (column: number, row: number) =>
    Math.max(0, file.readFloatBE(firstHeight + 4 * (row * columns + (column % columns))));
  const picture = new PNG({ width: columns / 2, height: 1080, colorType: 0 });
  for (let y = 0; y < picture.height; y++) {
    for (let x = 0; x < picture.width; x++) {
      const column = 2 * x + columns / 2;
      const row = 2158 - 2 * y;
      const mean =
        (height(column, row) + height(column + 1, row) + height(column, row + 1) + height(column + 1, row + 1)) / 4;
      const grey = Math.round(255 * Math.sqrt(Math.min(1, mean / 8848)));
      picture.data.set([grey, grey, grey, 255], 4 * (y * picture.width + x));
    }
  }
  return PNG.sync.write(picture, { colorType: 0, inputColorType: 6, deflateLevel: 9 });
}

function lakes() {
  const { width, height, colours } = readNaturalEarth();
  const inland = inlandShares(width, height);
  const blueness = Array.from(inland, (share, i) => {
    const [red = 0, green = 0, blue = 0] = colours.subarray(3 * i, 3 * i + 3);
    return share > 0.99 && red < 160 ? blue - green - 6 : -50;
  });
  const [outline] = contours().size([width, height]).thresholds([0])(blueness);
  const place = ([x = 0, y = 0]: number[]) => [
    +((x / width) * 360 - 180).toFixed(3),
    +(90 - (y / height) * 180).toFixed(3),
  ];
  const coordinates = outline!.coordinates
    .filter(([shore = []]) => shore.length > 9 && shore.every(([, y = 0]) => y > height * 0.1 && y < height * 0.8))
    .map((rings) => rings.map((ring) => ring.map(place)));
  return { type: 'MultiPolygon', coordinates };
}

/** `[name, rank, line, …]` per river: rank 0 is the greatest; a line holds thousandths of a degree, each but the first as a difference. */
function rivers(path: string) {
  const shapes = readFileSync(`${path}.shp`);
  const table = readFileSync(`${path}.dbf`);
  const [headerSize, rowSize] = [table.readUInt16LE(8), table.readUInt16LE(10)];
  const result = [];
  for (let at = 100, row = 0; at < shapes.length; at += 8 + 2 * shapes.readInt32BE(at + 4), row++) {
    const record = at + 8;
    if (shapes.readInt32LE(record) !== 3) continue;
    const [parts, points] = [shapes.readInt32LE(record + 36), shapes.readInt32LE(record + 40)];
    const starts = Array.from({ length: parts }, (_, part) => shapes.readInt32LE(record + 44 + 4 * part));
    const lines = starts.map((start, part) => {
      const line: LonLat[] = [];
      for (let point = start; point < (starts[part + 1] ?? points); point++) {
        const position = record + 44 + 4 * parts + 16 * point;
        line.push([shapes.readDoubleLE(position), shapes.readDoubleLE(position + 8)]);
      }
      return simplified(line, 0.006);
    });
    const columns = headerSize + row * rowSize + 1;
    const text = (from: number, length: number) =>
      table
        .toString('utf8', columns + from, columns + from + length)
        .replace(/\0/g, ' ')
        .trim();
    result.push([text(151, 254), Number(text(100, 19)), ...lines.map(differences)]);
  }
  return result;
}

/** The Douglas-Peucker algorithm. */
function simplified(line: LonLat[], tolerance: number): LonLat[] {
  if (line.length < 3) return line;
  const [[ax, ay], [bx, by]] = [line[0]!, line.at(-1)!];
  const length = Math.hypot(bx - ax, by - ay);
  let farthest = 0;
  let index = 0;
  for (let i = 1; i < line.length - 1; i++) {
    const [x, y] = line[i]!;
    const distance = length
      ? Math.abs((bx - ax) * (ay - y) - (ax - x) * (by - ay)) / length
      : Math.hypot(x - ax, y - ay);
    if (distance > farthest) [farthest, index] = [distance, i];
  }
  if (farthest < tolerance) return [line[0]!, line.at(-1)!];
  return [...simplified(line.slice(0, index + 1), tolerance), ...simplified(line.slice(index), tolerance).slice(1)];
}

function differences(line: LonLat[]): number[] {
  let [lastX, lastY] = [0, 0];
  return line.flatMap(([lon, lat]) => {
    const [x, y] = [Math.round(lon * 1000), Math.round(lat * 1000)];
    const step = [x - lastX, y - lastY];
    [lastX, lastY] = [x, y];
    return step;
  });
}
