import type { OutputItem } from '../realtime/protocol.ts';

/** Words that make a spoken answer longer without making it better. */
// biome-ignore format: a table
const HEDGE_PHRASES = [
  'keep in mind', "it's worth noting", 'it is worth noting', 'please note', 'note that', 'based on the data available',
  'based on the available data', 'i should mention', 'as of my', 'it seems', 'it appears', 'approximately', 'roughly',
  'let me think', 'let me check', 'one moment while', 'bear with me', 'just to be clear',
];

export function countWords(text: string): number {
  return text.match(/[\p{L}\p{N}][\p{L}\p{N}'’-]*/gu)?.length ?? 0;
}

export function findHedgePhrases(text: string): string[] {
  const words = ` ${text
    .toLowerCase()
    .replaceAll('’', "'")
    .replace(/[^\p{L}\p{N}']+/gu, ' ')} `;
  return HEDGE_PHRASES.filter((phrase) => words.includes(` ${phrase} `));
}

export function messageText({ content = [] }: OutputItem): string {
  return content
    .map(({ transcript, text }) => transcript ?? text ?? '')
    .join(' ')
    .trim();
}
