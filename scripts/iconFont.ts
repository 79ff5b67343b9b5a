import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { convert } from 'fontverter';
import * as harfbuzz from 'harfbuzzjs';
import subsetFont from 'subset-font';
import type { Plugin } from 'vite';

const FONT = 'material-symbols/material-symbols-outlined.woff2';
const SOURCE = /(?<!\.test)\.(html|css|ts)$/;
/** Any word alone between quotes or tags may be an icon's name. A false find costs some 120 bytes. */
const WORD = /["'`>]\s*([a-z0-9_]{2,})\s*["'`<]/g;

/**
 * Puts the icon font into the stylesheet that names it, cut from 4 MB down to the icons in use. Whoever wants an icon
 * writes its name, in markup, style or script; as the font comes with the style, that name is never seen as text.
 */
export function iconFont(): Plugin {
  let sources = '';
  let findIcons: Promise<(text: string) => string[]> | undefined;
  let cut: { icons: string; url: Promise<string>; stylesheet: string } | undefined;

  return {
    name: 'icon-font',
    enforce: 'pre',
    configResolved({ root }) {
      sources = join(root, 'src');
    },
    transform: {
      filter: { id: /\.css/, code: FONT },
      async handler(code, id) {
        const font = readFileSync(join(sources, '../node_modules', FONT));
        findIcons ??= iconFinder(font);
        const icons = (await findIcons)(readSources(sources)).join('');
        if (icons !== cut?.icons) cut = { icons, url: cutFont(font, icons), stylesheet: id.split('?')[0]! };
        return code.replace(FONT, await cut.url);
      },
    },
    /** Cuts the font anew when a file comes to name an icon that it lacks. */
    async hotUpdate({ type, file, modules, read }) {
      if (!cut || !findIcons || type === 'delete' || !file.startsWith(sources) || !SOURCE.test(file)) return;
      const icons = (await findIcons)(await read());
      if (icons.every((icon) => cut!.icons.includes(icon))) return;
      return [...modules, ...(this.environment.moduleGraph.getModulesByFile(cut.stylesheet) ?? [])];
    },
  };
}

function readSources(folder: string): string {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => SOURCE.test(name))
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .join('\n');
}

/** Finds the characters of the icons that a text names: the font draws an icon's name as one glyph. */
async function iconFinder(woff2: Buffer): Promise<(text: string) => string[]> {
  const face = new harfbuzz.Face(new harfbuzz.Blob(await convert(woff2, 'truetype')));
  const font = new harfbuzz.Font(face);
  const characters = new Map<number | undefined, string>();
  for (const code of face.collectUnicodes()) characters.set(font.nominalGlyph(code), String.fromCodePoint(code));

  const iconNamed = (word: string) => {
    const text = new harfbuzz.Buffer();
    text.addText(word);
    text.guessSegmentProperties();
    harfbuzz.shape(font, text);
    const [glyph, ...others] = text.getGlyphInfos();
    return others.length === 0 ? characters.get(glyph?.codepoint) : undefined;
  };
  return (text) => {
    const words = new Set([...text.matchAll(WORD)].map(([, word]) => word!));
    return [...new Set([...words].map(iconNamed))].filter((icon) => icon !== undefined).sort();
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
