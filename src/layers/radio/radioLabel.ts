const MAX_LABEL_LENGTH = 30;

/** A station's name as the globe has room for it: its frequency first, if it tells one. */
export function radioGlobeLabel({ name }: { readonly name: string }): string {
  const { frequency, rest } = splitFrequency(name);
  if (!frequency) return compactRadioLabelText(name, MAX_LABEL_LENGTH);
  const head = `${frequency} FM`;
  return rest ? `${head} — ${compactRadioLabelText(rest, MAX_LABEL_LENGTH - head.length - 3)}` : head;
}

function splitFrequency(name: string): { frequency?: string; rest?: string } {
  const named = [...name.matchAll(/(?<![\d.])(\d{2,3}(?:\.\d{1,2})?)\s*FM\b/gi)].find(
    ([, mhz]) => +mhz! >= 64 && +mhz! <= 108,
  );
  if (named) {
    const rest =
      cleanRadioLabelName(name.slice(0, named.index)) || cleanRadioLabelName(name.slice(named.index + named[0].length));
    return { frequency: named[1], rest };
  }
  const [, mhz, after = ''] = /^(\d{2,3}\.\d{1,2})(?:\s*[-–—]\s*|\s+)(.*)/.exec(name) ?? [];
  return Number(mhz) >= 87.5 && Number(mhz) <= 108
    ? { frequency: mhz, rest: cleanRadioLabelName(after.split(/ [-–—] /)[0]!) }
    : {};
}

function cleanRadioLabelName(text: string): string {
  return text
    .replace(/^[\s|:·–—-]+|[\s|:·–—-]+$/g, '')
    .replace(/\s\([^()]{1,40}\)$/, '')
    .replace(/ FM$/i, '')
    .trim();
}

/** Never cuts through a letter with its accent, or through a flag. */
function compactRadioLabelText(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  const letters = [...new Intl.Segmenter().segment(text)].map(({ segment }) => segment);
  return letters.length > maxLength
    ? `${letters
        .slice(0, maxLength - 1)
        .join('')
        .trimEnd()}…`
    : text;
}
