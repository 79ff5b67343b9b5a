/*
 * Builds a street scene as SVG text and hands it to sharp, with the photo's id and drive choosing
 * the height and colour of the house fronts.
 */
import sharp from 'sharp';
import { chance } from '../earth/noise.ts';
import type { StreetPhoto } from '../earth/streetPhotos.ts';

const WALLS = ['#b9a48c', '#9c6b55', '#c9c3b6', '#7f8a90', '#a88f6a'];

export const photoSize = ({ isPano }: StreetPhoto) => ({ width: 2048, height: isPano ? 1024 : 1536 });

/** A road between house fronts, which differ from one photograph to the next. */
export function drawStreetPhoto(photo: StreetPhoto) {
  const shapes = [`<path d="M-100 0h200v100h-200z" fill="#8d8b84"/><path d="M0 0L75 100H-75z" fill="#4b4d52"/>`];
  for (let house = 0; house < 24; house++) {
    // Houses come in pairs, left and right. Each pair begins where the one before ended: the first
    // spans 100 to 66.7 from the vanishing point, the second 66.7 to 50.
    const [side, near, far] = [house % 2 ? 1 : -1, 100 / (1 + (house >> 1) / 2), 100 / (1.5 + (house >> 1) / 2)];
    const luck = chance((photo.id % 100) + (house >> 1), (photo.drive % 1000) * side, 915);
    const wall = (top: number, foot: number, fill: string) =>
      `<path d="M${side * near} ${near * foot}V${near * top}L${side * far} ${far * top}V${far * foot}z" fill="${fill}"/>`;
    // Luck must stay below 1, or the index would run past the last colour.
    shapes.push(wall(-0.6 - luck, 0.7, WALLS[Math.floor(luck * WALLS.length)]!));
    shapes.push(wall(-0.45, -0.2, '#35424d'), wall(0.1, 0.4, '#35424d'));
    if (side > 0) shapes.push(`<path d="M${-near / 60} ${near}H${near / 60}L0 ${far * 1.1}z" fill="#e8e2c8"/>`);
  }
  const { width, height } = photoSize(photo);
  const picture =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="-100 -100 200 200" ` +
    `preserveAspectRatio="none"><path d="M-100 -100h200v100h-200z" fill="#a9cdec"/>${shapes.join('')}</svg>`;
  return sharp(Buffer.from(picture));
}
