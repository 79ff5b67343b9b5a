/*
 * Draws texts on a canvas as filled outlines of letters. Each text is laid out round its middle
 * with the same advance for every letter, then turned and scaled. Outlines are taken from the
 * fonts once for each letter and kept, and the fonts themselves are read when the first letter is
 * needed.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import opentype, { type Font } from 'opentype.js';
import type { Canvas, Colour } from './canvas.ts';

export interface Text {
  readonly text: string;
  /** The middle, in widths of the picture. */
  readonly x: number;
  readonly y: number;
  /** Radians, clockwise. */
  readonly angle?: number;
}

/** Writes all texts of one style at once. */
export function write(
  canvas: Canvas,
  texts: readonly Text[],
  { sizePx, colour, halo }: { sizePx: number; colour: Colour; halo?: Colour },
): void {
  const outlines = texts.flatMap((text) => outline(text, sizePx / canvas.size));
  if (halo) {
    // Repeats the first point so that the line closes. The halo has to be painted before the
    // letters are collected, as they belong on top.
    for (const path of outlines) canvas.line([...path, path[0]!, path[1]!], 2.6);
    canvas.fill(halo, 0.85);
  }
  for (const path of outlines) canvas.polygon(path);
  canvas.fill(colour);
}

/** Width of a text, in heights of the letters. */
export const textWidth = (text: string) => text.length * 0.6;

function outline({ text, x, y, angle = 0 }: Text, size: number): number[][] {
  const [cosine, sine] = [Math.cos(angle) * size, Math.sin(angle) * size];
  const start = -textWidth(text) / 2;
  return [...text].flatMap((letter, i) =>
    shapeOf(letter).map((shape) => {
      const path: number[] = [];
      for (let at = 0; at < shape.length; at += 2) {
        // Three letters are 1.8 wide and start at -0.9, -0.3 and 0.3. As y grows downwards, adding
        // 0.36 puts the baseline below the middle.
        const [u, v] = [shape[at]! + start + i * 0.6, shape[at + 1]! + 0.36];
        path.push(x + u * cosine - v * sine, y + u * sine + v * cosine);
      }
      return path;
    }),
  );
}

/**
 * Handed out without copying, so callers must not change the paths.
 */
const shapes = new Map<string, number[][]>();

/** A letter's outlines for a height of 1, curves cut into short lines. */
function shapeOf(letter: string): number[][] {
  let shape = shapes.get(letter);
  if (shape) return shape;
  shape = [];
  fonts ??= ['latin', 'latin-ext'].map(readFont);
  // Glyph 0 stands for a missing letter. If neither font has it, the shape stays empty and only
  // its space is left.
  const font = fonts.find((candidate) => candidate.charToGlyph(letter).index > 0);
  let path: number[] = [];
  for (const command of font?.charToGlyph(letter).getPath(0, 0, 1).commands ?? []) {
    if (command.type === 'M') {
      path = [command.x, command.y];
      shape.push(path);
    } else if (command.type === 'L') {
      path.push(command.x, command.y);
    } else if (command.type === 'Q' || command.type === 'C') {
      const [fromX, fromY] = path.slice(-2) as [number, number];
      const [x1, y1] = [command.x1, command.y1];
      const [x2, y2] = command.type === 'C' ? [command.x2, command.y2] : [x1, y1];
      // At t = 1 the weights are 0, 0, 0, 1, so each curve ends on its end point, where the next
      // command picks up.
      for (const t of [0.33, 0.67, 1]) {
        const s = 1 - t;
        const weights =
          command.type === 'C' ? [s ** 3, 3 * s * s * t, 3 * s * t * t, t ** 3] : [s * s, 2 * s * t, 0, t * t];
        path.push(
          weights[0]! * fromX + weights[1]! * x1 + weights[2]! * x2 + weights[3]! * command.x,
          weights[0]! * fromY + weights[1]! * y1 + weights[2]! * y2 + weights[3]! * command.y,
        );
      }
    }
  }
  shapes.set(letter, shape);
  return shape;
}

let fonts: Font[] | undefined;

function readFont(letters: string): Font {
  const path = `@fontsource/jetbrains-mono/files/jetbrains-mono-${letters}-500-normal.woff`;
  const file = readFileSync(createRequire(import.meta.url).resolve(path));
  // A Buffer can be a view into a larger block of memory, so just the file's own bytes are cut
  // out.
  return opentype.parse(file.buffer.slice(file.byteOffset, file.byteOffset + file.byteLength));
}
