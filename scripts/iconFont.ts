import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { convert } from 'fontverter';
import * as harfbuzz from 'harfbuzzjs';
import subsetFont from 'subset-font';
import type { Plugin } from 'vite';

const FONT = 'material-symbols/material-symbols-outlined.woff2';
/** Any word alone between quotes or tags may be an icon's name. A false find costs some 120 bytes. */
const WORD = /["'`>]\s*([a-z0-9_]{2,})\s*["'`<]/g;

/**
 * Puts the icon font into the stylesheet that names it, cut from 4 MB down to the icons in use. Whoever wants an icon
 * writes its name, in markup, style or script; as the font comes with the style, that name is never seen as text.
 */
export function iconFont(): Plugin {
  let root = '';
  let cut: { icons: string; url: Promise<string> } | undefined;
  let findIcons: Promise<(words: Iterable<string>) => string> | undefined;

  return {
    name: 'icon-font',
    enforce: 'pre',
    configResolved(config) {
      root = config.root;
    },
    transform: {
      filter: { id: /\.css/, code: FONT },
      async handler(code) {
        const font = readFileSync(join(root, 'node_modules', FONT));
        const words = new Set<string>();
        for (const file of pageSources(join(root, 'src'))) {
          this.addWatchFile(file);
          for (const [, word] of readFileSync(file, 'utf8').matchAll(WORD)) words.add(word!);
        }
        findIcons ??= iconFinder(font);
        const icons = (await findIcons)(words);
        if (icons !== cut?.icons) cut = { icons, url: cutFont(font, icons) };
        return code.replace(FONT, await cut.url);
      },
    },
  };
}

function pageSources(folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => /\.(html|css|ts)$/.test(name) && !name.endsWith('.test.ts'))
    .sort()
    .map((name) => join(folder, name));
}

/** Gives the characters of the icons among some words: the font draws an icon's name as one glyph. */
async function iconFinder(woff2: Buffer): Promise<(words: Iterable<string>) => string> {
  const face = new harfbuzz.Face(new harfbuzz.Blob(await convert(woff2, 'truetype')));
  const font = new harfbuzz.Font(face);
  const characters = new Map<number | undefined, string>();
  for (const code of face.collectUnicodes()) characters.set(font.nominalGlyph(code), String.fromCodePoint(code));

  return (words) => {
    const icons = new Set<string>();
    for (const word of words) {
      const text = new harfbuzz.Buffer();
      text.addText(word);
      text.guessSegmentProperties();
      harfbuzz.shape(font, text);
      const glyphs = text.getGlyphInfos();
      if (glyphs.length === 1) icons.add(characters.get(glyphs[0]!.codepoint) ?? '');
    }
    return [...icons].sort().join('');
  };
}

async function cutFont(woff2: Buffer, icons: string): Promise<string> {
  const font = await subsetFont(woff2, `abcdefghijklmnopqrstuvwxyz0123456789_${icons}`, {
    targetFormat: 'woff2',
    noLayoutClosure: true, // the letters would otherwise bring back every icon they can spell
    variationAxes: { FILL: { min: 0, max: 1 }, wght: 300, GRAD: 0, opsz: 20 },
  });
  return `data:font/woff2;base64,${font.toString('base64')}`;
}
